/*
 * Checks how data attributes in markup lead to handlers registered with `onMarkup`. `draw` puts
 * markup into a layer above the page, the test acts with the real mouse or keyboard, and the
 * handlers write what reached them into the page's `happened` list, which is then compared. The
 * first test covers which control answers to which event. The second changes the list between the
 * press and the release of the button, and checks that the click still belongs to the record that
 * was pressed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import { openPageModules } from './open-page-modules.ts';

/** Shows the markup above the page and clears `happened`, where its handlers record their calls. */
const draw = (page: Page, markup: string) =>
  page.evaluate((html) => {
    // The layer is made once and used again, so attributes set on it outlive a redraw. It covers
    // the whole window, so that clicks meet the fixture and not the page below.
    let place = document.getElementById('fixture');
    if (!place) {
      place = Object.assign(document.createElement('div'), { id: 'fixture' });
      place.style.cssText = 'position: fixed; inset: 0; background: Canvas; z-index: 1000';
      document.body.append(place);
    }
    place.innerHTML = html;
    happened.length = 0;
  }, markup);

declare const happened: string[];

test('what markup asks for', async (t) => {
  const { page, signInAs } = await openPageModules(t);
  await signInAs('viewer');
  await page.evaluate(() => {
    // `draw` empties this list, so it must be there before the first call.
    Object.assign(globalThis, { happened: [] });
    // Registers the same handler name for each kind of event. The recorded word shows which
    // attribute was answered, and the id shows which element was handed over.
    for (const event of ['action', 'keydown', 'change', 'input', 'blur', 'mousedown'] as const) {
      pageModules.onMarkup(`data-qel-${event}`, {
        tell: (element: HTMLElement) => void happened.push(`${event} ${element.id}`),
      });
    }
    pageModules.onMarkup('data-bridge-action', { tell: ({ id }) => void happened.push(`inner ${id}`) });
    // A second call for the same attribute adds a name and leaves `tell` in place, as the case
    // with a failing action shows.
    pageModules.onMarkup('data-qel-action', {
      fail() {
        throw new Error('It failed.');
      },
    });
  });

  // A control that holds other controls: the row acts on a click, the group inside keeps clicks
  // from reaching it, one button has a handler, another names none that exists, and a field takes
  // typing.
  const ROW = `
    <div id="row" data-qel-action="tell" data-qel-activatable="true" tabindex="0">
      <b id="text">Text</b>
      <span data-bridge-stop-prop><i id="gap">Gap</i><button id="flag" data-bridge-action="tell">Flag</button></span>
      <button id="lost" data-bridge-action="unknown">Lost</button>
      <input id="field">
    </div>`;
  // Each case draws its markup, acts on it and names the calls it expects, in their order. An
  // empty list means that neither the inner control nor the row around it may answer.
  const cases: readonly (readonly [
    what: string,
    markup: string,
    act: () => Promise<unknown>,
    expected: string[],
  ])[] = [
    ['a click within a control', ROW, () => page.click('#text'), ['action row']],
    ['a click on a control within it', ROW, () => page.click('#flag'), ['inner flag']],
    ['a click that misses the controls of a group', ROW, () => page.click('#gap'), []],
    ['a name that nobody answers', ROW, () => page.click('#lost'), []],
    [
      'Space on what looks like a button',
      ROW,
      () => page.focus('#row').then(() => page.keyboard.press('Space')),
      ['action row'],
    ],
    [
      'Enter on a button within it',
      ROW,
      () => page.focus('#flag').then(() => page.keyboard.press('Enter')),
      ['inner flag'],
    ],
    [
      'Space in a field within it',
      ROW,
      () => page.focus('#field').then(() => page.keyboard.press('Space')),
      [],
    ],
    [
      'an action that fails, and the next one',
      '<button id="bad" data-qel-action="fail">Bad</button><button id="good" data-qel-action="tell">Good</button>',
      () => page.click('#bad').then(() => page.click('#good')),
      ['action good'],
    ],
    [
      'typing',
      '<input id="title" data-qel-keydown="tell" data-qel-input="tell" data-qel-change="tell" data-qel-blur="tell">',
      async () => {
        // One key gives a keydown and then an input. Leaving the field afterwards reports the
        // change before the blur, because the value differs from the one it had on entry.
        await page.focus('#title');
        await page.keyboard.press('a');
        await page.evaluate(() => (document.activeElement as HTMLElement).blur());
      },
      ['keydown title', 'input title', 'change title', 'blur title'],
    ],
    [
      'the wheel over a number that has the focus',
      '<input type="number" id="offset" value="-3600" data-qel-input="tell">',
      async () => {
        // The click gives the field the focus, without which a browser would not step the number
        // by the wheel. A step would fire an input event and be recorded.
        await page.click('#offset');
        await page.mouse.wheel({ deltaY: 120 });
      },
      [],
    ],
  ];
  for (const [what, markup, act, expected] of cases) {
    await t.test(what, async () => {
      await draw(page, markup);
      await act();
      assert.deepEqual(await page.evaluate('happened'), expected);
    });
  }

  await t.test('a broken image makes place for its fallback', async () => {
    // The image cannot be loaded. Its attribute holds the id of the element to show instead, and
    // the image itself is then hidden.
    await draw(
      page,
      '<img id="logo" src="images/none.png" data-qel-image-fallback="name"><b id="name" hidden>QEL</b>',
    );
    await page.waitForSelector('#name:not([hidden])');
    assert.equal(await page.$eval('#logo', (image) => (image as HTMLElement).hidden), true);
  });

  await t.test('the styles of markup that comes as text are there before it is drawn', async () => {
    // The attribute is gone and a real `style` stands in its place when the element is read.
    await draw(page, '<i id="bar" data-qel-style="width: 30%;"></i>');
    assert.equal(await page.$eval('#bar', (bar) => bar.outerHTML), '<i id="bar" style="width: 30%;"></i>');
  });
});

