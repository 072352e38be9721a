/*
 * Feeds HTML to the note functions in a browser page and compares the results character by
 * character. One function reduces markup to the few tags and attributes that a note keeps, one
 * does so for pasted content whose meaning lies partly in its styles, and one turns a note into
 * plain text. Their cases are tables of input and expected output, sent to the page in one call
 * each. The last two subtests cover a note read from an editor's elements and the splitting of a
 * note into lines.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { NoteModules } from './note-modules.ts';
import { openPageScript } from './open-page-modules.ts';

declare const noteModules: NoteModules;

test('a note is its text and its formatting', async (t) => {
  const page = await openPageScript(t, 'note-modules');
  // Functions can't be passed into the page, so the name goes over and is looked up there. Results
  // keep the order of the input, which lets callers match them to rows by index.
  const map = (name: 'normalizeNoteHtml' | 'htmlToPlainText' | 'pastedNote', given: readonly string[]) =>
    page.evaluate((key, texts) => texts.map((text) => noteModules[key](text)), name, given);

  await t.test('whatever an editor or another program has put in between', async () => {
    // Scripts, styles, forms and drawings go with their content, while a link leaves its text. A
    // table row becomes one div with its cells joined by bars, and an empty cell keeps its place.
    // A size is trimmed and lowercased, so " Small " becomes small and "huge" is dropped, but the
    // scaffold mark must be exactly 1. The four empty blocks each become a div with one line
    // break, even the one with two breaks and the one with only a hard space.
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
      ['<strike>a</strike><del>b</del><ins>c</ins>', '<s>a</s><s>b</s><u>c</u>'],
      ['10<sup>6</sup> H<sub>2</sub>O', '10<sup>6</sup> H<sub>2</sub>O'],
      [
        '<ol start="3" type="a" id="x"><li value="5">a</li></ol>',
        '<ol start="3" type="a"><li value="5">a</li></ol>',
      ],
      ['<ol start="x" type="1"><li>a</li></ol>', '<ol><li>a</li></ol>'],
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

  await t.test('what another program says by its looks is said by the text', async () => {
    // Only the outer span names the font, so the letter's meaning has to be found from an
    // ancestor: in Wingdings, þ is a ticked box.
    const sign = (letter: string) =>
      `<span style='font-family:Wingdings;mso-char-type:symbol'><span style='mso-char-type:symbol'>${letter}</span></span>`;
    // A list value is kept only where counting would not reach it: of 6, 7 and 9, the 7 follows
    // from 6 and goes, while 9 stays because 8 would come next. Content that can't be kept leaves
    // a remark in brackets, but a hidden field or a picture one pixel wide leaves nothing. Unlike
    // above, a form here gives up its content. Bold with a normal font-weight is no bold, whereas
    // Word's own mso-bidi-font-weight changes nothing.
    const rows: readonly (readonly [what: string, copied: string, note: string])[] = [
      [
        'tracked changes',
        '<p class=MsoNormal><span class=msoDel><del cite="mailto:M" datetime="2024">a\nknife</del></span><span class=msoIns><ins>nothing</ins></span><o:p></o:p></p>',
        '<p><s>a knife</s><u>nothing</u></p>',
      ],
      [
        'text struck out or raised by its style',
        '<b style="font-weight:normal;" id="docs-internal"><span style="text-decoration:line-through;vertical-align:baseline">1</span> 10<span style="font-size:0.6em;vertical-align:super">6</span></b>',
        '<s>1</s> 10<sup>6</sup>',
      ],
      [
        'letters of a list in the style of its items',
        '<ol start="3"><li style="list-style-type:upper-roman">a</li></ol>',
        '<ol start="3" type="I"><li>a</li></ol>',
      ],
      [
        'the numbers that a list would not count itself',
        '<ol><li value="6">a</li><li value="7">b</li><li value="9">c</li></ol>',
        '<ol><li value="6">a</li><li>b</li><li value="9">c</li></ol>',
      ],
      [
        'a list written as text',
        `<p style='mso-list:l0 level1 lfo1'><![if !supportLists]><span style='mso-list:Ignore'>3.<span style='font:7.0pt "Times New Roman"'>&nbsp; </span></span><![endif]>Gate</p>`,
        '<p>3.&nbsp; Gate</p>',
      ],
      [
        'ticks and arrows of a symbol font',
        `${sign('þ')} yes ${sign('¨')} no ${sign('\uf0e0')}`,
        '☑ yes ☐ no →',
      ],
      [
        'a list of ticks',
        '<li role="checkbox" aria-checked="true"><img alt="checked" aria-roledescription="checkbox"><p>a</p></li><li aria-checked="false">b</li>',
        '<li><p>☑ a</p></li><li>☐ b</li>',
      ],
      [
        'what a copied form or page leaves open',
        '<input type="checkbox" checked> at home <input type="hidden"><select><option>a</option></select> <img src="x" alt="A man"><img src="x" width="1"> <img alt="👍">',
        '[tick box left out] at home [form field left out] [picture left out] 👍',
      ],
      [
        'the lines of a web page',
        '<form><section>a</section><section>b</section></form>\n<span style="color: red; display: block">c</span><b style="display: block">d</b>',
        '<div>a</div><div>b</div><div>c</div><div><b>d</b></div>',
      ],
      ['bold text of Word', "<b style='mso-bidi-font-weight:normal'>Not</b> him", '<b>Not</b> him'],
      ['capitals', 'I did <span style="text-transform: uppercase">not</span>', 'I did NOT'],
      ['a quote', 'He said <q>no</q>', 'He said “no”'],
      [
        'what others remarked on it',
        `<p>\nHome<span class=MsoCommentReference><a class=msocomanchor href="#_msocom_1">[AB1]</a></span></p>\n\n<p>a</p><div style='mso-element:comment-list'><p>He lies</p></div>`,
        '<p>Home[comment left out]</p><p>a</p>',
      ],
      ['a long report as one block', '<p>a</p>'.repeat(51), `<div>${'<p>a</p>'.repeat(51)}</div>`],
      ['lines of a chat', '<span style="white-space: pre-wrap">one\ntwo</span>', 'one<br>two'],
      ['what is not seen there', '<title>Mail</title>a<span style="display:none;mso-hide:all">b</span>', 'a'],
    ];
    const notes = await map(
      'pastedNote',
      rows.map(([, copied]) => copied),
    );
    // Rows are compared one at a time so that the message can name the case that failed.
    for (const [index, [what, , note]] of rows.entries()) {
      assert.equal(notes[index], note, what);
    }
  });

  await t.test('and reads well without the formatting', async () => {
    // Two empty lines in a row shrink to one. Entities are decoded once only: &amp;lt; becomes the
    // text &lt; and not a bracket.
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
      // The elements are put together by hand because an HTML parser closes a paragraph as soon as
      // a list begins, so no markup string could produce this state.
      editor.append(document.createElement('p'));
      editor.firstElementChild?.append(document.createElement('ul'));
      editor.querySelector('ul')?.append(document.createElement('li'));
      return noteModules.noteIn(editor);
    });
    // The paragraph comes back as a div, which may hold a list. Written as a paragraph, it would
    // fall apart when the note is parsed again.
    assert.equal(note, '<div><ul><li></li></ul></div>');
  });

  await t.test('its lines are its paragraphs, and one for each text outside of them', async () => {
    // Loose text is wrapped in a div together with its inline formatting, and a whole list counts
    // as one line. The line break between the blocks yields no line of its own.
    assert.deepEqual(
      await page.evaluate(() => noteModules.linesOf('a <b>b</b><p>c</p>\n<ul><li>d</li></ul>e')),
      ['<div>a <b>b</b></div>', '<p>c</p>', '<ul><li>d</li></ul>', '<div>e</div>'],
    );
  });
});
