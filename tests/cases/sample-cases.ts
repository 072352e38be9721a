/*
 * Fills the app with three cases and opens a case from the keyboard. addSampleCases runs makeCases
 * inside the page, where the host's API is, then shows the list of cases and returns the ids.
 * openCase can then find a case by its title. Tests compare against the names, references and
 * order set here, so a changed text or a moved entry can make a test in another file fail.
 */
import type { Page } from 'puppeteer-core';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { settled } from '../open-app.ts';

declare const qelApi: QelApi;

/** The ids of the cases that `addSampleCases` makes. */
export interface SampleCases {
  /** Active, with everything that a case can hold. */
  readonly burglary: number;
  /**
   * Active, with one person, one task and notes that already hold a conclusion.
   */
  readonly fraud: number;
  /** New: nothing but what the wizard asks for. */
  readonly accident: number;
}

/** Creates three realistic cases through the host. The signed-in user must be at least an investigator. */
export async function addSampleCases(page: Page): Promise<SampleCases> {
  // `evaluate` waits for the promise of makeCases, so all the records exist before the list is
  // opened.
  const cases = await page.evaluate(makeCases);
  await page.click('#nav-cases'); // Makes the page load the list.
  await page.waitForSelector('#allcases-tbody [data-case-id]');
  await settled(page);
  return cases;
}

