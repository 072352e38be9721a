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
    assert.deepEqual([...parseCsv([text])], rows, what);
    assert.deepEqual([...parseCsv(text)], rows, what);
  }
});

test('a faulty log is refused at its first fault', () => {
  const faults: readonly (readonly [text: string, fault: RegExp])[] = [
    ['a "b"', /an unexpected quote in an unquoted field/],
    ['"a" b', /characters after a closing quote/],
    ['"a" "b"', /characters after a closing quote/],
    ['"a";"b"', /characters after a closing quote/],
    ['a,"b\nc', /an unterminated quoted field/],
    [','.repeat(20_000), /too many columns/],
  ];
  for (const [text, fault] of faults) assert.throws(() => [...parseCsv(text)], fault, text);
});
