/*
 * Types into the notes of a case as a user would and checks that the words reach the host, in the
 * right case, whatever happens meanwhile: a change of case, a colleague's edit, a refusal, a lock
 * or a closing window. The tests get their page from one shared opener and add fresh sample cases
 * to it. Most steps type, let the notes save themselves, and compare the stored markup exactly.
 * Within a test, the subtests depend on the text and the open tab that the earlier ones leave.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { CaseBundle } from '../../app/src/shared/cases/case-bundle.ts';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { noteOthersChange } from '../evidence/stored-items.ts';
import { lockableWorkstation } from '../lockable-workstation.ts';
import { hear, passTime } from '../open-app.ts';
import { openSignedIn, shareApp } from '../signed-in.ts';
import { waitFor } from '../wait-for.ts';
import { addSampleCases, openCase } from './sample-cases.ts';

declare const qelApi: QelApi;

const { environment, lock } = lockableWorkstation();
const open = shareApp({ environment });

/**
 * Asks the host, so text that stands only in the editor doesn't show up here. A case that no
 * longer exists gives undefined.
 */
const storedNotes = (page: Page, caseId: number) =>
  page.evaluate(async (id) => (await qelApi.caseGetBundle(id))?.notes, caseId);

/** Pauses long enough for the notes to save themselves. */
const pause = (page: Page) => passTime(page, 500);

/** After a pause, the host has stored the note so. */
async function isStored(page: Page, caseId: number, field: keyof CaseBundle['notes'], expected: string) {
  await pause(page);
  assert.equal((await storedNotes(page, caseId))?.[field], expected);
}

const isShown = (page: Page, selector: string) => page.$eval(selector, (one) => one.checkVisibility());
const textOf = (page: Page, selector: string) => page.$eval(selector, (one) => one.textContent?.trim() ?? '');

/**
 * Holds all the keys down together and releases them in reverse order, so that Control is pressed
 * before the letter and let go after it.
 */
async function press(page: Page, ...keys: Parameters<Page['keyboard']['press']>[0][]) {
  for (const key of keys) await page.keyboard.down(key);
  for (const key of keys.toReversed()) await page.keyboard.up(key);
}

/** Puts the caret behind the last letter of an editor. */
async function goToEnd(page: Page, selector: string) {
  await page.focus(selector);
  await press(page, 'Control', 'End');
}

/**
 * Doesn't wait for the case to open, because its callers expect the page to ask about unsaved text
 * first.
 */
async function askForCase(page: Page, words: string) {
  await press(page, 'Control', 'k');
  await page.keyboard.type(words);
  await page.keyboard.press('Enter');
}

/** Stores another user's notes without the page's knowledge, then types at the caret and pauses. */
async function typeAfterOtherUser(
  page: Page,
  caseId: number,
  theirs: Partial<CaseBundle['notes']>,
  text: string,
) {
  await page.evaluate((id, notes) => qelApi.notesUpdate(id, notes), caseId, theirs);
  // Enters the text as a whole, without a keydown for each letter. The page still has the old note
  // at this point, so its next save meets a version that it doesn't know.
  await page.keyboard.sendCharacter(text);
  await pause(page);
}

