import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { writtenList } from '../../shared/packed-rows.ts';
import { readAnswer } from '../../shared/test-answer.ts';
import { openQelDb } from '../qel-db.ts';
import { endEvidenceWorker, listEvidenceInWorker } from './evidence-jobs.ts';

test('a bundle with the evidence that a worker has listed is the one that the host would read', async (t) => {
  t.after(endEvidenceWorker);
  const dbPath = join(mkdtempSync(join(tmpdir(), 'evidence-')), 'qel.sqlite');
  const live = openQelDb({ dbPath });
  t.after(() => live.db.close());
  const caseId = live.createCase({ caseNo: 'CASE-1' });
  const add = live.db.prepare(
    "INSERT INTO evidence (case_id, item_type, original_name) VALUES (?, 'file', ?)",
  );
  for (let number = 0; number < 250; number += 1) add.run(caseId, `camera-${number}.jpg`);
  const bundle = live.getCaseBundle(caseId, { includeEvidence: false });
  assert.deepEqual(bundle?.evidence, []);
  const evidence = writtenList(await listEvidenceInWorker({ dbPath, key: null }, caseId));
  assert.deepEqual(readAnswer({ ...bundle, evidence }), live.getCaseBundle(caseId));
});
