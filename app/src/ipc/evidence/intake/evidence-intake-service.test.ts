/*
 * Imports small real files into a temporary case with its own database, and compares the rows, the
 * case folder, the log and the answer. openCase builds the case and plays the user by pressing
 * queued buttons. atStep breaks in through the progress callback, so a fault, a cancel or a lost
 * right strikes at a known step of a known file. Most results go through imported(), which also
 * holds the folder against the table; tests whose fault upsets the folder itself read the rows
 * alone.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { test } from 'node:test';
import { importServiceOf } from '../../../../../tests/evidence/import-service.ts';
import { noFileLinks, underWine } from '../../../../../tests/lacking.ts';
import { openQelDb } from '../../../db/qel-db.ts';
import { QelError } from '../../../shared/errors.ts';
import { readVerifiedIntake } from '../../../shared/evidence/verified-intake.ts';
import type { MessageBox, Shell } from '../../../shell/shell.ts';
import {
  canceled,
  createFileJobAuthority,
  markFileJobAuthorityRefusal,
  runWithFileJobAuthority,
  vouchNotNamedByPage,
} from '../../../utils/files/index.ts';
import type { ImportOptions } from './evidence-intake-service.ts';
import { describeInterruption } from './import-failure.ts';
import { createImportPrompts } from './import-prompts.ts';

/** A case in status "Intake". `answers` are the buttons that its user presses, in order. */
function openCase(settings: Record<string, object> = {}, ...answers: string[]) {
  const dataDir = fs.mkdtempSync(join(tmpdir(), 'import-'));
  const db = openQelDb({ dbPath: join(dataDir, 'qel.sqlite') });
  db.createCase({ caseNo: 'C-1', status: 'Intake' });
  // Settings are stored before the service is created, so they hold from its first import.
  for (const [key, value] of Object.entries(settings)) db.setSetting(key, value);
  const boxes: MessageBox[] = [];
  async function showMessageBox(box: MessageBox): Promise<number> {
    boxes.push(box);
    // A box with a single button is a notice and uses up no answer. For a question the next answer
    // is taken, and a question that the test didn't expect fails it with the box's title.
    return box.buttons.length === 1 ? 0 : box.buttons.indexOf(answers.shift() ?? assert.fail(box.title));
  }
  // The cast lets a shell with just a message box and no windows stand for the whole one.
  const prompts = createImportPrompts({ dialogs: { showMessageBox }, windows: [] } as unknown as Shell);
  const { importEvidenceFiles } = importServiceOf(db, dataDir, prompts);
  const folder = join(dataDir, 'evidence', 'C-1');
  return {
    db,
    boxes,
    folder,
    messages: () => db.db.prepare<[], string>('SELECT message FROM logs ORDER BY id').pluck().all(),
    /** Writes a file to select; its content is its name unless another is given. */
    source(name: string, content = name): string {
      // The name may include a folder, as in “b/OLD”. This lets two selected files have names that
      // differ only in case, or not at all, on any file system.
      const path = join(dataDir, 'sources', name);
      fs.mkdirSync(dirname(path), { recursive: true });
      fs.writeFileSync(path, content);
      return path;
    },
    // The options are spread last, so a test can replace the actor, too.
    run: (filePaths: string[], options: Partial<ImportOptions> = {}) =>
      importEvidenceFiles(db, 1, {
        filePaths: filePaths.map(vouchNotNamedByPage),
        actor: 'Ana',
        ...options,
      }),
    /** The original names in the case, after proving that its folder holds exactly their files. */
    imported(): string[] {
      // The list has the newest item first; reversed, it follows the order of import, which the
      // tests compare with.
      const items = db.listEvidence(1).reverse();
      // If nothing came in, the folder may not exist, and that counts as empty.
      const stored = fs.existsSync(folder) ? fs.readdirSync(folder) : [];
      // Compares in both directions: a stray file without a row fails here, and so does a row
      // without its file. Both sides are sorted because directory order has no meaning.
      assert.deepEqual(stored.sort(), items.map(({ storedName }) => storedName).sort());
      for (const { path, sha256Hash } of items) {
        // Hashes the bytes on disk anew, so a damaged copy can't hide behind a correct row.
        assert.equal(createHash('sha256').update(fs.readFileSync(path)).digest('hex'), sha256Hash);
      }
      return items.map(({ originalName }) => originalName);
    },
  };
}

