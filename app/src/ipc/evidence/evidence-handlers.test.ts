/*
 * Tests the evidence channels from the request to the stored row, the files on disk and the audit
 * log. Each test opens a workspace of its own, and its requests go through ask, which aims at item
 * 1 of case 1 unless the payload says otherwise. Several tests run a table of requests on one
 * item, so the order of the rows matters: a later row starts from what the earlier ones stored.
 */
import assert from 'node:assert/strict';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openEvidenceWorkspace } from './test-workspace.ts';

const FLAGS = { flags: ['Key'], changes: [{ label: 'Flags', before: '', after: 'Key' }] };

test('each edit stores its value and writes its audit row', () => {
  const { ask, addFile, lastAudit } = openEvidenceWorkspace();
  addFile('a.pdf', { priorityTag: 'HIGH' });
  // docType and doc_type name the same column and the later one wins, so 'IMG' is stored. The null
  // for priorityTag shows up in the audited values, yet HIGH stays. The actor is dropped before
  // the fields are checked, so it isn't refused as a restricted field.
  const patch = { docType: 'EVD', doc_type: 'IMG', priorityTag: null, exportSelected: false, actor: 'Ana' };
  const values = { doc_type: 'IMG', priority_tag: null, export_selected: 0 };
  // The second note expects '' while ' seen ' is stored, so the new text is appended instead of
  // replacing it: 6 characters, a line break and 4 more make 11. A patch that is a list counts as
  // one without fields; it changes nothing but still gets its audit row.
  const rows: [verb: string, payload: object, stored: object, what: string, meta: object][] = [
    [
      'update',
      { patch },
      { docType: 'IMG', priorityTag: 'HIGH', exportSelected: 0 },
      'metadata updated',
      {
        fields: Object.keys(values),
        values,
        changes: [
          { label: 'Document type', before: '', after: 'IMG', afterName: 'Forensic image' },
          { label: 'Selected for export', before: 'Yes', after: 'No' },
        ],
      },
    ],
    [
      'update',
      { patch: ['path'] },
      { docType: 'IMG' },
      'metadata updated',
      { fields: [], values: {}, changes: [] },
    ],
    ['noteSet', { note: ' seen ' }, { note: ' seen ' }, 'note updated', { noteLength: 6 }],
    ['noteSet', { note: 'mine', expected: '' }, { note: ' seen \nmine' }, 'note updated', { noteLength: 11 }],
    ['noteSet', { note: '   ' }, { note: '   ' }, 'note cleared', { noteLength: 3 }],
    ['setFlags', { flags: ['Key'] }, { flags: ['Key'] }, 'flags updated', FLAGS],
    ['lock', {}, { isLocked: true }, 'locked', {}],
    ['unlock', {}, { isLocked: false }, 'unlocked', {}],
  ];
  for (const [verb, payload, stored, what, meta] of rows) {
    assert.equal(ask(verb, payload).ok, true);
    const [item] = ask('list');
    // The time of locking differs from run to run, so only whether there is one is compared.
    const shown = { ...item, isLocked: item.lockedAt !== null };
    // The expected side is the item itself with the stored values laid over it, so only the fields
    // named in the row can make this fail.
    assert.deepEqual(shown, { ...shown, ...stored });
    assert.deepEqual(lastAudit(), {
      text: `Audit Evidence Ana: Evidence ${what}: a.pdf`,
      meta: { evidenceId: 1, ...meta },
    });
  }
});

