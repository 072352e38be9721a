/*
 * Checks the two readers of a note's HTML: the sanitiser that prints it, and the test for whether
 * a conclusion holds more than its template's guide text. The first two tests are tables of input
 * and expected result, with the input as the failure message. The last runs both readers on large
 * malformed notes and limits their processor time.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sanitizeNoteHtmlForPdf } from './note-sanitiser.ts';
import { QelNoteTemplateScaffold } from './note-templates.ts';

test('a note is printed with its text and its formatting, and nothing else', () => {
  // Some rows depend on how tags are matched. In "a < b and c > d", everything from "<" to ">"
  // reads as a b tag with attributes, so "and c" is lost. A closing tag only ends the innermost
  // dropped element: in the row with a style inside a script, the first closing SCRIPT is ignored
  // until the style has ended.
  const rows: [note: string, printed: string][] = [
    [`<p style='color:red' onclick='x()'>Hi</p>`, '<p>Hi</p>'],
    ['<script>alert(1)</script>After', 'After'],
    ['<script><b></script>After', 'After'],
    ['<SCRIPT>if (a<b) <style></SCRIPT> x</style> y</script>After', 'After'],
    ['Before<script src=x', 'Before&lt;script src=x'],
    ['Before<script>rest', 'Before'],
    ['<svg/>After<input>wards', 'Afterwards'],
    [`<a href='y'>link</a><img src=x onerror=y>`, 'link'],
    ['<scr<script></script>ipt>x', '&lt;script&gt;x'],
    [
      `<font size='1'>a</font><font size="3">b</font><font size=7>c</font><font>d</font>`,
      '<span data-note-size="small">a</span><span data-note-size="normal">b</span>' +
        '<span data-note-size="large">c</span><span data-note-size="normal">d</span>',
    ],
    [`<span data-note-size='LARGE' class='x'>t</span>`, '<span data-note-size="large">t</span>'],
    [`<span data-note-size='huge'>t</span>`, '<span>t</span>'],
    ['a < b & c', 'a &lt; b &amp; c'],
    ['a < b and c > d', 'a <b> d'],
    ['&eacute; &#233; &#xe9; &lt;b&gt; &', '&eacute; &#233; &#xe9; &lt;b&gt; &amp;'],
    ['<p></p><div>&nbsp;</div><p><br/></p>', '<div><br></div>'.repeat(3)],
    [`<span data-note-template-scaffold='1'>Describe the scene</span>`, 'Describe the scene'],
    ['<h4 class="x">a</h4><table><tr><td>b</td><td>c</td></tr></table>', '<div>a</div><div>b | c</div>'],
    ['<del>a</del><ins>b</ins> 10<sup onclick="x()">6</sup>', '<s>a</s><u>b</u> 10<sup>6</sup>'],
    [
      `<ol type='a' start=3 class="x"><li value='5"'>a</li></ol><ul start="3"></ul>`,
      '<ol start="3" type="a"><li>a</li></ol><ul></ul>',
    ],
    ['<br></br><b>bold', '<br><b>bold'],
    ['<!-- x -->', '&lt;!-- x --&gt;'],
  ];
  for (const [note, printed] of rows) assert.equal(sanitizeNoteHtmlForPdf(note), printed, note);
});

test('a conclusion has substance when its user has written something', () => {
  // The value brings its own quotes, so that single, double and missing ones are all covered.
  const guide = (value: string, text: string) => `<span data-note-template-scaffold=${value}>${text}</span>`;
  const rows: [conclusion: string | null, isSubstantive: boolean][] = [
    [null, false],
    ['<p><br></p>&nbsp; &#160;\u200b\ufeff', false],
    ['<!-- <b>x</b> -->', false],
    [`<p>${guide("'1'", '<strong>Suspect: </strong>Unknown')}</p>`, false],
    [`<p>${guide("'1'", '<strong>Suspect: </strong>Unknown')} seen leaving</p>`, true],
    [`${guide('"1"', 'a')}${guide('1', 'b')}`, false],
    [guide('"0"', 'a'), true],
    [guide('true', 'a'), true],
    [guide('1', '<span>a</span> b'), true],
    ['<p>&amp;</p>', true],
    ['1 < 2', true],
  ];
  for (const [conclusion, isSubstantive] of rows) {
    assert.equal(
      QelNoteTemplateScaffold.hasSubstantiveConclusion(conclusion),
      isSubstantive,
      String(conclusion),
    );
  }
});

test('a damaged note of a million signs is read in no time', () => {
  const start = process.cpuUsage(); // Processor time, which other programs don't add to.
  // Each piece opens something that its repeats never finish, so a search that reads on to the end
  // from every start would take quadratic time.
  for (const piece of [
    '<',
    '<!--',
    '<span ',
    '<span data-note-template-scaffold="1">',
    '< ',
    '<div><br>',
    '&a',
  ]) {
    // A fractional count is cut to a whole number: six signs give 166,666 repeats.
    const note = piece.repeat(1_000_000 / piece.length);
    QelNoteTemplateScaffold.hasSubstantiveConclusion(note);
    sanitizeNoteHtmlForPdf(note);
  }
  // In microseconds, so 30 seconds for all the pieces together.
  assert.ok(process.cpuUsage(start).user < 30_000_000);
});