test('what is typed into a note is stored, and in the case in which it was typed', async (t) => {
  const { page } = await open();
  const { burglary, fraud, accident } = await addSampleCases(page);
  // Left without its closing tag, so that each check can append what was typed before it closes
  // the paragraph.
  const invoices = '<p>Three invoices paid twice, each time to a new account number.';

  await t.test('while the user goes from case to case', async () => {
    await openCase(page, 'Invoice');
    await goToEnd(page, '#intake-editor');
    await page.keyboard.type(' One');
    // No pause before the change of case: " One" must be saved on leaving, and in the case being
    // left.
    await openCase(page, 'Forklift');
    await page.focus('#intake-editor');
    await page.keyboard.type('Two');
    // More undos than there is text to undo here. They must stop at this case's empty note and not
    // reach back to " One", which was typed in the other case.
    for (let times = 0; times < 4; times += 1) await press(page, 'Control', 'z');
    await page.keyboard.type('Three');
    await openCase(page, 'Invoice');
    assert.match(await textOf(page, '#intake-editor'), /number\. One$/);
    await isStored(page, fraud, 'intake', `${invoices} One</p>`);
    await isStored(page, accident, 'intake', '<div>Three</div>');
  });

  await t.test('also until the next case is there', async () => {
    await press(page, 'Control', 'k');
    await page.keyboard.type('Forklift');
    // All of this runs in one go, so the next case can't arrive between the Enter that asks for it
    // and the insertion. The words therefore still belong to the Invoice case, whose note is on
    // screen.
    const isTyped = await page.evaluate(() => {
      const search = document.getElementById('cmd-palette-input');
      search?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
      document.getElementById('intake-editor')?.focus();
      return document.execCommand('insertText', false, 'Late. ');
    });
    assert.ok(isTyped);
    await page.waitForFunction(() =>
      document.querySelector('#sidebar-case')?.textContent?.includes('Forklift'),
    );
    // The caret stood at the start of the note, so the text goes before its first word. `slice(3)`
    // removes the opening `<p>`, which is written anew in front of "Late.".
    await isStored(page, fraud, 'intake', `<p>Late. ${invoices.slice(3)} One</p>`);
    await isStored(page, accident, 'intake', '<div>Three</div>');
  });

  await t.test('and the page says so only once it is', async () => {
    const sign = '#npane-intake .notes-saved';
    await openCase(page, 'Forklift');
    await goToEnd(page, '#intake-editor');
    await page.keyboard.type('!');
    // The sign must be absent as soon as there is a letter that the host doesn't have, also when
    // an earlier save has just shown it.
    assert.equal(await isShown(page, sign), false);
    await pause(page);
    assert.equal(await isShown(page, sign), true);
    assert.equal((await storedNotes(page, accident))?.intake, '<div>Three!</div>');
    await page.keyboard.type('!');
    assert.equal(await isShown(page, sign), false);
    await pause(page);
    // Ends the sign's animation at once instead of waiting for it. The sign has to disappear by
    // itself afterwards.
    await page.$eval(sign, (one) => one.getAnimations()[0]?.finish());
    await page.waitForSelector(sign, { hidden: true });
  });

  await t.test('together with what another user has written there meanwhile', async () => {
    await openCase(page, 'Warehouse');
    const before = (await storedNotes(page, burglary))?.intake ?? '';
    await goToEnd(page, '#intake-editor');
    const theirs = `<p>Call 112 first.</p>${before}`;
    // The colleague adds a paragraph above while the user types at the end. Neither text may
    // replace the other, and the page tells the user about the merge.
    await typeAfterOtherUser(page, burglary, { intake: theirs }, ' at 21:50');
    await page.waitForSelector('.toast.info');
    const both = theirs.replace('junction box', 'junction box at 21:50');
    await isStored(page, burglary, 'intake', both);
    await page.keyboard.type(', by hand'); // The caret has stayed where it was.
    await isStored(page, burglary, 'intake', both.replace('21:50', '21:50, by hand'));
  });

  await t.test('also in another line of the conclusion', async () => {
    await page.click('#ntab-conclusion');
    await page.click('[data-qel-action="start-conclusion"]');
    await page.keyboard.type('One\nTwo\nThree');
    await isStored(page, burglary, 'conclusion', '<div>One<br>Two<br>Three</div>');
    // Here the lines are separated by breaks within one block. The colleague changes the first and
    // the user the third, so the merge has to work line by line and not on the block as a whole.
    await typeAfterOtherUser(page, burglary, { conclusion: '<div>First<br>Two<br>Three</div>' }, '!');
    await waitFor('their line', async () => (await textOf(page, '#conclusion-textarea')).includes('First'));
    // The question mark must follow the exclamation mark: the caret has survived the redrawing of
    // the note.
    await page.keyboard.type('?');
    await isStored(page, burglary, 'conclusion', '<div>First<br>Two<br>Three!?</div>');
  });

  await t.test('even if the host refuses it at first: until then, the case stays open', async () => {
    await openCase(page, 'Invoice');
    // Archived without the page's knowledge, so the editor still accepts text that the host will
    // then refuse.
    await page.evaluate(async (id) => {
      await qelApi.caseUpdate(id, { status: 'Closed' });
      await qelApi.caseArchive(id);
    }, fraud);
    await page.click('#ntab-investigation');
    await page.focus('#investigation-editor');
    await page.keyboard.type('Ask the bank.');
    await pause(page);
    const toast = await page.waitForSelector('.toast.error');
    assert.match((await toast?.evaluate((one) => one.textContent)) ?? '', /^Notes save failed: Archived/);
    assert.equal(await isShown(page, '#npane-investigation .notes-saved'), false);

    // Leaving would lose the refused text, so the page asks. Escape keeps the user in the Invoice
    // case with the words still in the editor.
    await askForCase(page, 'Forklift');
    await page.waitForSelector('#db-modal-confirm', { visible: true });
    // Asking for another case tries the save again, but repeated failures must not pile up
    // messages.
    assert.ok((await page.$$('.toast.error')).length <= 1);
    await page.keyboard.press('Escape');
    assert.match(await textOf(page, '#sidebar-case'), /Invoice fraud/);
    assert.equal(await textOf(page, '#investigation-editor'), 'Ask the bank.');

    await page.evaluate((id) => qelApi.caseRestore(id), fraud);
    // The restored case accepts notes again, so leaving it now saves the text that was held back,
    // without a question.
    await openCase(page, 'Forklift');
    await isStored(page, fraud, 'investigation', '<div>Ask the bank.</div>');
    assert.ok(await page.$('.toast.success ::-p-text(What could not be saved before is saved now.)'));
  });

  await t.test('but a case that no longer exists keeps nobody from the others', async () => {
    await page.focus('#intake-editor');
    // The case has to be closed and archived before it is purged, and the conclusion is there so
    // that it can be closed.
    await page.evaluate(async (id) => {
      await qelApi.notesUpdate(id, { conclusion: 'Nobody was hurt.' });
      await qelApi.caseUpdate(id, { status: 'Closed' });
      await qelApi.caseArchive(id);
      await qelApi.casePurge(id);
    }, accident);
    await page.keyboard.type('Too late');
    await pause(page);
    // With the case gone there is nowhere left to store the text. The page gives up the case
    // instead of holding the user back with a question that can't be resolved.
    await page.waitForFunction(() =>
      document.querySelector('#sidebar-case')?.textContent?.includes('No active'),
    );
    await openCase(page, 'Invoice');
  });
});

