/*
 * Drives the network page in a browser against a host whose answers the test replaces as it goes.
 * The helpers act with mouse and keyboard, wait until the page is at rest, and then read its state
 * through graphTools or the document. All subtests share one page and run in order, so the
 * selection, the open case, the window size and the recorded requests carry over. Several
 * therefore restore the layout or empty the list for those that follow; moving or removing one can
 * break a later one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { GraphData } from '../../app/src/shared/graph/graph-data.ts';
import { settled } from '../open-app.ts';
import { signedIn } from '../page/fake-workspace.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { inBothThemes } from '../pictures.ts';
import { newestToast } from '../settings/open-settings.ts';
import { openGraph } from './open-graph.ts';
import { sampleNetwork } from './sample-network.ts';

const PERSON = 'person_100001';
const OTHER = 'person_100011';
const PHONE = 'phone_01715551001';
const THREE_CASES = [1, 2, 3];

/**
 * Joins the networks of three cases as the host would for a view of all. Phones of the second and
 * third case are dropped, so that a number they share with the first does not appear twice.
 */
function networkOfAll(): GraphData {
  const [one, ...others] = THREE_CASES.map((id) => sampleNetwork(12, id));
  const nodes = others.flatMap((network) => network.nodes.filter(({ type }) => type !== 'phone'));
  const ids = new Set(nodes.map(({ id }) => id));
  // The set holds only what was kept of the other two cases, so their links to a dropped phone go
  // as well. A link without its target would point nowhere.
  const edges = others.flatMap((network) => network.edges).filter(({ target }) => ids.has(target));
  return { nodes: [...(one?.nodes ?? []), ...nodes], edges: [...(one?.edges ?? []), ...edges] };
}

