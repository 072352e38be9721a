import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { NoteModules } from './note-modules.ts';
import { openPageScript } from './open-page-modules.ts';

declare const noteModules: NoteModules;

test('a note is its text and its formatting', async (t) => {
  const page = await openPageScript(t, 'note-modules');
  const map = (name: 'normalizeNoteHtml' | 'htmlToPlainText', given: readonly string[]) =>
    page.evaluate((key, texts) => texts.map((text) => noteModules[key](text)), name, given);

  await t.test('whatever an editor or another program has put in between', async () => {
    const rows: readonly (readonly [given: string, note: string])[] = [
      ['', ''],
      ['<script>alert(1)</script>After', 'After'],
      ['<style>b{}</style><form>a<input></form><svg><text>x</text></svg><!-- c -->After', 'After'],
      ['<img src=x onerror=alert(1)><a href="javascript:x()">link</a>', 'link'],
      ['<h4 class="x">a</h4><table><tr><td>b</td><td>c</td></tr></table>', '<div>a</div><div>b | c</div>'],
      [
        '<table><tr><th>Drill</th><td></td><td><p><b>500</b></p></td></tr><tr><td>Saw</td><td>3</td></tr></table>',
        '<div>Drill |  | <b>500</b></div><div>Saw | 3</div>',
      ],
      ['<div style="text-align: center" onclick="x()">a</div>', '<div>a</div>'],
      ['<p><font size="5">a</font></p>', '<p><span data-note-size="large">a</span></p>'],
      ['<font size="4">a</font><font>b</font>', '<span>a</span><span>b</span>'],
      ['<span style="color:red" data-note-size=" Small ">a</span>', '<span data-note-size="small">a</span>'],
      ['<span data-note-size="huge">a</span>', '<span>a</span>'],
      ['<span data-note-template-scaffold="1">a</span>', '<span data-note-template-scaffold="1">a</span>'],
      ['<span data-note-template-scaffold=" 1">a</span>', '<span>a</span>'],
      ['<strike>a</strike>', '<s>a</s>'],
      ['<p></p><div></div><p>&nbsp;</p><p><br><br></p>', '<div><br></div>'.repeat(4)],
      ['a &lt; b &amp; "c"', 'a &lt; b &amp; "c"'],
    ];
    assert.deepEqual(
      await map(
        'normalizeNoteHtml',
        rows.map(([given]) => given),
      ),
      rows.map(([, note]) => note),
    );
  });

  await t.test('and reads well without the formatting', async () => {
    const rows: readonly (readonly [note: string, text: string])[] = [
      ['<div>a</div><div><br></div><div><br></div><div>b</div>', 'a\n\nb'],
      ['&amp;lt;b&amp;gt; &lt;i&gt;&nbsp;"x"', '&lt;b&gt; <i> "x"'],
      ['<p>a</p>one<br/>two', 'a\none\ntwo'],
    ];
    assert.deepEqual(
      await map(
        'htmlToPlainText',
        rows.map(([note]) => note),
      ),
      rows.map(([, text]) => text),
    );
  });

  await t.test('a list that an editor has put into a paragraph stays whole', async () => {
    const note = await page.evaluate(() => {
      const editor = document.createElement('div');
      editor.append(document.createElement('p'));
      editor.firstElementChild?.append(document.createElement('ul'));
      editor.querySelector('ul')?.append(document.createElement('li'));
      return noteModules.noteIn(editor);
    });
    assert.equal(note, '<div><ul><li></li></ul></div>');
  });

  await t.test('its lines are its paragraphs, and one for each text outside of them', async () => {
    assert.deepEqual(
      await page.evaluate(() => noteModules.linesOf('a <b>b</b><p>c</p>\n<ul><li>d</li></ul>e')),
      ['<div>a <b>b</b></div>', '<p>c</p>', '<ul><li>d</li></ul>', '<div>e</div>'],
    );
  });
});