test('a note that the host refuses keeps nobody in its case', async (t) => {
  const { page } = await open();
  const { fraud } = await addSampleCases(page);
  const before = (await storedNotes(page, fraud))?.intake;
  // The caret is placed before the case is archived, so the letter goes into an editor that is
  // still open for writing.
  const typeIntoArchivedCase = async () => {
    await openCase(page, 'Invoice');
    await goToEnd(page, '#intake-editor');
    await page.evaluate(async (id) => {
      await qelApi.caseUpdate(id, { status: 'Closed' });
      await qelApi.caseArchive(id);
    }, fraud);
    await page.keyboard.type('Q');
  };

  await t.test('if it is as it was', async () => {
    await typeIntoArchivedCase();
    await pause(page);
    await page.waitForSelector('.toast.error');
    // Removing the letter brings the note back to what the host has. Nothing is unsaved any more,
    // so the next case must open without a question.
    await page.keyboard.press('Backspace');
    await openCase(page, 'Forklift');
  });

  await t.test('or once its user has given it up', async () => {
    // The subtest before has left the case archived, and the helper needs it open to close and
    // archive it again.
    await page.evaluate((id) => qelApi.caseRestore(id), fraud);
    await typeIntoArchivedCase();
    await askForCase(page, 'Forklift');
    // Giving up the text brings back the case as the host has it: locked, and with a note that
    // ends in "number." without the Q. After that, the user can leave.
    await page.locator('#db-modal-confirm').click();
    await page.waitForSelector('#case-lock-banner:not([hidden])');
    assert.match(await textOf(page, '#intake-editor'), /number\.$/);
    await openCase(page, 'Forklift');
    assert.equal((await storedNotes(page, fraud))?.intake, before);
  });
});