test('Link Analysis, with a host whose networks the test chooses', async (t) => {
  // Records, without the token, what is asked about all cases and about links. Requests for a
  // single case are not recorded. Subtests take entries out again, so that each compares only its
  // own.
  const requests: Record<string, unknown>[] = [];
  // The handlers read these two variables at each call, so a subtest changes the host by assigning
  // a new function.
  let answerCase: (caseId: number) => unknown = (caseId) => sampleNetwork(30, caseId);
  let answerLink: () => unknown = () => ({ ok: true, id: 'link-2' });
  const { page, placeOf, rest } = await openGraph(t, {
    'graph:getCaseData': ({ caseId }) => answerCase(Number(caseId)),
    'graph:getAllData'({ token: _, ...payload }) {
      requests.push(payload);
      return networkOfAll();
    },
    'graph:createLink'({ token: _, ...payload }) {
      requests.push(payload);
      return answerLink();
    },
  });
  await page.setViewport({ width: 1360, height: 860 });
  await rest();

  // Returns plain values only, since the result has to be serialised on its way from the browser
  // to the test. The title is empty when the panel has no heading.
  const look = () =>
    page.evaluate(() => {
      const { mode, caseIds, selectedId, focusedId, network, shownCaseId } = graphTools.graph;
      const title = document.querySelector('#graph-detail-panel h2')?.textContent ?? '';
      return {
        mode,
        caseIds: [...caseIds],
        selectedId,
        focusedId,
        title,
        nodes: network.nodes.length,
        shownCaseId,
      };
    });
  const textOf = (selector: string) => page.$eval(selector, (element) => element.textContent?.trim());
  async function press(control: string): Promise<void> {
    await page.click(control);
    await rest();
  }
  async function click(node: string, options = {}): Promise<void> {
    // Fitting first brings the node into the window; its place must be read after that, as the fit
    // changes it.
    await press('[data-qel-action="graph-fit-view"]');
    const { x, y } = await placeOf(node);
    await page.mouse.click(x, y, options);
    await rest();
  }
  async function drag(
    from: { readonly x: number; readonly y: number },
    across: number,
    { isCancelled = false } = {},
  ): Promise<void> {
    await page.mouse.move(from.x, from.y);
    await page.mouse.down();
    // Sent as several moves, as from a real hand, and always 20 pixels down besides the way
    // across.
    await page.mouse.move(from.x + across, from.y + 20, { steps: 4 });
    // Escape comes while the button is still down, so it ends the drag and not the selection.
    if (isCancelled) await page.keyboard.press('Escape');
    await page.mouse.up();
    await rest();
  }

  await t.test('a click selects, a drag moves the node or the view, and Escape goes back', async () => {
    const pressed = await placeOf(PERSON);
    await click(PERSON);
    const { selectedId, title } = await look();
    assert.deepEqual([selectedId, title], [PERSON, 'Viktor Brandt']);
    // The place from before the click must still hold, although the inspector has opened.
    assert.deepEqual(await placeOf(PERSON), pressed, 'the inspector has opened beside it');

    const before = await placeOf(OTHER);
    await drag(before, 60);
    const dragged = await placeOf(OTHER);
    // Rounded, because positions pass through the scale of the view and may carry fractions.
    assert.deepEqual([Math.round(dragged.x - before.x), Math.round(dragged.y - before.y)], [60, 20]);
    // The first place lies on the node, the second on empty ground, so both kinds of drag are
    // cancelled. Neither may shift anything or lose the selection.
    for (const place of [dragged, { x: 300, y: 800 }]) {
      await drag(place, 60, { isCancelled: true });
      assert.deepEqual(await placeOf(OTHER), dragged);
    }
    assert.equal((await look()).selectedId, PERSON);

    await drag({ x: 300, y: 800 }, 50);
    // At least 50 and not exactly 50, because the view keeps gliding after the button is released.
    assert.ok((await placeOf(OTHER)).x >= dragged.x + 50, 'the view has moved, and coasts on');
    assert.equal((await look()).selectedId, PERSON);

    // Without a drag under way, the same key clears the selection.
    await page.keyboard.press('Escape');
    await rest();
    const after = await look();
    assert.deepEqual([after.selectedId, after.title], ['', '']);
  });

  await t.test('a double click focuses a node that the opening inspector moves', async () => {
    // The inspector has to be closed at this point, so that the first click below is what opens
    // it.
    await press('#graph-inspector-tab');
    await press('[data-qel-action="graph-reset-layout"]');
    const places = await page.evaluate(() => Object.entries(graphTools.placesOfNodes()));
    // Sorted from the largest x down. The node furthest right is the one that an inspector opening
    // on that side concerns most.
    const [rightmost] = places.sort(([, one], [, other]) => other.x - one.x);
    assert.ok(rightmost);
    const [id, { x, y }] = rightmost;
    await page.mouse.click(x, y);
    // Three frames let the opening start but do not wait for rest. The second click goes to the
    // old coordinates, where the node may no longer be, and must still count for it.
    for (let frame = 0; frame < 3; frame++) await page.evaluate(() => new Promise(requestAnimationFrame));
    await page.mouse.click(x, y, { clickCount: 2 });
    await rest();
    assert.equal((await look()).focusedId, id);
    await press('[data-qel-action="graph-clear-focus"]');
  });

  await t.test('a reload leaves a dragged node, a closed inspector and the fitted view alone', async () => {
    // Clicks through the document because the button may be hidden, and because a real click would
    // move the pointer and spoil the drag in progress.
    const reload = () => page.evaluate(() => document.getElementById('graph-retry')?.click());
    await click(PERSON);
    await press('#graph-inspector-tab');
    const { x, y } = await placeOf(PERSON);
    await page.mouse.move(x, y);
    await page.mouse.down();
    await page.mouse.move(x + 30, y, { steps: 3 });
    // The network is replaced while the button is down. The drag goes on from 30 to 50 pixels, and
    // the node must end 50 across and 20 down from its start, as if nothing had happened.
    await reload();
    await rest();
    await page.mouse.move(x + 50, y + 20, { steps: 3 });
    await page.mouse.up();
    const dragged = await placeOf(PERSON);
    assert.deepEqual([Math.round(dragged.x - x), Math.round(dragged.y - y)], [50, 20]);
    // Closed by hand before the reload, which must not open it again.
    assert.equal(await page.$eval('#graph-inspector', (panel) => (panel as HTMLElement).hidden), true);

    await click(PERSON);
    await reload();
    const widthOf = () =>
      page.evaluate(() => {
        const across = Object.values(graphTools.placesOfNodes()).map((place) => place.x);
        return Math.max(...across) - Math.min(...across);
      });
    const before = await widthOf();
    // The window grows while another page is shown, so the network has to notice the new size on
    // its return.
    await press('#nav-cases');
    await page.setViewport({ width: 1900, height: 1200 });
    await press('#nav-graph');
    // The window grows about 1.4 times both ways (1900 / 1360 and 1200 / 860). A fitted view
    // passes 1.2 even with room lost to the inspector, while an unchanged scale would give 1.
    assert.ok((await widthOf()) > 1.2 * before, 'the network fills the larger window');
    await page.setViewport({ width: 1360, height: 860 });
    await press('[data-qel-action="graph-reset-layout"]');
  });

  await t.test('asking for the other end of a link moves nobody from under the pointer', async () => {
    await click(PERSON, { button: 'right' });
    const before = await placeOf(OTHER);
    await press('[data-qel-action="graph-menu-link"]');
    assert.match(String(await textOf('#graph-status')), /^Click another node/);
    // Checked once while the page waits for the second node and again after Escape, since either
    // change of state could have moved the network.
    assert.deepEqual(await placeOf(OTHER), before);
    await page.keyboard.press('Escape');
    await rest();
    assert.deepEqual(await placeOf(OTHER), before);
  });

  await t.test("a colleague's records move the view only while nothing is selected", async () => {
    // Loads the case quietly with the given number of records, as when a colleague has added some,
    // and returns the scale of the view.
    const scaleWith = async (records: number) => {
      answerCase = (caseId) => sampleNetwork(records, caseId);
      await page.evaluate(() => graphTools.loadNetwork({ keepsPlaces: true, isQuiet: true }));
      await rest();
      return page.evaluate(() => graphTools.motion.view.scale);
    };
    await click(PERSON);
    const before = await scaleWith(30);
    // From 30 to 70 records the scale stays, because a person is selected. After Escape nothing
    // holds the view, and 110 records must shrink it.
    assert.equal(await scaleWith(70), before);
    await page.keyboard.press('Escape');
    assert.ok((await scaleWith(110)) < before);
    answerCase = (caseId) => sampleNetwork(30, caseId);
    await press('[data-qel-action="graph-reset-layout"]');
  });

  await t.test('the page tells how much is hidden, and shows it again', async () => {
    const countHidden = () =>
      page.evaluate(() => graphTools.graph.network.nodes.filter(({ isHidden }) => isHidden).length);
    await click(PERSON, { button: 'right' });
    await press('[data-qel-action="graph-menu-hide"]');
    // Hiding the person takes a second record along. Hidden nodes stay in the network with a mark,
    // which is how they can be counted and brought back.
    assert.deepEqual([await textOf('#graph-hidden-count'), await countHidden()], ['2 hidden records', 2]);
    await press('[data-qel-action="graph-show-hidden"]');
    assert.equal(await countHidden(), 0);
    assert.equal(await page.$eval('#graph-hidden', (note) => (note as HTMLElement).hidden), true);
  });

  await t.test('a phone leads into other cases, and what was there stays where it was', async () => {
    await click(PHONE);
    const places = await page.evaluate(() =>
      graphTools.graph.network.nodes.map(({ id, x, y }) => ({ id, x, y })).filter(({ id }) => id !== 'x'),
    );
    await press('[data-qel-action="graph-expand"]');
    // Taking out the whole list shows that the expansion sent exactly one request, and leaves it
    // empty for the next subtest.
    assert.deepEqual(requests.splice(0), [
      { caseIds: THREE_CASES, expandedCaseIds: THREE_CASES, anchorNodeId: PHONE },
    ]);
    // Compares the old places exactly, without rounding. A node that the new network no longer has
    // is skipped, so only those that stayed can count as moved.
    const moved = await page.evaluate(
      (old) =>
        old.filter(({ id, x, y }) => {
          const node = graphTools.graph.network.nodeById.get(id);
          return node && (node.x !== x || node.y !== y);
        }),
      places,
    );
    assert.deepEqual(moved, []);
    assert.match(String(await newestToast(page)), /^Showing 3 linked cases from 0171 555 1001\.$/);
    assert.match(String(await textOf('#graph-status')), /^Expanded: 0171 555 1001Showing 3 linked cases/);
    assert.deepEqual((await look()).caseIds, THREE_CASES);
  });

  await t.test('a refused link stays in its dialog, and is sent again as it was', async () => {
    await click(PERSON, { button: 'right' });
    await press('[data-qel-action="graph-menu-link"]');
    await click('person_200001');
    await page.select('#graph-link-relationship', 'custom');
    await page.type('#graph-link-custom', 'sold a van to');
    // The refusal arrives as an answer, not as an exception. The dialog must stay open with its
    // fields filled, or the second press on the same button would have nothing to send.
    answerLink = () => ({ ok: false, error: 'One or both linked nodes no longer exist.' });
    await press('#db-modal-confirm');
    assert.match(String(await newestToast(page)), /^Creating the link failed: One or both/);
    answerLink = () => ({ ok: true, id: 'link-2' });
    await press('#db-modal-confirm');
    assert.equal(await page.$('#db-modal'), null);
    // The ids of the nodes are split at the underscore: person_200001 becomes the type person and
    // the id 200001.
    const link = {
      caseId: 1,
      sourceType: 'person',
      sourceId: '100001',
      targetType: 'person',
      targetId: '200001',
      relationship: 'sold a van to',
      notes: '',
    };
    // The refused attempt and the accepted one must be identical. One more request follows for all
    // three cases, so only the success has reloaded the network.
    assert.deepEqual(requests.splice(0, 2), [link, link]);
    assert.deepEqual(
      requests.splice(0).map(({ caseIds }) => caseIds),
      [THREE_CASES],
    );
    // The click on the other person chose the end of the link, and did not select that person.
    assert.equal((await look()).selectedId, PERSON);
  });

  await t.test('a search for cases keeps the ticks that it hides', async () => {
    await press('[data-qel-action="graph-pick-cases"]');
    // Takes the tick from case 1. The search then hides cases whose ticks must survive, so 2 and 3
    // are still chosen on confirming.
    await press('.graph-case-list input[value="1"]');
    await page.type('#db-modal input[type="search"]', '0143');
    await press('#db-modal-confirm');
    assert.deepEqual((await look()).caseIds, [2, 3]);
    // Drops what the new choice of cases has requested.
    requests.length = 0;
  });

  await t.test('the view follows the open case, and only the newest answer counts', async () => {
    const waiting: (() => void)[] = [];
    await press('#graph-modes > [data-mode="case"]');
    // Each request now waits until the test releases it, so answers can arrive in the wrong order.
    // The size gives away the case: 30 records make 31 nodes for case 3, and case 2 has fewer.
    answerCase = (caseId) =>
      new Promise((resolve) => waiting.push(() => resolve(sampleNetwork(10 * caseId, caseId))));
    // Changing the case must not wait for the network. No answer is released until both calls are
    // over, so otherwise this would never return.
    await page.evaluate(async () => {
      await graphTools.setActiveCase(2);
      await graphTools.setActiveCase(3);
    });
    waiting[1]?.();
    await page.waitForFunction(() => graphTools.graph.network.nodes.length > 30);
    // The answer for case 2 comes last but was asked for first, and must not replace what case 3
    // shows.
    waiting[0]?.();
    await rest();
    const { nodes, shownCaseId } = await look();
    assert.deepEqual([nodes, shownCaseId, waiting.length], [31, 3, 2]);
    const countPlaces = (caseId: number) =>
      page.evaluate((id) => graphTools.perform('linkAnalysisPositions', id)?.length, caseId);
    // The late answer may not leave any stored places for case 2 either.
    assert.deepEqual([await countPlaces(3), await countPlaces(2)], [31, 0]);
  });

  await t.test('nothing is cut, pale or nameless', async () => {
    answerCase = (caseId) => sampleNetwork(30, caseId);
    await page.setViewport({ width: 1100, height: 700 });
    await press('#graph-modes > [data-mode="case"]');
    await click('phone_01715551001');
    // The theme serves as the message, so a failure tells in which of the two it was found.
    await inBothThemes(page, async (theme) => assert.deepEqual(await findFlaws(page), [], theme));
  });

  await t.test('another case ends a link that was begun, and another dialog closes the menu', async () => {
    await click('person_300001', { button: 'right' });
    await press('[data-qel-action="graph-menu-link"]');
    await page.evaluate(() => graphTools.setActiveCase(2));
    await rest();
    // The right click must select this person and open the menu as usual. With the link from case
    // 3 still waiting, it would have been taken for the other end.
    await click('person_200001', { button: 'right' });
    assert.equal((await look()).selectedId, 'person_200001');
    const isMenuOpen = () => page.$eval('#graph-menu', (menu) => menu.matches(':popover-open'));
    assert.equal(await isMenuOpen(), true);
    // Control and K open another dialog, which has to close the menu; Escape then closes that
    // dialog.
    await page.keyboard.down('Control');
    await page.keyboard.press('k');
    await page.keyboard.up('Control');
    assert.equal(await isMenuOpen(), false);
    await page.keyboard.press('Escape');
    await page.evaluate(() => graphTools.setActiveCase(3));
  });

  await t.test('a failure is told and can be tried again; a case without records is no failure', async () => {
    answerCase = () => {
      throw new Error('The disk is gone.');
    };
    await press('#graph-modes > [data-mode="case"]');
    assert.equal(await textOf('#graph-empty-text'), 'Error loading network data');
    // After a failure, the network shown before must be gone as well.
    assert.equal((await look()).nodes, 0);
    // An empty network is a valid answer: it gets a different text, and there is nothing to try
    // again.
    answerCase = () => ({ nodes: [], edges: [] });
    await press('#graph-retry');
    assert.equal(await textOf('#graph-empty-text'), 'No entities found');
    assert.equal(await page.$eval('#graph-retry', (button) => (button as HTMLElement).hidden), true);
  });

  await t.test('everybody has a name, however many links run between them', async () => {
    answerCase = () => {
      const people = Array.from({ length: 40 }, (_, index) => `person_${index + 1}`);
      const nodes = people.map((id) => ({
        id,
        type: 'person',
        label: id,
        data: { case_id: 1 },
        caseCount: 1,
        linkedCases: [],
      }));
      // Nobody is linked to themselves. Entries 40 to 59 repeat the pairs of 0 to 19, for example
      // 0 to 11 twice, so some people are joined by two links.
      const edges = Array.from({ length: 60 }, (_, index) => ({
        source: people[index % 40],
        target: people[(7 * index + 11) % 40],
        label: 'knows',
        type: 'manual',
      }));
      return { nodes, edges };
    };
    await page.setViewport({ width: 1600, height: 900 });
    await press('#graph-modes > [data-mode="case"]');
    assert.equal(await page.$eval('#graph-names-hint', (hint) => (hint as HTMLElement).hidden), true);
  });

  await t.test('what a user has arranged outlasts a lock, but is not shown to anyone else', async () => {
    answerCase = (caseId) => sampleNetwork(30, caseId);
    // Ends the session, starts one for the given user, and opens case 1 on the network page. Case
    // 2 comes first, so that case 1 is a change of case even if it was open already.
    const returnAs = async (username: string) => {
      await page.evaluate(() => graphTools.forgetSession());
      await page.evaluate((session) => {
        graphTools.holdSession(session as never);
        graphTools.publishSession();
      }, signedIn({ username }));
      await press('#nav-cases');
      for (const caseId of [2, 1]) await page.evaluate((id) => graphTools.setActiveCase(id), caseId);
      await press('#nav-graph');
    };
    // A node dragged by hand is pinned, which tells it from those that the layout has placed.
    const placesByHand = () =>
      page.evaluate(() => {
        const pinned = graphTools.graph.network.nodes.filter(({ isPinned }) => isPinned);
        return pinned.map(({ id, x, y }) => ({ id, x, y }));
      });
    for (const mode of ['case', 'all']) {
      await returnAs('ana');
      await press(`#graph-modes > [data-mode="${mode}"]`);
      await press('[data-type="file"]');
      await click(PERSON);
      await drag(await placeOf(PERSON), 60);
      const places = await placesByHand();
      assert.equal(places.length, 1);
      // The same user finds the arrangement again after a lock. Once bo has signed in it is
      // discarded, so ana finds nothing on her second return.
      for (const [user, expected] of [
        ['ana', places],
        ['bo', []],
        ['ana', []],
      ] as const) {
        await returnAs(user);
        assert.deepEqual(await placesByHand(), expected, `${user}, ${mode}`);
        // Without a kept arrangement the page starts in the mode of a single case, with files
        // shown.
        assert.equal((await look()).mode, expected.length ? mode : 'case');
        const showsFiles = await page.$eval('[data-type="file"]', ({ ariaPressed }) => ariaPressed);
        assert.equal(showsFiles, String(!expected.length));
      }
    }
  });

  await t.test('a session that ends during a drag leaves nothing of the case', async () => {
    answerCase = (caseId) => sampleNetwork(30, caseId);
    await press('#graph-modes > [data-mode="case"]');
    // If the network lacks this phone, case_3 is tried as the node to drag.
    const { x, y } = await placeOf(PHONE.replace('1001', '1011')).catch(() => placeOf('case_3'));
    await page.mouse.move(x, y);
    await page.mouse.down();
    await page.mouse.move(x + 40, y);
    // The session ends with the button still down. The later moves and the release belong to a
    // drag whose network is gone, and must not bring any of it back.
    await page.evaluate(() => graphTools.forgetSession());
    await page.mouse.move(x + 80, y);
    await page.mouse.up();
    await settled(page);
    const { nodes, title, selectedId } = await look();
    assert.deepEqual([nodes, title, selectedId], [0, '', '']);
  });
});
