import assert from 'node:assert/strict';
import { test } from 'node:test';
import { escapeHtml } from './text.ts';

test('text can leave neither an element nor a quoted attribute', () => {
  assert.equal(escapeHtml(`<b a="x" c='y'> & 0`), '&lt;b a=&quot;x&quot; c=&#39;y&#39;&gt; &amp; 0');
  assert.deepEqual([escapeHtml(null), escapeHtml(0)], ['', '0']);
});
