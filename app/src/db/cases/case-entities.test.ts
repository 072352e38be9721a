/*
 * Checks what adding, changing, listing and removing the assets, people, places and alarms of a
 * case leave behind in the rows, the audit log, the links and the loss record. Each test opens its
 * own database through openParties, calls the party methods and reads the outcome back through the
 * lists, the log helpers or plain SQL. The calls within a test build on each other: ids count from
 * 1 for each kind of party, and audit messages are compared in the order they were written.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openTestDatabase } from '../test-database.ts';
import { createCaseEntities } from './case-entities.ts';

/**
 * The three arguments make cases 1, 2 and 3. The first two accept changes, while the status of the
 * third makes it view-only, which the test on refused writes relies on.
 */
function openParties() {
  const { db, unit, audit } = openTestDatabase({}, {}, { status: 'Legal Hold' });
  // Queries again at each call and takes the row with the highest id, so it must be called right
  // after the change whose entry is wanted.
  const lastMeta = () =>
    JSON.parse(db.prepare('SELECT meta_json FROM logs ORDER BY id DESC').pluck().get() as string);
  // Gives the stored JSON text unparsed, so the tests compare the order of keys and the exact
  // digits too.
  const loss = () => db.prepare('SELECT loss_impact_json FROM cases WHERE id = 1').pluck().get();
  return { db, audit, lastMeta, loss, parties: createCaseEntities(unit) };
}

// Values arrive as a form sends them and are converted: '0.1' is stored as 0.1 and 'true' as true,
// and a null last name becomes an empty one. Keys that a patch leaves out, such as the serial,
// keep their value. In the log a changed name shows both forms, as in “Bern (was Main St 1,
// Bern)”, but an emptied asset name falls back to the earlier one, and an alarm update has no name
// in its message.
test('a patch changes what it names, and the audit log tells whom', () => {
  const { parties, audit } = openParties();
  parties.addCaseAsset(1, { name: ' Laptop ', serial: 'S1', value: '0.1', isStolen: 'true' }, 'Ana');
  parties.updateCaseAsset(1, 1, { name: '', location: 'Vault' }, 'Ana');
  parties.addCasePerson(1, { firstName: 'Ada', lastName: 'Lovelace', phone: '12' }, 'Ana');
  parties.updateCasePerson(1, 1, { lastName: null }, 'Ana');
  parties.addCasePlace(1, { street: 'Main St 1', city: 'Bern' }, 'Ana');
  parties.updateCasePlace(1, 1, { street: '' }, 'Ana');
  parties.addCaseAlarm(1, { deviceName: 'Door 3' }, 'Ana');
  parties.updateCaseAlarm(1, 1, { notes: 'tested' }, 'Ana');

  const [asset] = parties.listCaseAssets(1);
  assert.deepEqual(
    [asset?.name, asset?.serial, asset?.value, asset?.isStolen, asset?.location],
    ['', 'S1', 0.1, true, 'Vault'],
  );
  const [person] = parties.listCasePeople(1);
  assert.deepEqual([person?.firstName, person?.lastName, person?.phone], ['Ada', '', '12']);
  assert.deepEqual(audit(), [
    'Asset added: Laptop',
    'Asset updated: Laptop',
    'Person added: Ada Lovelace',
    'Person updated: Ada (was Ada Lovelace)',
    'Place added: Main St 1, Bern',
    'Place updated: Bern (was Main St 1, Bern)',
    'Alarm/device added: Door 3',
    'Alarm/device updated',
  ]);
});

// Names are compared without regard to upper and lower case, so “unknown male” is the second of
// its name. A number is given only while there are namesakes: the first entry has none because
// person 1 was still alone, and the removal has none because person 1 is called Karl Otto by then.
test('the audit log tells which of several namesakes has changed, and who that is now', () => {
  const { parties, audit } = openParties();
  parties.addCasePerson(1, { firstName: 'Unknown', lastName: 'Male' }, 'Ana');
  parties.addCasePerson(1, { firstName: 'unknown', lastName: 'male' }, 'Ben');
  parties.updateCasePerson(1, 1, { role: 'Witness' }, 'Ana');
  parties.updateCasePerson(1, 1, { firstName: 'Karl', lastName: 'Otto' }, 'Ana');
  parties.removeCasePerson(1, 2, 'Ana');
  assert.deepEqual(audit(), [
    'Person added: Unknown Male',
    'Person added: unknown male (no. 2)',
    'Person updated: Unknown Male (no. 1)',
    'Person updated: Karl Otto (was Unknown Male (no. 1))',
    'Person removed: unknown male',
  ]);
});