/** Options that do something once, when the n-th file reaches the step. */
function atStep(index: number, step: string, act: () => void): Partial<ImportOptions> {
  // Progress can be reported repeatedly for one step, and the act must not be repeated with it.
  let isDone = false;
  return {
    reportProgress({ fileIndex, currentStep }) {
      // The index starts at 1 and counts the files that are really being imported. A selected file
      // that was missing from the start has no index, although it keeps its number in messages.
      if (isDone || fileIndex !== index || currentStep !== step) return;
      isDone = true;
      act();
    },
  };
}

test('a file comes in with its baseline, lock and proof, and makes its case active', async () => {
  const { db, source, run, imported } = openCase();
  const path = source('Gate.JPG');
  // The access time is one day after the epoch and the modification time is the epoch itself, so a
  // mix-up of the two would show in the recorded mtime.
  fs.utimesSync(path, 86_400, 0);
  const result = await run([path], { asEvidence: true, displayName: 'Ana Li' });
  assert.deepEqual(imported(), ['Gate.JPG']);
  assert.deepEqual(
    [result.ok, result.committed, result.autoLockedCount, result.warnings],
    [true, true, 1, []],
  );
  // The order is part of the expectation: first the hash, then the lock, and the status of the
  // case last.
  assert.deepEqual(
    result.updated.map(({ fields }) => String(fields)),
    ['sha256_hash', 'locked_at', 'status'],
  );

  const [item] = db.listEvidence(1);
  assert.ok(item?.lockedAt);
  // The extension is stored in lower case, while the original name keeps its capitals.
  assert.match(item.storedName, /^C-1_\d{8}_\d{4}_Gate_EVD\.jpg$/);
  assert.deepEqual([item.itemType, item.mimeType], ['evidence_file', 'image/jpeg']);
  assert.deepEqual([item.importedBy, item.importedByName], ['Ana', 'Ana Li']);
  assert.equal(JSON.parse(item.sourceMacTimesJson ?? '').mtime, '1970-01-01T00:00:00.000Z');
  const audit = db.db.prepare("SELECT meta_json FROM logs WHERE message LIKE 'Original file accepted%'");
  const meta = JSON.parse(String(audit.pluck().get()));
  // The content is the name “Gate.JPG”, hence 8 bytes.
  const original = {
    sha256: item.sha256Hash ?? '',
    sizeBytes: 8,
    sourceKind: 'selected_source_file',
  } as const;
  // The proof is read back from the audit row and has to fit the item's own hash, size and kind of
  // source.
  assert.ok(readVerifiedIntake(meta.verifiedIntake, original));
  assert.equal(db.getCaseBundle(1)?.case.status, 'Active');
});

test('empty files and very long or right-to-left names come in under both naming rules, also on hold', async () => {
  for (const lockAfterIntake of [true, false]) {
    const { db, source, run, imported } = openCase({ file_naming: { lockAfterIntake } });
    db.updateCase(1, { status: 'Legal Hold' });
    const letters = underWine ? 100 : 125; // Wine's files have Linux's names, which are limited in bytes.
    // The second name has 251 + 4 = 255 characters. The third has 125 letters of two bytes in
    // UTF-8 plus 4, so 254 bytes, just within the usual limit of 255. The last contains a
    // right-to-left override, which has to survive in the original name.
    const names = ['empty', `${'a'.repeat(251)}.txt`, `${'ж'.repeat(letters)}.txt`, 'דוח\u202etxt.txt'];
    await run(names.map((name) => source(name, name === 'empty' ? '' : name)));
    assert.deepEqual(imported(), names);
    assert.ok(db.listEvidence(1).every(({ lockedAt }) => Boolean(lockedAt) === lockAfterIntake));
    // An import makes a case in status “Intake” active, but must not lift a hold.
    assert.equal(db.getCaseBundle(1)?.case.status, 'Legal Hold');
  }
});

