/*
 * Pins the exact text of CSV cells and rows, since stored hashes depend on it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { encodeCsvCell, encodeCsvRows } from './csv.ts';

test('a cell is a bare number or a quoted text that no spreadsheet runs', () => {
  // Negative infinity isn't finite, so it becomes text, and its leading minus then earns an
  // apostrophe. The finite -5 stays bare. The last line adds one case for each of seven formula
  // characters.
  const cases: [unknown, string][] = [
    [-5, '-5'],
    [0, '0'],
    [1e21, '1e+21'],
    ['5', '"5"'],
    [Number.NaN, '"NaN"'],
    [Number.NEGATIVE_INFINITY, `"'-Infinity"`],
    [null, '""'],
    [undefined, '""'],
    [false, '"false"'],
    ['a=b, "c"\nd', '"a=b, ""c""\nd"'],
    [{ toString: 1 }, '"[object Object]"'],
    ...[...'=+-@\t\r\n'].map((start): [string, string] => [`${start}1`, `"'${start}1"`]),
  ];
  for (const [value, expected] of cases) assert.equal(encodeCsvCell(value), expected);
});

test('every row ends with CR LF, and only lists are rows', () => {
  assert.equal(encodeCsvRows([]), '\r\n');
  // An empty row still takes a line, while a null cell becomes a quoted empty text.
  assert.equal(encodeCsvRows([['a', 1], [], [null]]), '"a",1\r\n\r\n""\r\n');
  assert.throws(() => encodeCsvRows('a'), { message: 'CSV rows must be an array.' });
  assert.throws(() => encodeCsvRows(['a']), { message: 'Each CSV row must be an array.' });
});