// Asset 1 has no name from the start, so emptying the name of asset 2 leaves two nameless rows.
// Treating the empty name as a shared one would number them; the message uses the name from before
// the update instead.
test('an asset whose name is emptied is named by it once more, and not numbered with others that have none', () => {
  const { parties, audit } = openParties();
  parties.addCaseAsset(1, { serial: 'S1' }, 'Ana');
  parties.addCaseAsset(1, { name: 'Laptop' }, 'Ana');
  parties.updateCaseAsset(1, 2, { name: '' }, 'Ana');
  assert.equal(audit().at(-1), 'Asset updated: Laptop');
});

// The stored assetCalc of 99 is replaced by the sum over the assets, while damage, which was
// entered separately, stays. Plain floating point addition of 0.1 and 0.2 gives
// 0.30000000000000004, so the expected 0.3 also proves that the sum is rounded. An empty value
// adds nothing.
test('the loss record follows the values of the assets', () => {
  const { db, parties, loss } = openParties();
  db.exec(`UPDATE cases SET loss_impact_json = '{"damage":5,"assetCalc":99}' WHERE id = 1`);
  parties.addCaseAsset(1, { value: 0.1 }, 'Ana');
  parties.addCaseAsset(1, { value: 0.2 }, 'Ana');
  parties.addCaseAsset(1, { value: '' }, 'Ana');
  assert.equal(loss(), '{"damage":5,"assetCalc":0.3}');
  assert.throws(() => parties.updateCaseAsset(1, 1, { value: '-1' }, 'Ana'), /can't be negative/);
  parties.removeCaseAsset(1, 1, 'Ana');
  assert.equal(loss(), '{"damage":5,"assetCalc":0.2}');
});

// For a person the log replaces the image data by photoChanged, and the hasPhoto: false sent along
// has no effect, as the list below still reports a photo. For an alarm the photo keys are dropped
// before the update, so the logged patch holds nothing but the notes.
test('a thumbnail comes with a person, never with an alarm, and stays out of the audit log', () => {
  const { parties, lastMeta } = openParties();
  const photo = 'data:image/jpeg;base64,AA==';
  parties.addCasePerson(1, { firstName: 'Ada' }, 'Ana');
  parties.updateCasePerson(1, 1, { photo, hasPhoto: false }, 'Ana');
  assert.deepEqual(lastMeta(), { personId: 1, patch: { photoChanged: true } });
  parties.addCaseAlarm(1, { photo }, 'Ana');
  parties.updateCaseAlarm(1, 1, { photo, photoOriginalPath: '/x', notes: 'n' }, 'Ana');
  assert.deepEqual(lastMeta(), { alarmId: 1, patch: { notes: 'n' } });

  assert.equal(parties.listCasePeople(1)[0]?.photo, photo);
  // The list methods are called here detached from their object, so they must not depend on
  // `this`.
  const listed = [parties.listCasePeople, parties.listCaseAlarms].map(
    (list) => list(1, { includePhotos: false })[0],
  );
  assert.deepEqual(
    listed.map((party) => [party?.photo, party?.hasPhoto]),
    [
      ['', true],
      ['', false],
    ],
  );
});

// A field counts as cleared only if it held something before: phone had '12' and is listed, email
// was empty already and is not. A blank such as ' ' empties a field just as '' does, though the
// logged patch keeps it as given. Turning isStolen from true to false is a change of value and
// clears nothing.
test('the log names what was emptied, whose device it is, and the photo that goes with its party', () => {
  const { db, parties, lastMeta } = openParties();
  parties.addCasePerson(1, { firstName: 'Ada', phone: '12' }, 'Ana');
  parties.updateCasePerson(1, 1, { phone: ' ', email: '', role: 'Witness' }, 'Ana');
  const patch = { phone: ' ', email: '', role: 'Witness' };
  assert.deepEqual(lastMeta(), { personId: 1, patch, was: { phone: '12' }, cleared: ['phone'] });
  parties.updateCasePerson(1, 1, { notes: 'x'.repeat(70_000), role: '' }, 'Ana');
  // Long texts are cut for the log: of 70,000 characters 4001 remain. The role is listed as
  // cleared because the update before this one had set it.
  assert.deepEqual([lastMeta().patch.notes.length, lastMeta().cleared], [4001, ['role']]);
  parties.addCaseAsset(1, { name: 'Laptop', isStolen: true }, 'Ana');
  parties.updateCaseAsset(1, 1, { isStolen: false }, 'Ana');
  assert.equal(lastMeta().cleared, undefined);
  parties.addCaseAlarm(1, { deviceName: 'Door 3' }, 'Ana');
  parties.updateCaseAlarm(1, 1, { notes: 'tested' }, 'Ana');
  // The message of an alarm update carries no name, so the metadata has to tell which device it
  // was.
  assert.equal(lastMeta().name, 'Door 3');

  // Fills in the details of a photo file directly, since the removal below must describe that file
  // in its own `photo` entry and leave its columns out of `values`.
  db.exec(
    "UPDATE case_people SET photo_original_path = '/a', photo_original_name = 'a.jpg', photo_original_size = 5",
  );
  parties.removeCasePerson(1, 1, 'Ana');
  const { photo, values } = lastMeta();
  assert.deepEqual(photo, { originalName: 'a.jpg', sizeBytes: 5, sha256: '' });
  assert.deepEqual(
    [values.firstName, values.notes.length, values.photoOriginalName],
    ['Ada', 4001, undefined],
  );
});

// Links a and b both touch place 1, which links call an address: one as source with a capital
// letter, the other as target and from case 2. Link c shares the id 1 but joins a person and an
// asset, so matching by id alone would delete it wrongly.
test('a removed party takes its links along, in other cases too, and no other party', () => {
  const { db, parties, lastMeta, audit } = openParties();
  parties.addCasePlace(1, {}, 'Ana');
  db.exec(`
    INSERT INTO case_entity_links (id, case_id, source_type, source_id, target_type, target_id) VALUES
      ('a', '1', 'Address', '1', 'person', '7'), ('b', '2', 'person', '7', 'address', '1'),
      ('c', '1', 'person', '1', 'asset', '1')`);
  // Place 1 belongs to case 1, so asking through case 2 returns false, removes no link and leaves
  // no audit entry.
  assert.equal(parties.removeCasePlace(2, 1, 'Ana'), false);
  assert.equal(parties.removeCasePlace(1, 1, 'Ana'), true);
  assert.deepEqual(lastMeta(), { placeId: 1, removedLinkCount: 2 });
  assert.deepEqual(db.prepare('SELECT id FROM case_entity_links').pluck().all(), ['c']);
  assert.deepEqual(audit(), ['Place added', 'Place removed']);
});

// An asset is found only through its own case, even if its id exists. Case 3 has no asset 9, yet
// the error is about the case, so the check of the case comes before the search for the party.
test('nothing is written to another case or to one that may not change', () => {
  const { parties, audit } = openParties();
  parties.addCaseAsset(1, { name: 'Laptop' }, 'Ana');
  assert.throws(() => parties.updateCaseAsset(2, 1, { name: 'x' }, 'Ana'), /Asset not found/);
  assert.throws(() => parties.removeCaseAsset(3, 9, 'Ana'), /view-only/);
  assert.deepEqual([parties.listCaseAssets(1)[0]?.name, audit()], ['Laptop', ['Asset added: Laptop']]);
});

// The ids follow the order of the loop, 1 to 4. The latest event comes first, hence 3 before 2,
// and of the two alarms without an event the one added later precedes the other.
test('alarms are listed by their event, those without one last', () => {
  const { parties } = openParties();
  for (const eventAt of ['', '2026-01-02T10:00', '2026-03-01T10:00', ''])
    parties.addCaseAlarm(1, { eventAt }, 'Ana');
  assert.deepEqual(
    parties.listCaseAlarms(1).map(({ id }) => id),
    [3, 2, 4, 1],
  );
});

// `expected` holds what the page believed to be stored. It is compared after conversion, so
// '900.50' matches the number 900.5 and ' Vault ' matches the trimmed text. Once the value is 901,
// the same expectation is out of date and the update is refused with the present value.
test('nobody is refused because the page shows their last change as they have typed it', () => {
  const { parties } = openParties();
  const typed = { name: 'Laptop', value: '900.50', location: ' Vault ' };
  parties.addCaseAsset(1, typed, 'Ana');
  parties.updateCaseAsset(1, 1, { value: '901', location: 'Hall', expected: typed }, 'Ana');
  const [asset] = parties.listCaseAssets(1);
  assert.deepEqual([asset?.value, asset?.location], [901, 'Hall']);
  const stale = { value: '1', expected: typed };
  assert.throws(() => parties.updateCaseAsset(1, 1, stale, 'Ana'), /Laptop: value is now “901”/);
});