test('a click counts for what was pressed, whatever is redrawn before the release', async (t) => {
  const { page, signInAs } = await openPageModules(t);
  await signInAs('viewer');
  await page.evaluate(() => {
    Object.assign(globalThis, { happened: [] });
    // Looks up the record when the handler is called, so the entry tells which case the click
    // reached, not which one was drawn there at first.
    const tellOf = (action: string) => (control: HTMLElement) =>
      void happened.push(`${action} ${control.closest<HTMLElement>('[data-case-id]')?.dataset.caseId}`);
    pageModules.onMarkup('data-qel-action', { open: tellOf('open') });
    pageModules.onMarkup('data-bridge-action', { remove: tellOf('remove') });
  });
  // Rows have a fixed height, so another order puts another case under the resting pointer.
  const rowOf = (id: number) => `
    <div data-case-id="${id}" data-qel-action="open" style="height: 40px">
      <b>Case</b> <button data-bridge-action="remove">Remove</button>
    </div>`;
  const listOf = (...ids: readonly number[]) => ids.map(rowOf).join('');
  // Empties the list at once and fills it after `delay` frames. With 0 it is filled in the same
  // call; with 1 the first look schedules a frame, and the second finds 0 and inserts the rows.
  const redraw = (markup: string, delay = 0) =>
    page.evaluate(
      (html, frames) => {
        const list = document.getElementById('fixture') as HTMLElement;
        list.replaceChildren();
        const fill = () =>
          frames-- ? requestAnimationFrame(fill) : list.insertAdjacentHTML('beforeend', html);
        fill();
      },
      markup,
      delay,
    );
  const above = (id: number) =>
    page.evaluate(
      (html) => document.getElementById('fixture')?.insertAdjacentHTML('afterbegin', html),
      rowOf(id),
    );

  // Case 2 is always the one pressed. With the order 3, 1, 4, 2 the pointer is over case 1 at the
  // release, and yet case 2 must open. When case 2 is gone, or its element now shows another
  // record, nothing may happen to whatever took its place.
  for (const [what, pressed, change, expected] of [
    ['redrawn in its place', 'b', () => redraw(listOf(1, 2, 3)), ['open 2']],
    ['redrawn in another place', 'b', () => redraw(listOf(3, 1, 4, 2)), ['open 2']],
    ['redrawn a frame later', 'b', () => redraw(listOf(2, 1), 1), ['open 2']],
    ['pushed down by a new row', 'b', () => above(4), ['open 2']],
    ['a button in its row', 'button', () => redraw(listOf(2, 1, 3)), ['remove 2']],
    ['removed', 'b', () => redraw(listOf(1, 3, 4)), []],
    ['a button whose row was removed', 'button', () => redraw(listOf(1, 3, 4)), []],
    ['the only row, which another one has replaced', 'button', () => redraw(rowOf(3)), []],
    [
      'an element that shows another record now',
      'b',
      () => page.$eval('[data-case-id="2"]', (row) => row.setAttribute('data-case-id', '5')),
      [],
    ],
    ['behind a dialog', 'b', () => page.$eval('#fixture', (list) => list.toggleAttribute('inert')), []],
    ['released elsewhere', 'b', () => page.mouse.move(300, 300), []],
    ['unchanged', 'b', async () => {}, ['open 2']],
  ] as const) {
    await t.test(what, async () => {
      await draw(page, listOf(1, 2, 3));
      // The layer is kept between cases, so the `inert` set by the case behind a dialog has to be
      // taken off.
      await page.$eval('#fixture', (list) => list.removeAttribute('inert'));
      // This case needs a list of one row, so that the new row stands exactly where the old one
      // was.
      if (what.startsWith('the only')) await draw(page, rowOf(2));
      await page.hover(`[data-case-id="2"] ${pressed}`);
      await page.mouse.down();
      await change();
      await page.mouse.up();
      // Waiting a few frames lets a delayed redraw finish, and gives an action on the wrong row
      // time to show up.
      await page.evaluate(async () => {
        for (let frame = 0; frame < 5; frame += 1) await new Promise(requestAnimationFrame);
      });
      assert.deepEqual(await page.evaluate('happened'), expected);
    });
  }
});