test('a refused request changes nothing', () => {
  const { ask, addFile, archive, db, files, journals, sql, write } = openEvidenceWorkspace();
  // The table below names the items by id, and the ids follow the order of creation: 1 is plain, 2
  // locked, 3 has a custody event, 4 has no file, 5 lies outside managed storage, 6 has the Legal
  // Hold flag. A new item belongs at the end.
  addFile('a.pdf');
  db().unaudited('test', () => db().lockEvidence(1, addFile('locked.pdf')));
  db().unaudited('test', () => db().addCustodyEvent(addFile('kept.pdf'), {}));
  db().addPhysicalEvidence(1, { originalName: 'Knife' });
  addFile('own.txt', { path: write('../../C1/own.txt') });
  ask('setFlags', { evidenceId: addFile('held.pdf'), flags: ['Legal Hold'] });
  // The logs are part of the state, so a refusal may not leave an audit row, and the journals show
  // whether a refused rename or removal had already begun.
  const state = () => [ask('list'), files(), journals(), db().db.prepare('SELECT * FROM logs').all()];
  function assertRefused(verb: string, payload: object, message: string | RegExp): void {
    const before = state();
    // A string has to equal the whole message, while a pattern only has to match it.
    assert.throws(() => ask(verb, payload), { message }, `${verb} ${JSON.stringify(payload)}`);
    assert.deepEqual(state(), before);
  }

  const notInCase = 'Evidence not found in the requested case.';
  // The first row names an unknown item and still gets the patch's fault, because the patch is
  // checked before the item is looked up. The case id '1' fails as it is text. AUX is a device
  // name on Windows in any letter case, also with an extension.
  const rows: [verb: string, payload: object, message: string | RegExp][] = [
    [
      'update',
      { evidenceId: 9, patch: { stored_name: 'b', path: 'c' } },
      /restricted fields: stored_name, path$/,
    ],
    ['update', { patch: { constructor: 'b' } }, 'Evidence update contains restricted field: constructor'],
    ['update', { patch: { eventAt: {} } }, 'Evidence update contains an invalid value: eventAt'],
    ['update', { caseId: 2 }, 'Evidence not found'],
    ['noteSet', { caseId: '1', note: '' }, notInCase],
    ['noteSet', { note: null }, 'Evidence note must be text.'],
    ['setFlags', { caseId: 2, flags: [] }, notInCase],
    ['setFlags', { flags: 'Key' }, 'Evidence flags must be a list.'],
    ['lock', { caseId: null }, 'Case not found'],
    ['logAccess', { evidenceId: 0 }, 'Evidence not found'],
    ['logAccess', { caseId: 2 }, 'Evidence not found in the requested case'],
    ['rename', { evidenceId: 2, newName: 'b' }, 'File is locked. Unlock it before renaming.'],
    ['rename', { evidenceId: 4, newName: 'b' }, 'Evidence file not found on disk'],
    ['rename', { evidenceId: 5, newName: 'b' }, /^This file is not in managed evidence storage/],
    ['rename', { caseId: 0, newName: 'b' }, 'Case not found'],
    ['rename', { newName: ' ' }, 'New name required'],
    ['rename', { newName: '..' }, 'New name required'],
    ['rename', { newName: 'aux' }, 'New name required'],
    ['rename', { newName: 'AUX.pdf' }, 'New name required'],
    ['rename', { newName: 'x'.repeat(300) }, /^The new name is too long|could not be given its new name/],
    ['remove', { evidenceId: 2 }, 'File is locked. Unlock it before removing.'],
    ['remove', { evidenceId: 3 }, /^Evidence with Chain of Custody history cannot be removed/],
    ['remove', { caseId: 0 }, 'Case not found'],
    ['remove', { evidenceId: 6 }, /^The file has the flag "Legal Hold"/],
  ];
  for (const row of rows) assertRefused(...row);
  // The status applies to the whole case, so it is set after the table. Item 1 has no lock,
  // custody event or flag that could refuse the removal first.
  sql("UPDATE cases SET status = 'Legal Hold' WHERE id = 1");
  assertRefused('remove', {}, /^The case has the status "Legal Hold"/);

  archive();
  // One payload serves all the verbs. It holds no patch, so update is refused for the archived
  // case even when there is nothing to change.
  for (const verb of ['update', 'noteSet', 'setFlags', 'lock', 'unlock', 'rename', 'remove']) {
    assertRefused(verb, { note: 'n', flags: [], newName: 'b' }, /^Archived cases are read-only/);
  }
});

