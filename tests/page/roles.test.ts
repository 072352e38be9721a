/*
 * Checks that the page offers each role what the host would take from it. The first test adds
 * controls of its own to the document and signs in one role after another, so its subtests depend
 * on the state that the earlier ones left. The second loads the real views and compares their
 * controls with the page's handlers and with the host's table of channels.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { accessByChannel } from '../../app/src/shared/channels/index.ts';
import { openPageModules } from './open-page-modules.ts';

/**
 * Covers the ways in which a control can be gated. Plain buttons disappear for a role that is too
 * low, while the title, the fields and the switch stay readable. `boss` is not a role, so that
 * button must stay hidden from everyone, rather than be shown because its requirement is unknown.
 */
const CONTROLS = `
  <button id="add" data-qel-min-role="officer">Add Files</button>
  <button id="remove" data-qel-min-role="investigator">Remove</button>
  <button id="backup" data-qel-min-role="admin">Back Up</button>
  <button id="mistake" data-qel-min-role="boss">Mistake</button>
  <h1 id="title" data-qel-min-role="investigator" data-qel-role-display role="button" tabindex="0" title="Rename">Case</h1>
  <input id="name" value="old" data-qel-min-role="investigator">
  <div id="notes" contenteditable="true" data-qel-editable="true" data-qel-min-role="investigator">old</div>
  <select id="status" data-qel-min-role="investigator"><option>Open</option><option>Closed</option></select>
  <button id="switch" class="toggle on" role="switch" data-qel-role-value data-qel-min-role="investigator"></button>`;

test('a control is for the roles from which the host takes what it asks for', async (t) => {
  const { page, signInAs } = await openPageModules(t);
  await page.evaluate((markup) => {
    document.body.insertAdjacentHTML('beforeend', `<div id="fixture">${markup}</div>`);
    document.getElementById('switch')?.addEventListener('click', ({ target }) => {
      (target as HTMLElement).classList.toggle('on');
    });
  }, CONTROLS);
  const shown = () => page.$$eval('#fixture > :not(.qel-role-hidden)', (all) => all.map(({ id }) => id));
  const READABLE = ['title', 'name', 'notes', 'status', 'switch'];
  assert.deepEqual(await shown(), READABLE, 'nobody is signed in');

  /** Tries to change everything, as a user would. */
  async function tryAll() {
    // One routine serves all three kinds of field: the typed C is appended to `old`, giving
    // `oldC`, and in the select it picks Closed, the option that begins with it. Tab then leaves
    // the field.
    for (const id of ['name', 'notes', 'status']) {
      await page.click(`#${id}`);
      await page.keyboard.press('End');
      await page.keyboard.type('C');
      await page.keyboard.press('Tab');
    }
    await page.click('#switch');
    return page.evaluate(() => ({
      name: (document.getElementById('name') as HTMLInputElement).value,
      notes: document.getElementById('notes')?.textContent,
      status: (document.getElementById('status') as HTMLSelectElement).value,
      isOn: document.getElementById('switch')?.classList.contains('on'),
    }));
  }

  await t.test('a viewer reads, and is told why the title does not open', async () => {
    await signInAs('viewer');
    assert.deepEqual(await shown(), READABLE);
    const before = { name: 'old', notes: 'old', status: 'Open', isOn: true };
    assert.deepEqual(await tryAll(), before);
    // Failed attempts to edit are silent. Only the click on the title, which looks like something
    // to open, is answered with a toast.
    assert.equal(await page.$('.toast'), null);
    await page.click('#title');
    const toasts = await page.$$eval('.toast', (all) => all.map(({ textContent }) => textContent));
    assert.deepEqual(toasts, ['Your role (Viewer) cannot perform this action.']);
    // For a viewer the title is plain text, so it loses what makes it a button to the keyboard and
    // to a screen reader. The next subtest expects these attributes back.
    assert.equal(await page.$eval('#title', (title) => title.matches('[role], [tabindex], [title]')), false);
  });

  await t.test('the next user gets back what is theirs', async () => {
    await signInAs('investigator');
    // Roles are ranked: an investigator also gets the officer's button, but not the admin's.
    assert.deepEqual(await shown(), ['add', 'remove', ...READABLE]);
    assert.deepEqual(await tryAll(), { name: 'oldC', notes: 'oldC', status: 'Closed', isOn: false });
    assert.equal(await page.$eval('#title', (title) => title.matches('[role][tabindex="0"][title]')), true);
  });

  await t.test(
    'a field opens and closes as its owner says, and what is drawn later is gated too',
    async () => {
      const isEditable = await page.evaluate(async () => {
        const notes = document.getElementById('notes') as HTMLElement;
        // The role still allows editing here. It is the field's owner who closes it, and the gate
        // has to respect both.
        notes.dataset.qelEditable = 'false';
        notes.insertAdjacentHTML(
          'afterend',
          '<p><button id="late" data-qel-min-role="admin">Late</button></p>',
        );
        // Gives up one microtask turn, in which mutation observers run, so the page can react to
        // both changes before the field is read.
        await null;
        return notes.isContentEditable;
      });
      assert.equal(isEditable, false);
      assert.ok(await page.$('#late.qel-role-hidden'));
      await signInAs('admin');
      assert.ok(await page.$('#late:not(.qel-role-hidden)'));
    },
  );
});

test('every control of the document leads somewhere, and is offered to whom its channel is open', async (t) => {
  const { page } = await openPageModules(t);
  // The empty `then` drops the views' results, because `evaluate` would otherwise try to serialize
  // them for the test.
  await page.evaluate(() => pageModules.loadAllViews().then(() => {}));
  const unanswered = await page.evaluate(() => {
    const attributes = [
      'data-qel-action',
      'data-bridge-action',
      'data-qel-mousedown',
      'data-qel-keydown',
      'data-qel-blur',
      'data-qel-change',
      'data-qel-input',
    ] as const;
    // Collects the names that no handler answers, so a failure lists the dead controls themselves
    // and not just their number.
    return attributes.flatMap((attribute) =>
      [...document.querySelectorAll(`[${attribute}]`)]
        .map((element) => element.getAttribute(attribute) ?? '')
        .filter((name) => !pageModules.isAnswered(attribute, name)),
    );
  });
  assert.deepEqual(unanswered, []);

  const gated = await page.$$eval('[data-qel-min-role], [data-qel-channel]', (controls) =>
    (controls as HTMLElement[]).map(({ id, dataset }) => [id, dataset.qelChannel, dataset.qelMinRole]),
  );
  // Without this, a selector that matched nothing would let the comparison of two empty lists
  // pass.
  assert.ok(gated.length > 0);
  // The expected list is the found one with only the role replaced by that of the channel table,
  // so a mismatch shows the id and channel of the control beside both roles.
  assert.deepEqual(
    gated,
    gated.map(([id, channel]) => [id, channel, accessByChannel.get(channel ?? '')]),
  );
});
