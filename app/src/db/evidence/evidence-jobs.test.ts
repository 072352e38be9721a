/*
 * Checks that evidence read through `evidenceReader` equals what the host reads itself. Each test
 * writes through a live connection to a database file in a new temporary folder, hands the reader
 * the path, and compares the answer with the host's own for the same data.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { writtenList } from '../../utils/pack-answer.ts';
import { readAnswer } from '../../utils/test-answer.ts';
import { openQelDb } from '../qel-db.ts';
import { evidenceReader } from './evidence-jobs.ts';

test('a bundle with the evidence that a worker has listed is the one that the host would read', async (t) => {
  t.after(evidenceReader.end);
  const dbPath = join(mkdtempSync(join(tmpdir(), 'evidence-')), 'qel.sqlite');
  const live = openQelDb({ dbPath });
  t.after(() => live.db.close());
  const caseId = live.createCase({ caseNo: 'CASE-1' });
  const add = live.db.prepare(
    "INSERT INTO evidence (case_id, item_type, original_name) VALUES (?, 'file', ?)",
  );
  for (let number = 0; number < 250; number += 1) add.run(caseId, `camera-${number}.jpg`);
  // Without its evidence the bundle holds an empty list, so the items compared below can come from
  // nowhere but the worker's answer.
  const bundle = live.getCaseBundle(caseId, { includeEvidence: false });
  assert.deepEqual(bundle?.evidence, []);
  const evidence = writtenList(await evidenceReader.run('listEvidence', { dbPath, key: null, caseId }));
  assert.deepEqual(await readAnswer({ ...bundle, evidence }), live.getCaseBundle(caseId));
});

test('a worker reads the library as the host would, also after a change', async (t) => {
  t.after(evidenceReader.end);
  const dbPath = join(mkdtempSync(join(tmpdir(), 'evidence-')), 'qel.sqlite');
  const live = openQelDb({ dbPath });
  t.after(() => live.db.close());
  const file = { dbPath, key: null };
  const caseId = live.createCase({ caseNo: 'CASE-1' });
  for (const originalName of ['Übersicht.pdf', 'Knife', 'ÜBERGABE.pdf']) {
    live.addEvidence(caseId, { originalName });
    const options = { search: 'über' };
    // The stamp is read after the item is added. The worker keeps what it has found while the
    // stamp stays the same, and the search is the same in each round, so an old stamp could bring
    // back the previous result.
    const read = { ...file, stamp: live.getChangeStamp(), options };
    assert.deepEqual(await evidenceReader.run('readLibrary', read), live.listEvidenceLibrary(options));
  }
  // Two of the three names match: “Übersicht.pdf” and, whatever the case of its letters,
  // “ÜBERGABE.pdf”.
  assert.equal(live.listEvidenceLibrary({ search: 'über' }).total, 2);
  assert.deepEqual(await evidenceReader.run('countUsage', file), live.getEvidenceUsageCounts());
  const caseIds = [caseId];
  assert.deepEqual(
    await evidenceReader.run('countKinds', { ...file, caseIds }),
    live.getEvidenceTypeBreakdown(caseIds),
  );
});
