import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Content, html, joinHtml, longList, mapMarkup } from './html.ts';

test('every value is escaped and isolated, unless the template made it', () => {
  const cases: [Content, string][] = [
    [`<a b="c" d='&'>`, '&lt;a b=&quot;c&quot; d=&#39;&amp;&#39;&gt;'],
    [[0, null, undefined, false, ['<', html`<br>`]], '0&lt;<br>'],
    [{ toString: () => '<b>' } as never, '&lt;b&gt;'],
    ['a\u202eb\u2069\u0000\tc', 'a[U+202E]b[U+2069][U+0000]\tc'],
    ['علي 2.txt', '\u2066علي 2.txt\u2069'],
    ['علي.txt (1 KB)', '\u2066علي.txt (1 KB)\u2069'],
    ['علي\nשלום', '\u2068علي\u2069\n\u2068שלום\u2069'],
    [joinHtml(['علي', '', null, '2031'], ' & '), '\u2068علي\u2069 &amp; 2031'],
  ];
  for (const [value, expected] of cases) assert.equal(String(html`<p>${value}</p>`), `<p>${expected}</p>`);
});

test('a long list is built item by item, while the document is read', () => {
  const built: string[] = [];
  const list = longList(['<', 'b'], (item, index) => {
    built.push(item);
    return html`<li>${index}${item}</li>`;
  });
  const document = mapMarkup(html`<ul>${['a', [list]]}</ul>`, (markup) => markup.replaceAll('li', 'dd'));
  assert.deepEqual(built, []);
  const pieces = document.pieces();
  assert.deepEqual([pieces.next().value, pieces.next().value, built], ['<ul>a', '<dd>0&lt;</dd>', ['<']]);
  assert.equal(String(document), '<ul>a<dd>0&lt;</dd><dd>1b</dd></ul>');
});