test('a note is formatted as its user wants, and each step can be undone', async (t) => {
  const { page } = await open();
  const { accident } = await addSampleCases(page);
  await openCase(page, 'Forklift');
  const editor = '#intake-editor';
  // Matches just the beginning of the title, so a button may carry more text behind its name.
  const command = (title: string) => page.click(`#npane-intake [title^="${title}"]`);
  const reads = async (note: string) => {
    // A click made by script doesn't move the focus, so the selection in the editor is still there
    // for the next command.
    await page.evaluate(() => document.getElementById('ntab-intake')?.click()); // Saves at once.
    await isStored(page, accident, 'intake', note);
  };
  await page.focus(editor);
  await page.keyboard.type('Bay 3');
  await press(page, 'Control', 'a');

  for (const [title, formatted] of [
    ['Bold', '<div><b>Bay 3</b></div>'],
    ['Strikethrough', '<div><s>Bay 3</s></div>'],
    ['Bullet list', '<ul><li>Bay 3</li></ul>'],
    ['Increase indent', '<div>Bay 3</div>'], // A note has no other indent than that of lists.
  ] as const) {
    await command(title);
    await reads(formatted);
    // The indent has changed nothing, so there is no step to take back. An undo here would remove
    // the typed text instead.
    if (formatted !== '<div>Bay 3</div>') await command('Undo');
    await reads('<div>Bay 3</div>');
  }
  await page.select('#npane-intake [title="Font size"]', '5');
  await reads('<div><span data-note-size="large">Bay 3</span></div>');
  await command('Undo');
  // Ends with the paragraph style on purpose: the subtests below start from `<p>Bay 3</p>`.
  for (const style of ['h2', 'p']) {
    await page.select('#npane-intake [title="Text style"]', style);
    await reads(`<${style}>Bay 3</${style}>`);
  }

  await t.test('what is pasted brings its text along, and not its looks', async () => {
    // The copied piece carries a colour, a picture and the attributes by which this page
    // recognises its own commands. It is copied with the real keys, so the browser decides what
    // reaches the clipboard.
    await page.evaluate(() => {
      const source = document.createElement('div');
      source.id = 'another-program';
      source.innerHTML =
        '<p style="color: red" data-qel-action="notes-tab" data-notes-tab="conclusion">Speed <b>9 km/h</b><img src="x.png"></p>';
      document.getElementById('view-case')?.prepend(source);
      // The editor loses the focus first, so that the copy takes the foreign text and not
      // something from the note.
      (document.activeElement as HTMLElement).blur();
      getSelection()?.selectAllChildren(source);
    });
    await press(page, 'Control', 'c');
    await page.evaluate(() => document.getElementById('another-program')?.remove());
    await goToEnd(page, editor);
    await page.keyboard.press('Enter');
    const logged: string[] = [];
    // Listens before the paste, so that any message it causes in the console fails the test.
    page.on('console', (message) => logged.push(message.text()));
    await press(page, 'Control', 'v');
    // Bold text survives, while colour and commands are dropped. The picture is replaced by words,
    // so the reader knows that something was there.
    await reads('<p>Bay 3</p><p>Speed <b>9 km/h</b>[picture left out]</p>');
    assert.deepEqual(logged, []);
    assert.equal(await page.$(`${editor} [data-qel-action]`), null);
    await press(page, 'Control', 'z');
    // One undo has removed the paste as a whole but kept the new line, so the letter lands in a
    // second paragraph.
    await page.keyboard.type('x');
    await reads('<p>Bay 3</p><p>x</p>');
  });

  await t.test('and takes the place of the whole note, whatever that began with', async () => {
    const before = '<p>Bay 3</p><p>x</p>';
    // Fills the clipboard with a single type, selects the whole note and pastes over it. With
    // `isDeletedFirst`, the selection is deleted beforehand and the paste goes into an empty
    // editor.
    const paste = async (copied: string, { type = 'text/html', isDeletedFirst = false } = {}) => {
      await page.evaluate(
        (text, kind) =>
          navigator.clipboard.write([new ClipboardItem({ [kind]: new Blob([text], { type: kind }) })]),
        copied,
        type,
      );
      await press(page, 'Control', 'a');
      if (isDeletedFirst) await page.keyboard.press('Backspace');
      await press(page, 'Control', 'v');
    };
    const heading = '<h2>Bay 3</h2>';
    // The notes begin with a heading or a list because the browser may carry the first block's
    // element over to what replaces it. The pasted paragraphs must not end up inside it, and one
    // undo must bring back the exact note.
    for (const note of [
      heading,
      `${heading}<div>Speed</div>`,
      '<ul><li>Bay 3</li><li>Speed</li></ul><p>x</p>',
    ]) {
      await paste(note);
      await reads(note);
      await paste('<p>Gate</p><p>Noon</p>');
      await reads('<p>Gate</p><p>Noon</p>');
      await press(page, 'Control', 'z');
      await reads(note);
      // Plain text becomes one block for each line. The second of two blanks is kept by a
      // non-breaking space, the angle bracket is escaped, and the final line break adds no empty
      // line.
      await paste('Gate  <3\nNoon\n', { type: 'text/plain' });
      await reads('<div>Gate&nbsp; &lt;3</div><div>Noon</div>');
      await press(page, 'Control', 'z');
      await reads(note);
    }
    await paste(heading);
    await paste('<p>Gate</p><p>Noon</p>', { isDeletedFirst: true });
    await reads('<div><p>Gate</p><p>Noon</p></div>');
    // Puts back the note that the following subtests expect.
    await paste(before);
    await reads(before);
  });

  await t.test('a screenshot is refused with a reason', async () => {
    await page.evaluate(async () => {
      const canvas = document.createElement('canvas');
      const picture = new Promise<Blob>((take) => canvas.toBlob((png) => png && take(png)));
      // The clipboard holds a picture and no text at all, so nothing remains to be pasted. The
      // note must stay as it was, and the user is told why.
      await navigator.clipboard.write([new ClipboardItem({ 'image/png': picture })]);
    });
    await press(page, 'Control', 'v');
    await page.waitForSelector('::-p-text(Notes hold no pictures or files)');
    await reads('<p>Bay 3</p><p>x</p>');
  });

  await t.test('text in an editor gives no commands', async () => {
    const tab = '#ntab-investigation';
    // Sets the attributes directly in the editor, past all cleaning of pasted text. Even then, a
    // click inside a note must not switch the tab.
    await page.$eval(editor, (note) => {
      note.firstElementChild?.setAttribute('data-qel-action', 'notes-tab');
      note.firstElementChild?.setAttribute('data-notes-tab', 'investigation');
    });
    await page.click(`${editor} [data-qel-action]`);
    assert.equal(await page.$eval(tab, (one) => one.ariaSelected), 'false');
  });

  await t.test('an undo that reaches another note shows it', async () => {
    await page.click('#ntab-investigation');
    await page.focus('#investigation-editor');
    // The browser keeps one undo history for the page, and its last step was made in the intake
    // note. That pane has to come forward, or text would change where the user can't see it.
    await press(page, 'Control', 'z');
    await page.waitForSelector('#npane-intake:not([hidden])');
  });

  await t.test('a list whose points carry their own numbers counts on', async () => {
    await page.$eval(editor, (note) => {
      note.innerHTML = '<ol><li value="6">a</li><li value="7">b</li></ol>';
      (note as HTMLElement).focus();
      // Places the caret behind the "a" of the first point, so that Enter adds a point between the
      // two.
      getSelection()?.collapse(note.querySelector('li'), 1);
    });
    await page.keyboard.press('Enter');
    await page.keyboard.type('x');
    // The new point takes number 7 by counting on from 6. Had "b" kept its own 7, the number would
    // appear twice, so it loses it and becomes 8.
    await reads('<ol><li value="6">a</li><li>x</li><li>b</li></ol>');
  });
});

