/*
 * Drives the Reports view in the running application and compares its figures, toasts, canvas and
 * exported files. The subtests share one page and one workspace and build on each other: the first
 * needs an empty database, the second creates the seven cases that the rest count on, and filters
 * set in one subtest carry over to the next. Therefore they can't be reordered or run alone.
 * `press` waits until the page has settled, and `print` turns the export button into the texts of
 * the PDF's pages.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { inDatabase } from '../evidence/stored-items.ts';
import { lockableWorkstation } from '../lockable-workstation.ts';
import { openMapGateway } from '../maps/test-gateway.ts';
import { catchUpWithHost, newFolder, passTime, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { inBothThemes } from '../pictures.ts';
import { openSignedIn, signIn } from '../signed-in.ts';
import { HOSTILE_NAMES, readPdfPages } from './printed-pdf.ts';

/**
 * Exists only in the page. Code here may use it just inside `page.evaluate`, whose functions run
 * there and see no variables of this file except those passed as arguments.
 */
declare const qelApi: QelApi;

test('the Reports', async (t) => {
  const folder = newFolder('out');
  const [pdf, csv] = [join(folder, 'reports.pdf'), join(folder, 'reports.csv')];
  const workstation = lockableWorkstation();
  const gateway = await openMapGateway(t);
  const environment = { ...workstation.environment, ...gateway.environment };
  const { page, workspace, answerDialogs, shownDialogs, user } = await openSignedIn(t, { environment });
  await page.setViewport({ width: 1100, height: 800 });

  const textOf = (selector: string) => page.$eval(selector, (element) => element.textContent);
  // Joins the figures into one line, such as "7 7 0 0 $21.00", so that one comparison covers them
  // all.
  const figures = () =>
    page.$$eval('#rpt-kpis .figure-value', (all) => all.map((one) => one.textContent).join(' '));
  const toasts = () => page.$$eval('.toast > span', (all) => all.map((one) => one.textContent));
  // For clicks whose effects should be complete before the next step. Where something has to
  // happen in the middle of the work, the tests click without it.
  async function press(selector: string): Promise<void> {
    await page.click(selector);
    await settled(page);
  }
  // The answer to the save dialog is prepared before the click that opens it. Each call writes to
  // the same path.
  async function print(): Promise<string[]> {
    answerDialogs(pdf);
    await press('#rpt-export-pdf');
    await page.waitForSelector('#rpt-export-pdf:not([aria-busy])'); // It asks the host only once the map is drawn.
    return readPdfPages(readFileSync(pdf));
  }

  await t.test('without a case, the PDF says so on two pages, and there is no CSV', async () => {
    await press('#nav-reports');
    assert.equal(await figures(), '0 0 0 0 $0.00');
    // Further pages land in `others`, so a third page fails the test instead of being overlooked.
    const [first = '', second = '', ...others] = await print();
    assert.equal(others.length, 0);
    assert.match(
      first,
      /period: 0 · Generated .* INTERNAL .*Preset 6m Investigator All Scope Current cases only/,
    );
    assert.match(first, /No tags recorded.*No closed cases.*No loss data recorded/);
    assert.match(second, /0 CASES.*No location data/);
    // The toast of the PDF export is still shown, so both messages are expected, in order.
    await press('#rpt-export-csv');
    assert.deepEqual(await toasts(), ['PDF exported.', 'No cases to export for the current filters.']);
  });

  await t.test('names that read like markup or scripts are printed as they are', async () => {
    // Five hostile names and two more make seven cases. A name is used as title, type,
    // investigator and tag, and so reaches the different parts of the report.
    const names = [...HOSTILE_NAMES, 'javascript: injection', 'src = x onclick = y -url(z) @import'];
    await page.evaluate(async (all) => {
      for (const [index, name] of all.entries()) {
        const details = { title: name, type: name, investigator: name, classificationCode: 'CONF' };
        const { caseId } = await qelApi.caseCreate({ autoCaseNumber: true, ...details });
        await qelApi.caseTagsSet(caseId, [name]);
        // The index is the recovered amount: 0 + 1 + ... + 6 gives the $21.00 expected below, and
        // 'javascript: injection', at index 5, gets $5.00.
        await qelApi.caseUpdate(caseId, { lossImpact: { damage: 1000, recovered: index } });
      }
    }, names);
    await catchUpWithHost(page); // Midnight may have passed, and the page leaves out tomorrow's cases.
    await press('[data-report-preset="6m"]');
    const pages = await print();
    assert.equal(pages.length, 2);
    const text = pages.join(' ');
    // Only pieces are looked for, since long names may be wrapped or shortened. The direction mark
    // has to appear as a visible code.
    for (const name of [
      'javascript: injection',
      'src = x onclick = y',
      'invoice[U+202E]gpj.exe',
      'onerror=',
    ]) {
      assert.ok(text.includes(name), name);
    }
    assert.doesNotMatch(text, /#1/, 'bars have their names, not numbers');
    assert.match(text, /CONFIDENTIAL.*RECOVERED \$21\.00 7 cases with recorded loss data/);
    assert.equal(await figures(), '7 7 0 0 $21.00');
    await inBothThemes(page, async () => assert.deepEqual(await findFlaws(page), []));
  });

  await t.test('each card is as high as what it holds', async () => {
    // Measures the space between the lowest content and the card's lower edge. With content ending
    // at 404 and the card at 420 it is 16, which passes. A card stretched to its neighbour's
    // height would have far more.
    const empty = await page.$$eval('.rpt-column > .card', (cards) =>
      cards.map((card) => {
        const bottoms = Array.from(
          card.querySelectorAll('.card-body > *'),
          (one) => one.getBoundingClientRect().bottom,
        );
        return Math.round(card.getBoundingClientRect().bottom - Math.max(...bottoms));
      }),
    );
    assert.ok(
      empty.every((height) => height < 30),
      empty.join(),
    );
  });

  await t.test('a year that is typed digit by digit counts when the date is complete', async () => {
    const areFaded = () => page.$eval('#rpt-kpis', ({ ariaBusy }) => ariaBusy === 'true');
    assert.equal(await areFaded(), false);
    await page.focus('#rpt-date-from');
    // Day and month are both 01, so the order in which the field takes them doesn't matter.
    await page.keyboard.type('0101');
    const asked = await figures();
    // A browser takes a year that is half typed for a date: after the first two digits the field
    // may hold the year 20. Until the entry is confirmed the old figures must stay, marked as
    // busy. The year is the next one, so the complete date leaves out all cases.
    for (const digit of String(new Date().getFullYear() + 1)) {
      await page.keyboard.type(digit);
      await settled(page);
      assert.deepEqual([await figures(), await areFaded()], [asked, true]);
    }
    await page.keyboard.press('Enter');
    await settled(page);
    assert.deepEqual([await figures(), await areFaded()], ['0 0 0 0 $0.00', false]);
    // Dates of one's own match no preset, so none may look chosen.
    assert.equal(await page.$('#rpt-presets [aria-pressed="true"]'), null);
    // Changes the date once more without Enter. This time only the time that passes may apply it.
    await page.keyboard.press('ArrowDown');
    assert.equal(await areFaded(), true);
    await passTime(page, 1000);
    assert.equal(await areFaded(), false, 'also for those who press no Enter');
    // Brings the seven cases back and leaves "30d" as the preset that the next subtest finds in
    // the CSV.
    await press('[data-report-preset="30d"]');
    assert.equal(await figures(), asked);
  });

  await t.test(
    'an export during a reload leaves the view filled, and a double click exports once',
    async () => {
      answerDialogs(csv);
      const before = shownDialogs().length;
      // All four clicks happen in one go inside the page. The view is still reloading at the first
      // export click, and the second follows before the first export can finish.
      await page.evaluate(() => {
        for (const id of ['nav-dashboard', 'nav-reports', 'rpt-export-csv', 'rpt-export-csv']) {
          document.getElementById(id)?.click();
        }
      });
      await settled(page);
      // Counts dialogs and not toasts, because a second export would ask for a path again.
      assert.equal(shownDialogs().length, before + 1);
      assert.equal((await toasts()).at(-1), 'CSV exported (7 cases).');
      assert.match(await figures(), /^7 7/);
      // A spreadsheet may need an apostrophe before a text, so one is allowed in front of the
      // name.
      assert.match(readFileSync(csv, 'utf8'), /"Preset","30d"\r\n.*"'?javascript: injection"/s);
    },
  );

  await t.test('the heat map shows only the incidents of the selected cases', async () => {
    await page.evaluate(async () => {
      // Only the first case in the list gets a place on the map. It must not be the one whose
      // investigator is picked below, or the map would rightly stay painted.
      const [one] = await qelApi.casesList();
      const { workspace } = await qelApi.caseMapWorkspacesCreate(one?.id ?? 0, 'Yard');
      await qelApi.caseMapItemAdd(one?.id ?? 0, { workspaceId: workspace.id, lat: 46.9, lng: 7.4 });
    });
    // The item was added past the view, which loads its data again when it is opened anew.
    await press('#nav-dashboard');
    await press('#nav-reports');
    const isPainted = () =>
      page.$eval('#rpt-heat', (element) => {
        const { width, height } = element as HTMLCanvasElement;
        const painter = (element as HTMLCanvasElement).getContext('2d') as CanvasRenderingContext2D;
        // An untouched canvas is all zeros, so a single byte that isn't zero means that something
        // was drawn.
        return painter.getImageData(0, 0, width, height).data.some(Boolean);
      });
    assert.equal(await isPainted(), true);
    await page.select('#rpt-investigator-select', 'javascript: injection');
    await settled(page);
    assert.deepEqual([await figures(), await isPainted()], ['1 1 0 0 $5.00', false]);
    // The later subtests expect all seven cases again.
    await page.select('#rpt-investigator-select', '');
    await settled(page);
  });

  await t.test(
    'what could not be loaded is said, in the PDF too, instead of showing older figures',
    async () => {
      // Renames both tables away and back: `rename('', '_away')` makes case_assets into
      // case_assets_away, and `rename('_away', '')` undoes it. Queries for losses and map items
      // fail in between, while the cases can still be read.
      const rename = (ending: string, to: string) =>
        inDatabase(workspace, (db) => {
          for (const table of ['case_assets', 'case_map_items']) {
            db.exec(`ALTER TABLE ${table}${ending} RENAME TO ${table}${to}`);
          }
        });
      rename('', '_away');
      await press('#nav-dashboard');
      await press('#nav-reports');
      const [first = '', second = ''] = await print();
      // Restored before the checks, so that the button pressed below can load the figures again.
      rename('_away', '');
      assert.match(first, /Recovered Value Not available.*The loss figures could not be loaded\./);
      // No amount at all may be printed, neither an old one nor a zero that looks like a result.
      assert.doesNotMatch(first, /\$/);
      assert.match(second, /The report map data could not be loaded\./);
      await press('#rpt-loss button');
      assert.match((await textOf('#rpt-loss')) ?? '', /\$21\.00/);
      // The one button has to bring back the map data as well as the loss figures.
      assert.ok(await page.$('#rpt-heat-failure[hidden]'));
    },
  );

  await t.test('the end of the session leaves no figure and no name in the page', async () => {
    const textsLeft = () =>
      page.$$eval('#rpt-kpis, #rpt-charts .card-body', (all) => all.map((one) => one.textContent).join(''));
    answerDialogs(pdf);
    // A plain click, because `press` would wait for the export to finish, and the lock has to come
    // while it is running.
    await page.click('#rpt-export-pdf');
    workstation.lock();
    await page.waitForSelector('#auth-screen-login', { visible: true });
    // The export that was cut off must not complain about the missing session on the login screen.
    assert.doesNotMatch(String(await toasts()), /authenticated/);
    // A digit would be a left figure, and "onerror" a left name. The list of investigators has to
    // be down to its first entry too.
    assert.doesNotMatch(await textsLeft(), /\d|onerror/);
    assert.equal(await textOf('#rpt-investigator-select'), 'All');
    await signIn(page, user);
    await press('#nav-reports');
    assert.match(await figures(), /^7 7/);
    assert.ok(await page.$('#rpt-heatmap canvas'));
  });
});