test('files that are too large or missing are left out, also when they become so after the selection', async () => {
  const { source, run, imported, boxes } = openCase({ storage: { maxFileSize: '5 B' } });
  // The content is the name, so “exact” and “grows” have 5 bytes and just meet the limit, and
  // “gone” has 4. All three pass when the selection is checked.
  const [grows, vanishes] = [source('grows'), source('gone')];
  const result = await run(
    [source('exact'), source('larger', 'x'.repeat(1536)), `${grows}.missing`, grows, vanishes],
    {
      showBlockedDialog: true,
      ...atStep(1, 'Publishing original', () => {
        // Strikes while the first file, “exact”, is being published. One byte more takes “grows”
        // to 6, over the limit, and “gone” disappears before its turn.
        fs.appendFileSync(grows, '!');
        fs.rmSync(vanishes);
      }),
    },
  );
  assert.deepEqual([result.ok, imported()], [true, ['exact']]);
  // The box appears before the copying, so it can name only the file that was too large by then:
  // 1536 bytes, or 1.5 KB. The warning below counts “grows” as well.
  assert.deepEqual(
    boxes.map(({ detail }) => detail),
    ['Configured limit: 5 B\n\nSkipped:\n• larger (1.5 KB)'],
  );
  assert.deepEqual(
    result.warnings.map(({ message }) => message),
    [
      '2 files were skipped for exceeding Max File Size.',
      '2 selected files were unavailable and could not be imported: grows.missing, gone.',
    ],
  );
  // With no file left to import, the result is a failure with a reason, not an empty success.
  const { ok, reason } = await run([vanishes]);
  assert.deepEqual([ok, reason], [false, 'source_unavailable']);
});

test('content that the case has already is imported only on request, another file of the same name unless declined', async () => {
  // A row gives the buttons pressed, then what comes in, what is skipped and the reason for
  // ending. An empty list for Cancel means that the files without any conflict stay out, too.
  const cases: readonly [answers: string[], added: string[], skipped: string[], reason?: string][] = [
    [['Cancel'], [], [], 'cancelled'],
    [
      ['Skip Duplicates', 'Skip'],
      ['new', 'NEW'],
      ['OLD', 'twin'],
    ],
    [['Import Anyway', 'Import Anyway'], ['OLD', 'twin', 'new', 'NEW'], []],
    [['Skip', 'Skip'], ['OLD', 'new', 'NEW'], ['twin']],
    [['Skip All'], ['OLD', 'new', 'NEW'], ['twin']],
  ];
  for (const [answers, added, skipped, reason] of cases) {
    const { source, run, imported } = openCase({}, ...answers);
    await run([source('old')]);
    // “OLD” shares only its name with the first import, and “twin” only its content. “new” and
    // “NEW” clash with each other inside the selection, and no row expects either to be skipped
    // for that.
    const paths = [source('b/OLD'), source('twin', 'old'), source('new'), source('b/NEW')];
    // Names are asked about for Cancel, Skip Duplicates and Import Anyway. In the two other rows
    // “OLD” has to come in without a question.
    const result = await run(paths, {
      promptOnDuplicateNames: !answers[0]?.startsWith('Skip') || answers[0] === 'Skip Duplicates',
    });
    // The slice drops “old”, which was imported beforehand to create the conflicts.
    assert.deepEqual([imported().slice(1), result.skipped, result.reason], [added, skipped, reason]);
  }
});

test('a new file never takes the path of an item whose file is missing', async (t) => {
  // The stored name contains the time. With the clock stopped, the two different letters lead to
  // the same stored name, which is what makes the second import collide.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const { source, run } = openCase();
  const lost = (await run([source('я.txt')])).added[0]?.path ?? '';
  // The row stays while its file goes, so a look at the disk alone would find the path free. The
  // item would then point to the other file's content.
  fs.rmSync(lost);
  const { added } = await run([source('ю.txt')]);
  assert.equal(added[0]?.storedName, basename(lost).replace('.txt', '_1.txt'));
});

test('two imports of equal names into one case both come in whole', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const { source, run, imported } = openCase();
  const names = ['IMG_0000.JPG', 'IMG_0001.JPG', 'IMG_0002.JPG'];
  // The content includes the folder's name, so the cards have equal file names but no equal
  // content, and no question about duplicates comes up.
  const cards = ['one', 'two'].map((card) => names.map((name) => source(join(card, name))));
  // Both imports are started before either is awaited and, with the clock stopped, want the same
  // stored names. Each has to end up with files of its own.
  const results = await Promise.all(cards.map((card) => run(card)));
  assert.deepEqual(
    results.map(({ ok, added }) => [ok, added.length]),
    [
      [true, 3],
      [true, 3],
    ],
  );
  // Sorted, since the two imports may take turns in any order.
  assert.deepEqual(imported().sort(), [...names, ...names].sort());
});

