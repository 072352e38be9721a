/*
 * Inserts templates into an intake note, a conclusion and a statement, and checks both where the
 * text lands and whether it counts as written by the user. The stored notes are passed to the same
 * shared functions that tell a template's own text from what was typed. The subtests share one
 * open case and follow each other through its tabs.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { QelNoteTemplateScaffold } from '../../app/src/shared/note-templates.ts';
import { passTime, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { openSignedIn } from '../signed-in.ts';
import { addSampleCases, openCase } from './sample-cases.ts';

declare const qelApi: QelApi;
const { hasSubstantiveConclusion, stripTemplateScaffoldContent } = QelNoteTemplateScaffold;

test('note templates', async (t) => {
  const { page } = await openSignedIn(t);
  const { burglary } = await addSampleCases(page);
  await page.evaluate(async (id) => {
    // Two lines give the template a place between them, and the empty conclusion makes sure that
    // the later subtest starts from nothing.
    await qelApi.notesUpdate(id, { intake: '<div>First</div><div>Last</div>', conclusion: '' });
    // The first name looks like markup, so the test can tell whether names from the case enter the
    // note as text.
    await qelApi.casePersonAdd(id, { firstName: '<img src=x>', lastName: 'Stone', role: 'Witness' });
  }, burglary);
  await openCase(page, 'Warehouse');
  // Lets enough time pass for the notes to save themselves, so what it returns is the host's
  // version and not the editor's.
  const storedNotes = async () => {
    await passTime(page, 500);
    const bundle = await page.evaluate((id) => qelApi.caseGetBundle(id), burglary);
    assert.ok(bundle);
    return bundle.notes;
  };
  const isOpen = () => page.$eval('#notes-template-menu', (menu) => menu.checkVisibility());

  await t.test('a template with the case details goes on lines of its own at the caret', async () => {
    const button = '[data-notes-pane="intake"]';
    await page.click(button);
    assert.deepEqual([await isOpen(), await findFlaws(page)], [true, []]);
    await page.click(button);
    assert.equal(await isOpen(), false);

    // Puts the caret into the line "First". The template must then stand behind that whole line
    // and before "Last", without splitting either.
    await page.click('#intake-editor > div');
    await page.click(button);
    await page.click('[data-notes-template-id="theft"]');
    const { intake } = await storedNotes();
    assert.match(
      intake,
      /^<div>First<\/div>(<div>)?<h3><span [^>]+>Case Context<.*Next Steps.*<div>Last<\/div>$/,
    );
    // The last name comes first and in capitals. The angle brackets are escaped, so the name can't
    // become an image in the note.
    assert.match(intake, /STONE &lt;img src=x&gt; - Witness/);
    // Without the template's own text and the tags, just the two original lines remain, so nothing
    // inserted passes for the user's words.
    assert.equal(stripTemplateScaffoldContent(intake).replace(/<[^>]*>/g, ''), 'FirstLast');
  });

  await t.test('a conclusion counts as written once the user types, also behind a prompt', async () => {
    await page.click('#ntab-conclusion');
    await page.click('[data-qel-action="start-conclusion"]');
    await page.click('[data-notes-pane="conclusion"]');
    // Clears the checkbox at the end of the menu, then wraps around to the first template.
    for (const key of ['ArrowUp', 'Enter', 'ArrowDown', 'Enter'] as const) await page.keyboard.press(key);
    await settled(page);
    const { conclusion } = await storedNotes();
    assert.match(conclusion, /^(<div>)?<h3><span [^>]+>Summary</);
    // The note is not empty, but it consists of headings and prompts only, which must not be
    // enough for a conclusion.
    assert.equal(hasSubstantiveConclusion(conclusion), false);

    await page.click('#conclusion-textarea p');
    await page.keyboard.press('End');
    // Typed in the same paragraph as the prompt, directly behind it. The words must count,
    // although the line began as part of the template.
    await page.keyboard.type(' The door was forced.');
    assert.equal(hasSubstantiveConclusion((await storedNotes()).conclusion), true);
  });

  await t.test('a statement names its witness alone, and its prompts are not yet a statement', async () => {
    await page.click('#ntab-statements');
    await page.click('[data-statement-action="create"]');
    await settled(page);
    await page.type('#statement-provider', 'BRANDT Tomas');
    await page.click('[data-notes-pane="statement"]');
    assert.deepEqual([await isOpen(), await findFlaws(page)], [true, []]);
    // Changes the prefill box before the template is chosen. The name at the top of the statement
    // comes from the provider field.
    await page.click('#notes-template-prefill');
    await page.click('[data-notes-template-id="standard"]');
    await settled(page);
    const text = () => page.$eval('#statement-editor', (editor) => editor.textContent);
    assert.match(await text(), /^Statement of: BRANDT TomasBackground/);
    // The letter goes to the end of the field, so Tomas becomes Tomasz. The name already inserted
    // in the statement must follow, or the two would disagree.
    await page.type('#statement-provider', 'z'); // It was another person after all.
    assert.match(await text(), /^Statement of: BRANDT TomaszBackground/);
    await passTime(page, 500);
    // The editor holds text, but just the heading and the prompts, so finalizing is refused with a
    // request for the statement's text.
    await page.click('[data-statement-action="finalize"]');
    await page.waitForSelector('::-p-text(Statement text before finalizing)');
  });
});