test('the toolbar lets its user go on where they were', async (t) => {
  const { page } = await open();
  const { accident } = await addSampleCases(page);
  await openCase(page, 'Forklift');
  await page.focus('#intake-editor');

  await t.test('in a line that becomes a list, or ceases to be one', async () => {
    await page.keyboard.type('Seen at gate');
    // The line becomes a bullet list, then a numbered one, and the second click on the same button
    // ends the list. The text typed after each click shows that the caret has stayed at the end.
    for (const [title, typed] of [
      ['Bullet list', ' at'],
      ['Numbered list', ' noon'],
      ['Numbered list', '.'],
    ] as const) {
      await page.click(`#npane-intake [title="${title}"]`);
      await page.keyboard.type(typed);
    }
    await page.keyboard.type('\nVan left');
    // Five steps, one for each character of " left", put the caret behind "Van". The "s" typed
    // after the command must land there and not at either end of the line.
    for (const _letter of ' left') await page.keyboard.press('ArrowLeft');
    await page.click('#npane-intake [title="Bullet list"]');
    await page.keyboard.type('s');
    assert.equal(await textOf(page, '#intake-editor li'), 'Vans left');
    assert.equal(await textOf(page, '#intake-editor'), 'Seen at gate at noon.Vans left');
  });

  await t.test('and its arrow keys reach every style', async () => {
    await page.click('#ntab-investigation');
    await page.type('#investigation-editor', 'Bay');
    await page.focus('#npane-investigation [title="Text style"]');
    await page.keyboard.press('ArrowDown');
    await page.waitForSelector('#npane-investigation select:open');
    // End goes to the last style and ArrowUp to the one before it, which is the h2. Going
    // backwards from the end shows that the keys move within the open list.
    for (const key of ['End', 'ArrowUp', 'Enter'] as const) await page.keyboard.press(key);
    await page.waitForSelector('#investigation-editor h2');
    await page.keyboard.type(' 3');
    await isStored(page, accident, 'investigation', '<h2>Bay 3</h2>');
  });
});