test('a cancel at any step keeps the files before it, and registers no part of its own', async () => {
  for (const step of ['Capturing original', 'Publishing original', 'Verifying saved original']) {
    const { db, source, run } = openCase();
    const cancelAt = (index: number, names: string[]) => {
      const cancel = new AbortController();
      // The missing file is selected but never created. It takes number 1 of the selection without
      // being counted by the progress.
      const paths = names.map((name) => (name === 'missing' ? join(tmpdir(), name) : source(name)));
      return run(paths, {
        signal: cancel.signal,
        ...atStep(index, step, () => cancel.abort(canceled('Stop.'))),
      });
    };
    // The cancel hits the only file. Nothing is in yet that a result could report, so the call
    // rejects.
    await assert.rejects(cancelAt(1, ['first']), { code: 'FILE_JOB_CANCELED' });
    // Index 2 is “b”, because progress counts a, b, c. The message calls it #3, because it counts
    // the selection: missing, a, b, c.
    const result = await cancelAt(2, ['missing', 'a', 'b', 'c']);
    assert.equal(
      result.message,
      'File import canceled. 1 imported file was retained. Canceled: #3 b. Not attempted: #4 c.',
    );
    assert.deepEqual([result.ok, result.canceled, result.reason], [false, true, 'canceled']);
    // Reads the rows and not imported(), because at the last step a copy without a row may remain
    // in the folder.
    assert.deepEqual(
      db.listEvidence(1).map(({ originalName }) => originalName),
      ['a'],
    );
    // A copy that already has its final name is left to recovery, and the result says so.
    assert.equal(result.cleanupIncomplete, step === 'Verifying saved original' || undefined);
    // The one file that was kept is enough to make the case active, in spite of the cancel.
    assert.equal(db.getCaseBundle(1)?.case.status, 'Active');
  }
});

type Fault = (path: string, opened: ReturnType<typeof openCase>) => unknown;

test('a file that cannot be taken in is left out, and named with its reason', async (t) => {
  const replaceBy =
    (create: (path: string) => void): Fault =>
    (path) => {
      // The path must be free before a folder or link can be created there. It remains the
      // selected path, but something else now lies behind it.
      fs.rmSync(path);
      create(path);
    };
  const faults: Readonly<Record<string, [Fault, reason: RegExp]>> = {
    'a folder': [replaceBy(fs.mkdirSync), /^Not a regular file\.$/],
    'a link': [
      replaceBy((path) => fs.symlinkSync(join(dirname(path), 'c'), path)),
      /^The location .* Links, junctions and moved folders are not supported\.$/,
    ],
    // The capture has looked at its source by the time the microtask runs.
    'a file that grows': [
      (path) => queueMicrotask(() => fs.appendFileSync(path, 'x')),
      /^The file changed while it was being copied\.$/,
    ],
  };
  for (const [name, [fault, reason]] of Object.entries(faults)) {
    // Skipped where the system can't create links to files.
    await t.test(name, { skip: name === 'a link' && noFileLinks }, async () => {
      const opened = openCase();
      const paths = ['a', 'b', 'c'].map((one) => opened.source(one));
      // Strikes when the first file is about to be captured, after the selection has been
      // accepted, so the capture itself has to notice.
      const result = await opened.run(
        paths,
        atStep(1, 'Capturing original', () => fault(paths[0] ?? '', opened)),
      );
      // One bad file doesn't spoil the import: the result is still ok, and the files after it come
      // in.
      assert.deepEqual([result.ok, opened.imported()], [true, ['b', 'c']]);
      const [leftOut, ...others] = result.leftOut ?? [];
      assert.deepEqual([leftOut?.originalName, others], ['a', []]);
      assert.match(leftOut?.reason ?? '', reason);
      // The log has to give the same reason as the result.
      assert.ok(opened.messages().includes(`1 file not imported: a. ${leftOut?.reason}`));
    });
  }
});

