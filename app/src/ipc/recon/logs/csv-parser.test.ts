/*
 * Runs the CSV parser over short logs and checks the rows it yields or the fault it throws. Each
 * log goes in twice, whole and one character at a time, so whatever the parser carries from piece
 * to piece is tried at every possible break.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseCsv } from './csv-parser.ts';

const LOGS: readonly (readonly [what: string, text: string, rows: readonly (readonly string[])[]])[] = [
  [
    'a log of Windows',
    'a,b\r\n1,2\r\n',
    [
      ['a', 'b'],
      ['1', '2'],
    ],
  ],
  ['an old line end, and none at the end', 'a\r1', [['a'], ['1']]],
  ['blanks stay', ' a , b', [[' a ', ' b']]],
  ['quoted cells', '"a ""x""", "b,c" \t,"d\r\ne"\nf', [['a "x"', 'b,c', 'd\ne'], ['f']]],
  ['lines of white space are none', '\n \t\na\n\n,\n""\n', [['a'], ['', ''], ['']]],
  ['the comma alone parts cells', 'a;b,c\td', [['a;b', 'c\td']]],
];

test('a log is read alike in one piece and letter by letter', () => {
  for (const [what, text, rows] of LOGS) {
    // A string is itself iterable, so `text` hands over one character per piece and splits even
    // "\r\n" and doubled quotes.
    for (const pieces of [[text], text]) {
      assert.deepEqual(
        Array.from(parseCsv(pieces), ({ cells }) => cells),
        rows,
        what,
      );
    }
  }
});

test('a faulty log is refused at its first fault, and the user is told its line', () => {
  const faults: readonly (readonly [text: string, fault: RegExp])[] = [
    ['a "b"', /an unexpected quote in an unquoted field\. See line 1\.$/],
    ['a\r\n\r\n"b\r\nc",\r\n"d" e', /characters after a closing quote\. See line 5\.$/],
    ['a\r"b\rc"\r"d" "e"', /characters after a closing quote\. See line 4\.$/],
    ['"a";"b"', /characters after a closing quote/],
    ['a\nb,"c\nd', /an unterminated quoted field\. See line 2\.$/],
    [','.repeat(20_000), /too many columns/],
  ];
  for (const [text, fault] of faults) {
    // Spreading drives the generator to its end; merely calling it would run none of its code and
    // throw nothing.
    for (const pieces of [[text], text]) assert.throws(() => [...parseCsv(pieces)], fault, text);
  }
});