test('a case without a conclusion says that it can’t be closed', async () => {
  const { page } = await open();
  const { accident } = await addSampleCases(page);
  const conclusion = '#conclusion-textarea';
  // Lists which of these five elements can be seen, in this fixed order, with "conclusion-" cut
  // out: "ctab-conclusion-warn" becomes "ctab-warn".
  const shown = () =>
    page.evaluate(() =>
      [
        'ctab-conclusion-warn',
        'conclusion-block-banner',
        'conclusion-empty',
        'conclusion-textarea',
        'conclusion-footer',
      ]
        .filter((id) => document.getElementById(id)?.checkVisibility())
        .map((id) => id.replace('conclusion-', '')),
    );
  await openCase(page, 'Forklift');
  await page.click('#ntab-conclusion');
  assert.deepEqual(await shown(), ['ctab-warn', 'block-banner', 'empty']);
  await page.click('[data-qel-action="start-conclusion"]');
  // Opening the editor is not enough: the warnings stay until a conclusion has been written.
  assert.deepEqual(await shown(), ['ctab-warn', 'block-banner', 'textarea', 'footer']);
  await page.keyboard.type('Nobody was hurt.');
  await page.keyboard.press('Enter');
  await page.keyboard.type('The bay gets a mirror.');
  await isStored(page, accident, 'conclusion', '<div>Nobody was hurt.<br>The bay gets a mirror.</div>');
  await page.waitForSelector('#conclusion-block-banner', { hidden: true });
  assert.deepEqual(await shown(), ['textarea', 'footer']);

  await press(page, 'Control', 'a');
  // An emptied conclusion counts as none, so the banner has to come back.
  await page.keyboard.press('Backspace');
  await pause(page);
  await page.waitForSelector('#conclusion-block-banner', { visible: true });
  await page.keyboard.type('Who'); // The emptied editor still has the focus.
  await openCase(page, 'Invoice');
  await openCase(page, 'Forklift');
  await page.click('#ntab-conclusion');
  // The word was typed without a new click into the editor. It is still there after a visit to
  // another case, so it was stored.
  assert.equal(await textOf(page, conclusion), 'Who');

  await page.select('#case-status-select', 'hold');
  await page.waitForSelector('#case-lock-banner:not([hidden])');
  await goToEnd(page, conclusion);
  // The case on hold is locked, so the editor must not take the text even though it is given the
  // focus.
  await page.keyboard.type('Never');
  assert.equal(await textOf(page, conclusion), 'Who');
});