test('a failure that the next files would meet, too, ends the import and says why', async (t) => {
  const faults: Readonly<Record<string, Fault>> = {
    'an archived case': (_path, { db }) => db.db.exec("UPDATE cases SET archived = 1, status = 'Archived'"),
    'a new case number': (_path, { db }) => db.db.exec("UPDATE cases SET case_no = 'C-2'"),
    'a lost evidence folder': (_path, { folder }) => {
      // A file now stands where the folder was, so the import can't simply create the folder
      // again.
      fs.renameSync(folder, `${folder}-moved`);
      fs.writeFileSync(folder, '');
    },
  };
  for (const [name, fault] of Object.entries(faults)) {
    await t.test(name, async () => {
      const opened = openCase();
      const paths = ['a', 'b', 'c'].map((one) => opened.source(one));
      // Strikes at “b”, when “a” is already in and has to be kept.
      const result = await opened.run(
        paths,
        atStep(2, 'Capturing original', () => fault('', opened)),
      );
      assert.match(result.message ?? '', /1 imported file was retained\. .*: #2 b\./);
      // “b” failed, and “c” was not even tried, since it would meet the same obstacle.
      assert.deepEqual(
        [result.reason, result.notImported?.map(({ outcome }) => outcome)],
        ['import_failed', ['failed', 'not_attempted']],
      );
      assert.deepEqual(
        opened.db.listEvidence(1).map(({ originalName }) => originalName),
        ['a'],
      );
      // “b” and “c” get an entry each, hence two.
      const named = opened.messages().filter((message) => message.startsWith('1 file not imported: '));
      // A changed case number may be another workspace's case: only the next start names the files.
      assert.equal(named.length, name === 'a new case number' ? 0 : 2);
    });
  }
});

test('an import that loses its right reports its files, and logs only how many are missing', async () => {
  const { db, source, run, imported, messages } = openCase();
  // Also serves as the switch: while it is 0 the right holds. The import of “a” has written log
  // entries by the time it is set, so it's then above 0 and each later check is refused.
  let logged = 0;
  function assertCurrent() {
    // The mark tells the import that its right is gone, as opposed to an error with one file.
    if (logged) throw markFileJobAuthorityRefusal(new Error('Unauthorized'));
    return { actor: 'Ben' };
  }
  const request = { channel: 'evidence:add', request: { window: {}, frame: '' }, session: null };
  const authority = createFileJobAuthority({
    ...request,
    assertCurrent,
    revalidate: async () => assertCurrent(),
  });
  // The second file is caught while being published, after “a” has been committed.
  const refuse = atStep(2, 'Publishing original', () => {
    logged = messages().length;
  });
  const paths = ['a', 'b', 'c'].map((name) => source(name));
  const result = await runWithFileJobAuthority(authority, () => run(paths, refuse));
  // The result may still list what came in, although the import may no longer act.
  assert.deepEqual([result.partial, result.added.length, imported()], [true, 1, ['a']]);
  // run passes “Ana” as the actor, but the name that the authority vouches for prevails.
  assert.equal(db.listEvidence(1)[0]?.importedBy, 'Ben');
  // After the refusal there is a single entry, and it has numbers only: “b” and “c” make 2 of 3.
  assert.deepEqual(messages().slice(logged), [
    'File import interrupted; committed files retained. 2 of 3 files missing.',
  ]);
});

test('the message of an interruption names at most eight files', () => {
  const fileAt = (selectionIndex: number) => ({
    path: vouchNotNamedByPage(''),
    originalName: 'f',
    selectionIndex,
  });
  // Eleven files with the numbers 4 to 14, waiting behind number 3, which fails.
  const later = Array.from({ length: 11 }, (_none, index) => fileAt(index + 4));
  const { warning, notImported } = describeInterruption(new QelError('ENOSPC', ''), fileAt(3), later, 2);
  // Number 3 and the seven from 4 to 10 make eight names; 11 to 14 are the “4 more”.
  assert.match(
    warning.message,
    /2 imported files were retained\. Storage full: #3 f\. Not .* #10 f, and 4 more\.$/,
  );
  // The list itself isn't shortened: 1 failed and 11 waiting files give 12.
  assert.equal(notImported.length, 12);
});
