/*
 * Drives the dialogs of the page: questions, prompts, forms, texts given back to a user, and
 * toasts beside them. Two layers are used. `showDbModal`, `confirmAsync` and `showPrompt` show the
 * shared `#db-modal`, while `qelModalAccessibility` opens and closes any element as a dialog,
 * keeping the focus inside and the rest of the page out of reach. The subtests share one page, so
 * some sign in again or remove what they have added. Most checks read the focus, the title or the
 * promise of the dialog.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { Role } from '../../app/src/shared/channels/define.ts';
import { openPageModules } from './open-page-modules.ts';

const focusedId = (page: Page) => page.evaluate(() => document.activeElement?.id);
const isDialogOpen = (page: Page) => page.evaluate(() => document.getElementById('db-modal') !== null);

test('dialogs', async (t) => {
  const { page, signInAs } = await openPageModules(t);
  await signInAs('admin');

  // Ways to leave a question, with the answer each must give. Only a click on Confirm means yes;
  // Enter right after opening means no, as does anything that takes the dialog away, so the
  // promise is always settled.
  const ways: readonly (readonly [way: string, answer: boolean, leave: () => Promise<unknown>])[] = [
    ['Confirm', true, () => page.click('#db-modal-confirm')],
    ['Enter', false, () => page.keyboard.press('Enter')],
    ['Cancel', false, () => page.click('.db-modal-footer > .btn-ghost')],
    ['Escape', false, () => page.keyboard.press('Escape')],
    ['a press beside the dialog', false, () => page.mouse.click(5, 5)],
    [
      'another dialog that takes its place',
      false,
      () => page.evaluate(() => void pageModules.showPrompt('Other')),
    ],
    ['the end of the session', false, () => page.evaluate(() => pageModules.forgetSession())],
  ];
  for (const [way, expected, leave] of ways) {
    await t.test(`a question left by ${way} answers ${expected}`, async () => {
      // The last way ends the session, and a dialog may be left from the round before, so each
      // round signs in first.
      await signInAs('admin');
      // The promise is wrapped in an object because `evaluateHandle` would wait for a bare one,
      // and the test has yet to give the answer.
      const answer = await page.evaluateHandle(() => ({
        promise: pageModules.confirmAsync('Remove it?', 'It stays in the log.'),
      }));
      await leave();
      assert.equal(await answer.evaluate(({ promise }) => promise), expected);
    });
  }

  await t.test('Enter held on the button that asks does not answer the question', async () => {
    await page.evaluate(() => {
      const button = document.body.appendChild(document.createElement('button'));
      button.onclick = () =>
        pageModules.showDbModal({
          title: 'Export it?',
          confirmLabel: 'Export',
          // If the held key confirmed the dialog, it would close and the button would be gone.
          onConfirm: () => button.remove(),
        });
      button.focus();
    });
    // Pressing a key again without letting it go counts as a repeat. The first press clicks the
    // button and opens the dialog; the repeats land on its Confirm button and must not count.
    for (let repeats = 0; repeats < 3; repeats += 1) await page.keyboard.down('Enter');
    await page.keyboard.up('Enter');
    assert.equal(await focusedId(page), 'db-modal-confirm');
    await page.keyboard.press('Escape');
  });

  await t.test(
    'a prompt gives the text as it was typed, also none, and null when it is cancelled',
    async () => {
      for (const [typed, key, expected] of [
        [' new ', 'Enter', ' new '],
        ['', 'Enter', ''],
        ['new', 'Escape', null],
      ] as const) {
        const answer = await page.evaluateHandle(() => ({ promise: pageModules.showPrompt('Name', 'old') }));
        // One Delete clears the old text, which works because the prompt opens with all of it
        // selected. Without that, the empty answer would still contain `old`.
        await page.keyboard.press('Delete');
        await page.keyboard.type(typed);
        await page.keyboard.press(key);
        assert.equal(await answer.evaluate(({ promise }) => promise), expected);
        assert.equal(await isDialogOpen(page), false);
      }
    },
  );

  await t.test(
    'a note in a dialog is dropped only after a question, whichever way the user leaves',
    async () => {
      await page.evaluate(() => {
        const body = [document.createElement('textarea')];
        pageModules.showDbModal({ title: 'Create Link', body, confirmLabel: 'Create', onConfirm() {} });
      });
      await page.keyboard.type('Seen');
      const title = () => page.$eval('#db-modal-title', ({ textContent }) => textContent);
      // The first leave asks whether to discard the text, and the second leaves that question.
      // This brings back the form with its text and the focus in it.
      for (const leave of [() => page.keyboard.press('Escape'), () => page.mouse.click(5, 5)]) {
        await leave();
        assert.equal(await title(), 'Discard what you typed?');
        await leave();
        assert.equal(await title(), 'Create Link');
        assert.equal(await page.$eval('#db-modal textarea:focus', ({ value }) => value), 'Seen');
      }
      // The reload shortcut asks its own question. A second press must not stack another one,
      // since a single Escape below leads back to the note.
      for (const _press of ['first', 'second']) {
        for (const key of ['Control', 'Shift', 'R'] as const) await page.keyboard.down(key);
        for (const key of ['R', 'Shift', 'Control'] as const) await page.keyboard.up(key);
        assert.equal(await title(), 'Reload QEL?');
      }
      await page.keyboard.press('Escape');
      assert.equal(await page.$eval('#db-modal textarea:focus', ({ value }) => value), 'Seen');
      // Escape asks about the text again, and confirming that closes both the question and the
      // form.
      await page.keyboard.press('Escape');
      await page.click('#db-modal-confirm');
      assert.equal(await isDialogOpen(page), false);
    },
  );

  await t.test('a dialog that closes gives up the focus at once, also when nothing takes it', async () => {
    const held = await page.evaluate(() => {
      const { open, close } = pageModules.qelModalAccessibility;
      const dialog = document.body.appendChild(document.createElement('div'));
      const field = dialog.appendChild(document.createElement('input'));
      // The body does not normally take the focus, so handing it back has no effect. The dialog
      // has to give it up by itself, and it is read in the same task, before the browser could
      // move it.
      open(dialog, { returnFocus: document.body });
      const whileOpen = document.activeElement === field;
      close(dialog);
      return { whileOpen, afterwards: document.activeElement === field };
    });
    assert.deepEqual(held, { whileOpen: true, afterwards: false });
  });

  await t.test('the keyboard stays in the dialog on top, and Escape leads back step by step', async () => {
    await page.evaluate(() => {
      // The disabled button and the field inside the closed details cannot take the focus, so Tab
      // has to pass over them and wrap from the last control to the first.
      document.body.insertAdjacentHTML(
        'beforeend',
        `<div class="modal" id="wizard" hidden>
          <input id="wizard-title"><button type="button" disabled>Back</button>
          <details><summary id="wizard-more">More</summary><input></details>
          <button type="button" id="wizard-create">Create</button>
        </div>`,
      );
      // The focus is here when the wizard opens, so this is where it has to return in the end.
      document.getElementById('nav-maps')?.focus();
      pageModules.qelModalAccessibility.open(document.getElementById('wizard') as HTMLElement);
    });
    const passed: unknown[] = [await focusedId(page)];
    for (let press = 0; press < 3; press++) {
      await page.keyboard.press('Tab');
      passed.push(await focusedId(page));
    }
    assert.deepEqual(passed, ['wizard-title', 'wizard-more', 'wizard-create', 'wizard-title']);
    // Shift and Tab on the first control must wrap backwards to the last.
    await page.keyboard.down('Shift');
    await page.keyboard.press('Tab');
    await page.keyboard.up('Shift');
    assert.equal(await focusedId(page), 'wizard-create');

    // A second dialog opens above the wizard. Escape closes just this one, and the focus goes back
    // to the button it came from.
    await page.evaluate(() =>
      pageModules.showDbModal({ title: 'Create case failed', confirmLabel: 'OK', onConfirm() {} }),
    );
    assert.equal(await focusedId(page), 'db-modal-confirm');
    await page.keyboard.press('Escape');
    assert.equal(await focusedId(page), 'wizard-create');
    // The element that had the focus is replaced by a copy with the same id, as a redraw would do.
    // Giving the focus to the old element would have no effect, so the new one has to be found.
    await page.evaluate(() => {
      const item = document.getElementById('nav-maps');
      item?.replaceWith(item.cloneNode(true));
    });
    await page.keyboard.press('Escape');
    assert.equal(await focusedId(page), 'nav-maps');
  });

  await t.test(
    'nothing outside the open dialogs can be reached, and all of it once they are closed',
    async () => {
      // Lists the ids of the direct children of the body that are not inert, which are the parts a
      // user can get to.
      const reachable = () =>
        page.evaluate(() =>
          [...document.querySelectorAll<HTMLElement>('body > [id]:not([inert])')].map(({ id }) => id),
        );
      const before = await reachable();
      await page.evaluate(() => {
        pageModules.qelModalAccessibility.open(document.getElementById('wizard') as HTMLElement);
        void pageModules.confirmAsync('Leave?');
      });
      // With two dialogs open, the lower one is out of reach as well. The toasts stay available.
      assert.deepEqual(await reachable(), ['toast-container', 'db-modal']);
      // The lower one goes first.
      await page.evaluate(() =>
        pageModules.qelModalAccessibility.close(document.getElementById('wizard') as HTMLElement),
      );
      assert.deepEqual(await reachable(), ['toast-container', 'db-modal']);
      await page.keyboard.press('Escape');
      // Compared with the list taken at the start, so parts that are still inert, and parts freed
      // too many, would both show.
      assert.deepEqual(await reachable(), before);
    },
  );

  await t.test('what is given back is shown only to its user, until they have read it', async () => {
    await signInAs('admin');
    await page.evaluate(() => {
      // A question is already open when the text is given back, and the session ends before the
      // user has dealt with either.
      void pageModules.confirmAsync('Remove the pin?');
      void pageModules.giveBack('Another user has deleted it.', 'Seen at noon');
    });
    // Waits for one turn of the timer, so that work already queued can show the dialog, then reads
    // the text or gives null if there is none.
    const given = async () => {
      await page.evaluate(() => new Promise((resolve) => setTimeout(resolve)));
      return page.evaluate(() => document.querySelector<HTMLTextAreaElement>('#given-back')?.value ?? null);
    };
    const lock = () => page.evaluate(() => pageModules.forgetSession());
    // Goes to the dashboard after signing in, and only then looks whether the text is shown.
    const enterAs = async (role: Role) => {
      await signInAs(role);
      await page.evaluate(() => pageModules.switchView('dashboard'));
      return given();
    };
    await lock();
    assert.equal(await given(), null);
    assert.equal(await enterAs('admin'), 'Seen at noon');
    await lock();
    assert.equal(await enterAs('admin'), 'Seen at noon', 'the lock has closed it unread');
    // Escape on the returned text asks first, and confirming that question lets go of it. The next
    // sign-in therefore shows nothing.
    await page.keyboard.press('Escape');
    await page.click('#db-modal-confirm');
    assert.equal(await enterAs('admin'), null);

    // Here the text is given back when nobody is signed in. It belongs to no user, so neither the
    // viewer nor the admin may see it.
    await page.evaluate(() => pageModules.forgetSession());
    await page.evaluate(() => void pageModules.giveBack('Another user has deleted it.', 'Seen at noon'));
    assert.equal(await enterAs('viewer'), null);
    assert.equal(await enterAs('admin'), null);
  });

  await t.test('a toast leaves the buttons of a tall dialog free', async () => {
    await signInAs('admin'); // While nobody is signed in, no toast is shown.
    await page.evaluate(() => {
      // Ninety-nine lines make the dialog as tall as it can get, and the long toast needs much
      // room too. The click below goes to the middle of the button on the screen, so a toast lying
      // over it would catch the click and the dialog would stay open.
      void pageModules.confirmAsync('Remove them?', 'A file\n'.repeat(99));
      pageModules.showToast('Export package created. '.repeat(9), 'success');
    });
    await page.click('#db-modal-confirm');
    assert.equal(await isDialogOpen(page), false);
  });

  await t.test('a toast never covers the line that is being typed', async () => {
    await page.evaluate(() => {
      // An editor over the whole window lets the typed line travel from the top to the bottom,
      // past any height at which the toast may stand.
      const editor = document.createElement('div');
      editor.id = 'long-text';
      editor.contentEditable = 'true';
      editor.style.cssText = 'position: fixed; inset: 0; overflow: auto; z-index: 9';
      document.body.append(editor);
      editor.focus();
      pageModules.showToast('Saved');
    });
    // Compares heights only. With a toast from 500 to 540, a line from 490 to 505 is covered,
    // while one from 480 to 500 just touches it and is not.
    const isCovered = () =>
      page.evaluate(() => {
        const line = getSelection()?.getRangeAt(0).getBoundingClientRect();
        const toast = document.querySelector('#toast-container > :last-child')?.getBoundingClientRect();
        // Without this, a toast that has gone would pass as one that covers nothing.
        if (!line || !toast) throw new Error('There is nothing to compare.');
        return line.bottom > toast.top && line.top < toast.bottom;
      });
    for (let line = 0; line < 40; line++) {
      // The letter comes before the check because a caret in an empty line may have no rectangle
      // to compare.
      await page.keyboard.type('x');
      assert.equal(await isCovered(), false, `line ${line}`);
      await page.keyboard.press('Enter');
    }
    await page.evaluate(() => document.getElementById('long-text')?.remove());
  });

  await t.test('a dialog that must be answered stays, and does its work once', async () => {
    await page.evaluate(() => {
      const presses: number[] = [];
      Object.assign(globalThis, { presses });
      pageModules.showDbModal({
        title: 'Session ended',
        confirmLabel: 'Restart QEL',
        dismissible: false,
        // The promise never settles, so the work counts as still running. Each call adds one entry
        // at once, which lets the test count how often it was started.
        onConfirm: () => new Promise(() => presses.push(1)),
      });
    });
    await page.keyboard.press('Escape');
    await page.mouse.click(5, 5);
    // The second click of the double click arrives while the work is running, and must not start
    // it again.
    await page.click('#db-modal-confirm', { count: 2 });
    assert.deepEqual([await isDialogOpen(page), await page.evaluate('presses.length')], [true, 1]);
  });

  await t.test('a dialog can be left until its work has begun', async () => {
    await page.evaluate(() => {
      // Work that never ends keeps the dialog in the state after Confirm, where Escape, a press
      // beside it and the Cancel button must no longer close it.
      const onConfirm = () => new Promise(() => {});
      pageModules.showDbModal({ title: 'Reset', confirmLabel: 'Reset', onConfirm });
    });
    await page.click('#db-modal-confirm');
    await page.keyboard.press('Escape');
    await page.mouse.click(5, 5);
    // Reaches Cancel by the keyboard, so that this way out is tried as well.
    await page.focus('.db-modal-footer > .btn-ghost');
    await page.keyboard.press('Enter');
    assert.equal(await isDialogOpen(page), true);
  });
});