/** Runs in the page, so it can use nothing else from this file. */
async function makeCases(): Promise<SampleCases> {
  // Dates count from today, so a task that is overdue here stays overdue whenever the tests run.
  // setDate carries over the end of a month: 3 March 2026 less 8 days becomes 23 February.
  const daysFromNow = (days: number) => {
    const date = new Date();
    date.setDate(date.getDate() + days);
    // The Swedish form puts the year first and keeps the local day. toISOString would convert to
    // UTC and could give the day before or after.
    return date.toLocaleDateString('sv'); // "2026-03-05"
  };

  // The incident lasts from 22:10 to 23:35 and is reported at 06:40 the next morning. The alarm at
  // 22:14 and the times in the notes and findings are set to fit this evening, so they have to
  // move together.
  const { caseId: burglary } = await qelApi.caseCreate({
    autoCaseNumber: true,
    title: 'Warehouse burglary, Harbour Road 18',
    description:
      'Break-in at the Talvik Shipping warehouse; copper cable and two forklift batteries are missing.',
    type: 'Break and Enter',
    priority: 'HIGH',
    status: 'Active',
    investigator: 'M. Kessler',
    secondaryInvestigator: 'A. Okafor',
    locationCode: 'WH',
    classificationCode: 'CONF',
    reportedAt: `${daysFromNow(-27)}T06:40:00`,
    incidentStartAt: `${daysFromNow(-28)}T22:10:00`,
    incidentEndAt: `${daysFromNow(-28)}T23:35:00`,
  });
  const people = [
    ['Ingrid', 'Talvik', 'Victim', '+46 31 555 0182'],
    ['Tomas', 'Brandt', 'Witness', '+46 31 555 0117'],
    ['Samira', 'Haddad', 'Employee', '+46 31 555 0140'],
    ['Unknown', 'male 1', 'Suspect', ''],
    ['Per-Olof', 'Lindqvist-Hallberg', 'Contractor', '+46 31 555 0199'],
  ] as const;
  // Each person is awaited before the next is added, so they are created in the order of the
  // array. Tests rely on Ingrid being first and Tomas second.
  for (const [firstName, lastName, role, phone] of people) {
    await qelApi.casePersonAdd(burglary, { firstName, lastName, role, phone });
  }
  // The two stolen assets are worth 18,400 + 3,650.50 = 22,050.50 together. The door is damaged
  // but not stolen, and has no value, so both kinds of record occur.
  await qelApi.caseAssetAdd(burglary, {
    name: 'Copper cable, 4 drums',
    type: 'Stock',
    location: 'Hall B',
    value: 18_400,
    isStolen: true,
  });
  await qelApi.caseAssetAdd(burglary, {
    name: 'Forklift battery 48 V',
    assetNumber: 'FL-0031',
    serial: 'TB48-77120',
    value: 3650.5,
    isStolen: true,
  });
  await qelApi.caseAssetAdd(burglary, { name: 'Roller door B', condition: 'Damaged' });
  await qelApi.casePlaceAdd(burglary, { street: 'Harbour Road 18', city: 'Gothenburg', country: 'Sweden' });
  await qelApi.caseAlarmAdd(burglary, {
    deviceName: 'Loading bay camera 2',
    deviceType: 'Camera',
    deviceIdentifier: 'CAM-02',
    eventAt: `${daysFromNow(-28)}T22:14`,
    responseType: 'Remote Access / Video Review',
  });
  // Vehicles and organisations are sent below as whole lists, together with the revisions read
  // here.
  const before = await qelApi.caseGetBundle(burglary);
  // References of one kind share a single text with commas between them, so `police` holds two and
  // `complaint` one. In the losses, 14.5 hours at a rate of 62 come to 899.
  await qelApi.caseUpdate(burglary, {
    refs: { police: 'P-26-118204, P-26-118377', complaint: 'C-5531' },
    lossImpact: { laborHours: 14.5, laborRate: 62, damage: 2400, vendor: 780, recovered: 0 },
    vehicles: [{ plate: 'HB-KT 418', make: 'Ford', model: 'Transit', color: 'White', type: 'Van' }],
    expectedVehiclesRevision: before?.case.vehiclesRevision ?? '',
    orgs: [{ name: 'Talvik Shipping AB', website: 'talvik.example', phone: '+46 31 555 0100' }],
    expectedOrgsRevision: before?.case.orgsRevision ?? '',
  });
  await qelApi.caseTagsSet(burglary, ['night shift', 'white van']);
  // The notes are HTML, with headings, lists and bold text, so the editor gets more than plain
  // paragraphs to show.
  await qelApi.notesUpdate(burglary, {
    intake:
      '<p>Reported by <b>Ingrid Talvik</b> at 06:40 when the early shift found roller door B bent upwards.</p><ul><li>Door B pried open from outside</li><li>Alarm line cut at the junction box</li></ul>',
    investigation:
      '<h2>Camera footage</h2><p>A white van reverses to door B at 22:14. Two people leave it; the taller one carries a bolt cutter. The plate is readable from 22:31.</p><p>Next: ANPR data for the ring road, east.</p>',
  });
  // The last finding has no description, so this case occurs too. The gap in the second runs from
  // 21:58 to 22:39, which is the 41 minutes in its title.
  const findings = [
    [
      'Alarm line was cut before the door was opened',
      'High',
      'The cut is clean and inside the junction box, which needs a triangular key.',
    ],
    [
      'Gate log has a gap of 41 minutes',
      'Critical',
      'No entries between 21:58 and 22:39, although two deliveries were booked for that time.',
    ],
    ['Footwear impression does not match the night guard', 'Low', ''],
  ] as const;
  for (const [title, severity, description] of findings) {
    await qelApi.findingsAdd(burglary, { title, severity, description, status: 'Open' });
  }
  // The second value is the due date in days from today: two tasks are overdue, by eight days and
  // by one, and the third has four days left. `as const` keeps each row a tuple; without it,
  // `days` would have the type string or number, which daysFromNow does not take.
  const tasks = [
    ['Request ANPR data for HB-KT 418, ring road east', -8, 'HIGH', 'M. Kessler'],
    ['Collect second statement from night guard', -1, 'MED', 'A. Okafor'],
    ['Compare pry marks with bolt cutter', 4, 'LOW', 'R. Duarte'],
  ] as const;
  for (const [title, days, priority, assignee] of tasks) {
    await qelApi.tasksAdd(burglary, { title, dueDate: daysFromNow(days), priority, assignee });
  }
  // The id is needed for the reply that follows, so the question has to be stored first.
  const { id: question } = await qelApi.commentsAdd(burglary, {
    body: 'Has anyone asked the locksmith who else has a key for the junction box?',
  });
  await qelApi.commentsAdd(burglary, {
    body: 'Yes, two keys; the list is in the report.',
    replyTo: question,
  });

  const { caseId: fraud } = await qelApi.caseCreate({
    autoCaseNumber: true,
    title: 'Invoice fraud, Talvik Shipping',
    description: 'Invoice fraud, Talvik Shipping',
    type: 'Fraud',
    priority: 'MED',
    status: 'Active',
    investigator: 'J. Lindqvist',
    locationCode: 'HO',
    classificationCode: 'INT',
  });
  await qelApi.casePersonAdd(fraud, { firstName: 'Henrik', lastName: 'Osk', role: 'Person of Interest' });
  await qelApi.notesUpdate(fraud, {
    intake: '<p>Three invoices paid twice, each time to a new account number.</p>',
    conclusion: '<p>The second account belongs to a former supplier. Recovered in full.</p>',
  });
  await qelApi.tasksAdd(fraud, { title: 'Ask the bank for the account holder', dueDate: daysFromNow(2) });

  const { caseId: accident } = await qelApi.caseCreate({
    autoCaseNumber: true,
    title: 'Forklift near miss at the loading bay',
    type: 'Near Miss',
    priority: 'LOW',
    status: 'Intake',
  });
  return { burglary, fraud, accident };
}

/** Opens a case through the quick search, by the start of its title, and goes to its view. */
export async function openCase(page: Page, title: string): Promise<void> {
  await page.keyboard.down('Control');
  await page.keyboard.press('k');
  // Control is released before the title is typed, or its letters would count as shortcuts.
  await page.keyboard.up('Control');
  await page.keyboard.type(title);
  await page.keyboard.press('Enter');
  // The sidebar naming the case is the sign that the choice has taken effect. The start of the
  // title is passed as an argument, because the function runs in the page and cannot see `title`.
  await page.waitForFunction(
    (start) => document.querySelector('.sidebar-case')?.textContent?.includes(start),
    {},
    title,
  );
  await settled(page); // The sidebar may have shown this case already.
  await page.click('#nav-case');
  // Waits for both the view and the workspace inside it, as the view can be active while the
  // workspace is still hidden.
  await page.waitForSelector('#view-case.active #case-workspace:not([hidden])');
  await settled(page);
}