test('what one types stays in its line while a colleague changes the note around it', async () => {
  const { page, workspace } = await open();
  const { accident } = await addSampleCases(page);
  await openCase(page, 'Forklift');
  // Stores a note as a colleague would and waits until the page has learned of it. It serves both
  // to set up a note and to change it under the user's caret.
  const show = async (intake: string) => {
    await page.evaluate((id, notes) => qelApi.notesUpdate(id, notes), accident, { intake });
    noteOthersChange(workspace, accident);
    await pause(page); // A note that an undo has changed is redrawn only once it is saved.
    await hear(page);
  };
  /** Selects what stands between the bars, or puts the caret at the only one. */
  const select = () =>
    page.$eval('#intake-editor', (editor) => {
      (editor as HTMLElement).focus();
      const places: [Node, number][] = [];
      const texts = document.createTreeWalker(editor, NodeFilter.SHOW_TEXT);
      while (texts.nextNode()) {
        const text = texts.currentNode as Text;
        // Each bar is deleted before the next is looked for, so the offsets count the text without
        // bars. The first offset stays right, since any further bar stands behind it.
        for (let bar = text.data.indexOf('|'); bar >= 0; bar = text.data.indexOf('|')) {
          text.deleteData(bar, 1);
          places.push([text, bar]);
        }
      }
      // With a single bar the end falls back to the start, which makes a caret instead of a
      // selection.
      const [start, end = start] = places;
      if (start && end) getSelection()?.setBaseAndExtent(...start, ...end);
    });
  // In each row the user stands at the bar, the colleague's version arrives, and only then is an X
  // typed. If the user's line is gone, X gets a line of its own between its old neighbours. With
  // the selected "gate", which occurs several times in their version, the words around it decide
  // which one is replaced.
  const rows: readonly (readonly [what: string, before: string, theirs: string, both: string])[] = [
    [
      'lines above and below, and both ends of my own',
      '<p>One</p><p>I saw|</p><p>Two</p>',
      '<p>One!</p><p>New</p><p>Then I saw a man</p><p>Two!</p>',
      '<p>One!</p><p>New</p><p>Then I sawX a man</p><p>Two!</p>',
    ],
    [
      'a nested list',
      '<ul><li>One<ul><li>I saw|</li></ul></li><li>Two</li></ul>',
      '<ul><li>First<ul><li>New</li><li>I saw</li></ul></li><li>Last</li></ul>',
      '<ul><li>First<ul><li>New</li><li>I sawX</li></ul></li><li>Last</li></ul>',
    ],
    [
      'lines of one block',
      '<div>One<br>I saw|<br>Two</div>',
      '<div>New<br>First<br>I saw<br>Last</div>',
      '<div>New<br>First<br>I sawX<br>Last</div>',
    ],
    [
      'my line becomes a heading, with bold words',
      '<p>One</p><p>I saw| him</p>',
      '<p>One!</p><h2>I <b>saw</b> him</h2>',
      '<p>One!</p><h2>I <b>sawX</b> him</h2>',
    ],
    [
      'my line is removed',
      '<p>One</p><p>I saw|</p><p>Two</p>',
      '<p>One!</p><p>Two!</p>',
      '<p>One!</p><div>X</div><p>Two!</p>',
    ],
    [
      'they write into the empty line that I am in',
      '<p>One</p><div>|<br></div>',
      '<p>One!</p><div>Theirs</div>',
      '<p>One!</p><div>X</div><div>Theirs</div>',
    ],
    [
      'a selected word, which stands in their lines, too',
      '<p>One gate</p><p>The |gate| is open</p>',
      '<p>Gate: the gate</p><p>By noon, the gate is open</p><p>gate</p>',
      '<p>Gate: the gate</p><p>By noon, the X is open</p><p>gate</p>',
    ],
  ];
  for (const [what, before, theirs, both] of rows) {
    // Leaves the editor, so that no row begins with the caret of the row before.
    await page.$eval('#intake-editor', (editor) => (editor as HTMLElement).blur());
    await show(before);
    await select();
    await show(theirs);
    await page.keyboard.type('X');
    await pause(page);
    assert.equal((await storedNotes(page, accident))?.intake, both, what);
  }

  await show('<p>One</p><p>Yesterday I saw|</p>');
  await select();
  await page.keyboard.type(' him');
  await pause(page);
  // Removes the first line and adds a comma, but includes " him", which the user has typed. The
  // undos below must leave all of it as it is.
  await show('<p>Yesterday, I saw him</p>');
  for (let times = 0; times < 3; times += 1) await press(page, 'Control', 'z');
  // An undo neither removes a colleague's letters nor brings back what they have removed.
  assert.equal(await textOf(page, '#intake-editor'), 'Yesterday, I saw him');

  await show('<p>I saw him</p>');
  await show('<p>I saw him by the gate</p>');
  await goToEnd(page, '#intake-editor');
  await page.keyboard.type('!');
  await pause(page);
  await show('<p>I saw him by the gate!</p><p>New</p>');
  // The user's "!" is the last own step and can be undone, although the colleague has added a
  // paragraph since. Their words "by the gate" and "New" both stay.
  await press(page, 'Control', 'z');
  assert.equal(await textOf(page, '#intake-editor'), 'I saw him by the gateNew', 'also behind their words');
});

