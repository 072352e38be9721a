/*
 * Tests where `cutDocument` divides a document and what each stretch repeats at its start. One
 * case forces cuts with a tiny limit, the other relies on the default limit to prevent them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Html, html, longList } from '../../shared/reports/html.ts';
import { cutDocument } from './cut-document.ts';
import { buildLongPdfDocument } from './export-style.ts';
import { buildPdfTable } from './pdf-table.ts';

/**
 * Joins each stretch before asking for the next. All stretches draw on one shared iterator, so
 * collecting them first and reading them later would not work.
 */
const readStretches = (document: Html, letters?: number): string[] =>
  Array.from(cutDocument(document, letters), (pieces) => [...pieces].join(''));

test('each stretch has the styles, and the open elements with their table heads', () => {
  const rows = Array.from({ length: 14 }, (_, index) => index);
  const table = buildPdfTable([{ title: 'Number', width: 100, cell: (row: number) => `row ${row}` }], rows);
  const list = longList(rows.slice(0, 7), (item) => html`<li>item ${item}<br></li>`);
  const document = buildLongPdfDocument({
    title: 'Long',
    css: '.own { color: red }',
    body: html`<h1>Title</h1><div class="own"><img src="a">${table}</div><ul>${list}</ul><p>End</p>`,
  });
  // Any row exceeds ten letters, so a cut falls wherever one is allowed: before rows 6 and 12 and
  // before list item 6.
  const stretches = readStretches(document, 10);
  const head = '<table><thead><tr><th>Number</th></tr></thead><tbody>';
  const rowsFrom = (first: number, end: number) =>
    rows
      .slice(first, end)
      .map((row) => `<tr><td>row ${row}</td></tr>`)
      .join('');
  const itemsUntil = (end: number) =>
    rows
      .slice(0, end)
      .map((item) => `<li>item ${item}<br></li>`)
      .join('');
  assert.deepEqual(
    stretches.map((text) => text.replace(/.*<body/s, '<body').replace(/ (class|style|src)="[^"]*"/g, '')),
    [
      `<body><h1>Title</h1><div><img>${head}${rowsFrom(0, 6)}`,
      `<body><div>${head}${rowsFrom(6, 12)}`,
      `<body><div>${head}${rowsFrom(12, 14)}</tbody></table></div><ul>${itemsUntil(6)}`,
      '<body><ul><li>item 6<br></li></ul><p>End</p></body>\n</html>',
    ],
  );
  assert.ok(stretches.every((text) => /^<!doctype html>.*<style>.*\.own \{ color: red \}/s.test(text)));
});

test('a short document stays whole', () => {
  // Seven items would allow a cut before the last, so only the length keeps this whole.
  const document = html`<p>${longList([1, 2, 3, 4, 5, 6, 7], (number) => html`<b>${number}</b>`)}</p>`;
  assert.deepEqual(readStretches(document), [document.toString()]);
});