test('a new name is one that Windows can store, is free, and keeps the extension', () => {
  const { ask, addFile, files, journals, lastAudit } = openEvidenceWorkspace();
  addFile('scan.pdf');
  // A name without an extension gets one, and a name with its own keeps that. The last row ends in
  // .pdf although the file is called .._up.txt by then, so the extension doesn't come from the
  // current stored name.
  const rows = [
    [' report ', 'report.pdf'],
    ['a/b?.pdf', 'a_b_.pdf'],
    ['../up.txt', '.._up.txt'],
    ['scan. .', 'scan.pdf'],
  ];
  let previous = 'scan.pdf';
  for (const [newName, stored = ''] of rows) {
    const { storedName, path } = ask('rename', { newName });
    // The file list holds the new name alone, so the old file is gone, and no journal is left
    // behind.
    assert.deepEqual([storedName, files(), journals()], [stored, [`C1/${stored}`], []]);
    assert.deepEqual([ask('list')[0].storedName, ask('list')[0].path], [stored, path]);
    assert.equal(lastAudit().text, `Audit File Ana: Evidence renamed from ${previous} to ${stored}`);
    previous = stored;
  }
  // Kept for comparison: a rename to the current name succeeds without a further audit row.
  const audit = lastAudit();
  assert.equal(ask('rename', { newName: previous }).storedName, previous); // Its own name isn't taken.
  assert.deepEqual(lastAudit(), audit);
});

test('a rename does not take the name of an item whose file is missing', () => {
  const { ask, addFile, db } = openEvidenceWorkspace();
  addFile('a.pdf');
  // Only the file goes and the record stays, so the name is free on disk but still taken in the
  // database. That is why the rename ends up at lost_1.pdf.
  rmSync(db().requireEvidence({ caseId: 1, evidenceId: addFile('lost.pdf') }).path ?? '');
  assert.equal(ask('rename', { newName: 'lost.pdf' }).storedName, 'lost_1.pdf');
});

test('a rename sets, keeps or clears the location code', () => {
  const { ask, addFile } = openEvidenceWorkspace();
  addFile('a.pdf');
  // A run of characters that a code can't hold becomes one underscore, and none is left at the
  // ends. Without the key the stored code stays and two fields are reported; an empty code clears
  // it and counts as the third.
  const rows: [payload: object, code: string, fields: number][] = [
    [{ namingLocationCode: ' Lab  7/B! ' }, 'Lab_7_B', 3],
    [{}, 'Lab_7_B', 2],
    [{ namingLocationCode: '' }, '', 3],
  ];
  for (const [payload, code, fields] of rows) {
    // The requested name is the same in all rounds, so a changed code has to be stored even when
    // the name stays.
    assert.equal(ask('rename', { newName: 'b', ...payload }).updated[0].fields.length, fields);
    assert.equal(ask('list')[0].namingLocationCode, code);
  }
});

test('opening an item is recorded under its own case, also in an archived one', () => {
  const { ask, addFile, archive, lastAudit } = openEvidenceWorkspace();
  // The stored name differs from the original one to show that the audit text uses the original.
  addFile('a.pdf', { storedName: 'other.pdf' });
  archive();
  // Case and outer spaces don't matter, and an action that isn't known is recorded as 'view'.
  for (const [action, recorded] of [
    [' OPEN ', 'open'],
    ['download', 'view'],
  ]) {
    assert.deepEqual(ask('logAccess', { caseId: null, action }), { ok: true, caseId: 1 });
    assert.deepEqual(lastAudit(), {
      text: 'Audit Access Ana: Evidence viewed: a.pdf',
      meta: { evidenceId: 1, action: recorded, filename: 'a.pdf' },
    });
  }
});

test('the library tells which files exist now', async () => {
  const { ask, addFile, db } = openEvidenceWorkspace();
  addFile('here.pdf');
  // The second item has lost its file, and the third never had one. Both are listed as not
  // existing.
  rmSync(db().requireEvidence({ caseId: 1, evidenceId: addFile('gone.pdf') }).path ?? '');
  db().addPhysicalEvidence(1, { originalName: 'Knife' });
  const { items } = await ask('library', { sortDate: 'asc' });
  assert.deepEqual(
    items.map((item: { fileExists: boolean }) => item.fileExists),
    [true, false, false],
  );
});

test('a private file that a planted record names is not hashed into the shared database', async () => {
  const { dataDir, ask, addFile, db } = openEvidenceWorkspace();
  // The file has to exist for this test: if it were missing, the handler would skip the ownership
  // check and record the original as missing.
  addFile('a.txt', { path: join(dataDir, 'qel.sqlite') });
  await assert.rejects(ask('hash'), /not in managed evidence storage, so QEL cannot verify it/);
  assert.equal(db().requireEvidence({ caseId: 1, evidenceId: 1 }).sha256_hash, null);
});