test('a workstation that locks in the middle of a sentence takes it along', async () => {
  const { page, user } = await open();
  const { accident } = await addSampleCases(page);
  await openCase(page, 'Forklift');
  await page.focus('#intake-editor');
  await page.keyboard.type('The driver had looked over his');
  // Locks without a pause, so the sentence exists only in the page at this moment.
  lock();
  await page.waitForSelector('#auth-error', { visible: true });
  // Nothing of the note may remain readable in the page behind the sign-in form.
  assert.equal(await textOf(page, '#intake-editor'), '');
  await page.type('#auth-login-pass', user.password);
  await page.keyboard.press('Enter');
  await page.waitForSelector('#view-dashboard.active');
  // Read while the dashboard is shown: the sentence is stored without the user opening the case
  // again.
  assert.equal((await storedNotes(page, accident))?.intake, '<div>The driver had looked over his</div>');
});

test('a window that closes takes its last words along, and leaves another user theirs', async (t) => {
  const app = await open();
  const { page } = app;
  const { accident } = await addSampleCases(page);
  await openCase(page, 'Forklift');
  await page.focus('#intake-editor');
  await page.evaluate(async (id) => {
    // Written past the page, so the editor still believes that the note is empty when the window
    // closes.
    await qelApi.notesUpdate(id, { intake: '<div>Theirs</div>' });
    // Typed during `pagehide`, so no pause saves it. The save of the first word is sent but never answered.
    const typeAtTheEnd = (text: string, save: () => unknown) => {
      const type = () => document.execCommand('insertText', false, text) && save();
      // `once` is needed because the second call dispatches `pagehide` itself. Without it, that
      // event would run these listeners again and type the words twice.
      addEventListener('pagehide', type, { once: true });
    };
    // The first word is saved by switching to its tab. The second is typed while that save is
    // still under way, and the dispatched event gives the page one more chance to send it.
    typeAtTheEnd('Mine', () => document.getElementById('ntab-intake')?.click());
    typeAtTheEnd(' too', () => dispatchEvent(new Event('pagehide')));
  }, accident);
  await app.close();
  // Opens the same workspace anew, so the note is read from what was stored and not from anything
  // the old window held.
  const { page: next } = await openSignedIn(t, app);
  // "Mine" and " too" form one line below the colleague's: the two saves were joined without
  // repeating a word or replacing theirs.
  assert.equal((await storedNotes(next, accident))?.intake, '<div>Theirs</div><div>Mine too</div>');
});
