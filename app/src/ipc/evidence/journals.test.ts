/*
 * Checks that renames and removals of evidence files leave disk and database in agreement when
 * something goes wrong halfway. The tests make file functions fail or run a change just before
 * them, or write the journal a dead process would have left. Most then reopen the workspace,
 * because opening the database is what settles pending journals. The outcome is read from the
 * files on disk, the journals that remain and the latest audit row.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import fs, { existsSync, linkSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { describe, type TestContext, test } from 'node:test';
import { noFolderLinks } from '../../../../tests/lacking.ts';
import { type JournalKind, journalFolder } from '../workspace/workspace-folders.ts';
import { type EvidenceWorkspace, openEvidenceWorkspace } from './test-workspace.ts';

/**
 * `spawnSync` returns after the child has exited, so this number belongs to a process that is
 * gone.
 */
const DEAD_PID = spawnSync(process.execPath, ['--version']).pid;

/** A workspace whose item 1 is `C1/a.pdf`. */
function withItem(): EvidenceWorkspace {
  const workspace = openEvidenceWorkspace();
  workspace.addFile('a.pdf');
  return workspace;
}

/** The journal of a process that has died: it renamed item 1 to `b.pdf`, or removed item 9, `old.pdf`. */
function leaveJournal({ dataDir, root }: EvidenceWorkspace, kind: JournalKind, fields: object = {}): void {
  const operation =
    kind === 'evidence-rename'
      ? { evidenceId: 1, sourcePath: join(root, 'C1/a.pdf'), destinationPath: join(root, 'C1/b.pdf') }
      : { evidenceId: 9, managedRoots: [root], row: { path: join(root, 'C1/old.pdf') } };
  // `fields` is spread last so that a test can replace any part of a valid record, even its
  // version or process number.
  const record = { version: 1, kind, operationId: 'op', caseId: 1, pid: DEAD_PID, ...operation, ...fields };
  mkdirSync(journalFolder(dataDir, kind), { recursive: true });
  // The upper-case extension also checks that a journal is found whatever the case of its letters.
  // Journals of the two kinds can share this name because each kind has its own folder.
  writeFileSync(join(journalFolder(dataDir, kind), 'op.JSON'), JSON.stringify(record));
}

/** Runs `before` ahead of each call of a file function, until the test ends or the returned function is called. */
function intercept(t: TestContext, name: 'rmSync' | 'linkSync', before: (path: string) => void): () => void {
  const original = fs[name] as (...given: unknown[]) => void;
  const replace = (replacement: unknown) => {
    Object.assign(fs, { [name]: replacement });
    // Assigning to `fs` alone wouldn't reach modules that imported the function by name; this call
    // updates their bindings too.
    syncBuiltinESMExports();
  };
  replace((path: string, ...rest: unknown[]) => {
    // If `before` throws, the real function isn't called and the file stays as it was.
    before(path);
    original(path, ...rest);
  });
  const restore = () => replace(original);
  // Restores the function even if an assertion fails first. A test may have called it already; a
  // second call sets the same original again.
  t.after(restore);
  return restore;
}

/** Makes the paths that match undeletable. */
const holdFiles = (t: TestContext, held: RegExp): (() => void) =>
  intercept(t, 'rmSync', (path) => {
    if (held.test(path)) throw new Error('in use');
  });

describe('a removal', () => {
  test("deletes the item's file and media folder, and nothing that isn't the item's", () => {
    const { ask, db, write, files, root, lastAudit, journals } = withItem();
    // No record names this file, but it lies in the item's own media folder and has to go with it.
    // The attachment in `C2` is the opposite case: recorded by the item, yet outside its folders,
    // so it is kept and named in the warning.
    write('_physical/ev-1/earlier.jpg');
    db().unaudited('test', () =>
      db().setEvidenceMedia(1, {
        imagePath: write('_physical/ev-1/photo.jpg'),
        attachmentPath: write('C2/other.pdf'),
      }),
    );
    const warning = "Not deleted: 1 file outside the item's managed folders.";
    assert.equal(ask('remove').cleanupWarning, warning);
    assert.deepEqual([ask('list'), files(), journals()], [[], ['C2/other.pdf'], []]);
    assert.equal(existsSync(join(root, '_physical/ev-1')), false);
    assert.deepEqual(lastAudit(), {
      text: `Warning File Ana: Evidence record removed. ${warning}`,
      meta: { evidenceId: 1, keptFiles: [join(root, 'C2/other.pdf')] },
    });
  });

  test('deletes files that came in under an earlier evidence root', () => {
    // `withItem` has taken number 1, so the item added here is number 2 and its media folder is
    // `ev-2`.
    const { ask, db, write, lastAudit } = withItem();
    const path = write('../earlier/C1/b.pdf');
    const imagePath = write('../earlier/_physical/ev-2/photo.jpg');
    const id = db().addEvidence(1, { originalName: 'b.pdf', path });
    db().unaudited('test', () => db().setEvidenceMedia(id, { imagePath }));
    assert.equal(ask('remove', { evidenceId: id }).cleanupWarning, null);
    assert.deepEqual([existsSync(path), existsSync(imagePath)], [false, false]);
    assert.deepEqual(lastAudit(), {
      text: 'Audit File Ana: Evidence removed: b.pdf',
      meta: { evidenceId: id, originalName: 'b.pdf', storedName: 'b.pdf', sizeBytes: 0, sha256: null },
    });
  });

  test('keeps a file outside the evidence root, behind a link, or recorded by another item', {
    skip: noFolderLinks,
  }, () => {
    const { ask, db, write, root, dataDir } = withItem();
    const outside = write('../outside/x.pdf');
    symlinkSync(join(dataDir, 'outside'), join(root, 'link'), 'junction');
    // The three paths are a file beside the root, the same file reached through a link inside the
    // root, and the file of item 1, which a second item records as well.
    for (const path of [outside, join(root, 'link/x.pdf'), join(root, 'C1/a.pdf')]) {
      ask('remove', { evidenceId: db().addEvidence(1, { path }) });
      assert.ok(existsSync(path), path);
    }
  });

  test('warns about a file that is in use, which a later open deletes', (t) => {
    const { ask, files, journals, lastAudit, reopen, root } = withItem();
    const release = holdFiles(t, /a\.pdf$/);
    assert.equal(ask('remove').cleanupWarning, '1 managed artifact(s) could not be deleted.');
    assert.deepEqual(lastAudit(), {
      text: 'Warning File Ana: Evidence record removed but 1 managed artifact(s) could not be deleted.',
      meta: { evidenceId: 1, retainedArtifacts: [join(root, 'C1/a.pdf')], retainedJournal: true },
    });
    // The file is still held during this open, so the attempt fails again and the journal has to
    // survive it. The open after `release` is the one that deletes the file.
    reopen();
    assert.equal(lastAudit().meta.error, '1 managed artifact(s) remain locked or unavailable.');
    release();
    reopen();
    assert.deepEqual([files(), journals()], [[], []]);
  });

  test('whose journal stays does not cost the next item of that name its file', (t) => {
    const { ask, addFile, files, journals, reopen } = withItem();
    // Holds the journal instead of the evidence file: the removal itself succeeds, and a journal
    // that names `C1/a.pdf` stays behind.
    const release = holdFiles(t, /\.json$/);
    assert.match(ask('remove').cleanupWarning, /^The evidence cleanup journal remains pending/);
    release();
    // The new item gets the very path that the old journal names. The next open must drop the
    // journal without deleting this file.
    addFile('a.pdf');
    reopen();
    assert.deepEqual([files(), journals()], [['C1/a.pdf'], []]);
  });
});

describe('a rename', () => {
  // The first pattern holds the old name of the file, the second the journal. In both cases the
  // rename has taken effect by then, so it is reported as a success with a warning in the log.
  for (const [held, warning] of [
    [/a\.pdf$/, 'Evidence rename retained the prior filesystem link: a.pdf'],
    [/\.json$/, 'Evidence rename completed, but its cleanup journal remains pending.'],
  ] as const) {
    test(`succeeds although ${held} can't be deleted, and the next open tidies up`, (t) => {
      const { ask, files, journals, lastAudit, reopen } = withItem();
      const release = holdFiles(t, held);
      assert.equal(ask('rename', { newName: 'b' }).storedName, 'b.pdf');
      assert.equal(lastAudit().text, `Warning File Ana: ${warning}`);
      release();
      reopen();
      assert.deepEqual([files(), journals()], [['C1/b.pdf'], []]);
    });
  }

  for (const [change, message] of [
    ["locked_at = 'now'", /^File is locked/],
    ["path = path || '.moved'", /^Another user has just renamed/],
  ] as const) {
    test(`is undone when another process sets ${change} meanwhile`, (t) => {
      const { ask, sql, files, journals } = withItem();
      // Runs the update at the last moment before the new link is made, after the rename has
      // begun. The rename must notice the change, take back the link `b.pdf` and remove its
      // journal.
      intercept(t, 'linkSync', () => sql(`UPDATE evidence SET ${change}`));
      assert.throws(() => ask('rename', { newName: 'b' }), { message });
      assert.deepEqual([files(), journals()], [['C1/a.pdf'], []]);
    });
  }

  test("that can't be undone names the link that is left, and keeps its journal", (t) => {
    const { ask, archive, journals } = withItem();
    // Archiving the case just before the link is made causes the rename to be refused, and holding
    // `b.pdf` makes the undoing fail as well. The journal is then the record that a link is left
    // over.
    intercept(t, 'linkSync', archive);
    holdFiles(t, /b\.pdf$/);
    assert.throws(() => ask('rename', { newName: 'b' }), {
      code: 'QEL_EVIDENCE_RENAME_CLEANUP_INCOMPLETE',
      message: /Cleanup path: .*b\.pdf\. in use$/,
    });
    assert.equal(journals().length, 1);
  });
});

describe('a commit that fails while it is flushed, and is in the database after a restart', () => {
  for (const [verb, change, left] of [
    [
      'rename',
      "UPDATE evidence SET stored_name = 'b.pdf', path = replace(path, 'a.pdf', 'b.pdf')",
      ['C1/b.pdf'],
    ],
    ['remove', 'DELETE FROM evidence', []],
  ] as const) {
    test(`is settled by the next open: ${verb}`, () => {
      const { ask, db, sql, files, journals, reopen } = withItem();
      // Imitates a flush error: the trigger below calls this function when the operation writes
      // its log row, and the error carries the code SQLite's driver would give.
      db().db.function('fail', () => {
        throw Object.assign(new Error('disk I/O error'), { code: 'SQLITE_IOERR_FSYNC' });
      });
      // A temporary trigger belongs to its connection, so it is gone after `reopen` and can't
      // disturb the settling.
      sql('CREATE TEMP TRIGGER failing AFTER INSERT ON main.logs BEGIN SELECT fail(); END');
      assert.throws(() => ask(verb, { newName: 'b' }), { code: 'SQLITE_IOERR_FSYNC' });
      // Writes by hand what the failed commit would have left in the database. The files must
      // follow the row found at the next open: a rename keeps `b.pdf`, a removal leaves nothing.
      // Undoing the rename at the time of the error would have lost the file's new name.
      sql(change);
      reopen();
      assert.deepEqual([files(), journals()], [left, []]);
    });
  }
});

describe('opening the database', () => {
  test('leaves the journals of a running process alone, and undoes those of a dead one', () => {
    const workspace = withItem();
    const { root, reopen, files, journals } = workspace;
    // Both names now lead to one file, the state of a rename cut off between making the new link
    // and deleting the old one.
    linkSync(join(root, 'C1/a.pdf'), join(root, 'C1/b.pdf'));
    // With a living process nothing is touched. With a dead one the row of item 1 decides: it
    // still names `a.pdf`, so `b.pdf` goes, and the removal journal deletes nothing because its
    // item still exists.
    for (const [pid, left, journalCount] of [
      [process.pid, ['C1/a.pdf', 'C1/b.pdf'], 2],
      [DEAD_PID, ['C1/a.pdf'], 0],
    ] as const) {
      leaveJournal(workspace, 'evidence-rename', { pid });
      leaveJournal(workspace, 'evidence-remove', {
        pid,
        evidenceId: 1,
        row: { path: join(root, 'C1/a.pdf') },
      });
      reopen();
      assert.deepEqual([files(), journals().length], [left, journalCount]);
    }
  });

  test('deletes nothing under a root that a journal names but that is not managed', () => {
    const workspace = withItem();
    const victim = workspace.write('../users.sqlite');
    // The journal claims the whole data folder as a managed root, next to an entry that isn't even
    // a path. Its claim must not be enough to delete a file there, though the journal itself is
    // settled and removed.
    leaveJournal(workspace, 'evidence-remove', {
      managedRoots: [workspace.dataDir, 7],
      row: { path: victim },
    });
    workspace.reopen();
    assert.deepEqual([existsSync(victim), workspace.journals()], [true, []]);
  });

  const elsewhere = (root: string) => ({ destinationPath: join(root, 'C2/b.pdf') });
  // Each entry spoils one part of an otherwise valid journal and gives the error expected for it.
  // The last spoils nothing: there the existing `b.pdf` is the trouble, since it isn't a link to
  // the item's file.
  const doubtful: [JournalKind, fields: (root: string) => object, error: string][] = [
    ['evidence-remove', () => ({ version: 2 }), 'Evidence removal journal has an unsupported format.'],
    ['evidence-rename', () => ({ operationId: '' }), 'Evidence rename journal has an unsupported format.'],
    ['evidence-rename', () => ({ sourcePath: 'a.pdf' }), 'Evidence rename journal contains a relative path.'],
    ['evidence-rename', elsewhere, 'Evidence rename journal identity or paths are invalid.'],
    [
      'evidence-rename',
      () => ({ caseId: 2 }),
      'The evidence row referenced by the rename journal no longer exists.',
    ],
    [
      'evidence-rename',
      (root) => ({ sourcePath: join(root, 'C1/c.pdf') }),
      'The evidence row no longer points to either rename path.',
    ],
    [
      'evidence-rename',
      () => ({}),
      'Rename cleanup path is not the same file as the canonical evidence path.',
    ],
  ];
  for (const [kind, fields, error] of doubtful) {
    test(`asks for a review: ${error}`, () => {
      const workspace = withItem();
      // Stands at the path that a rename journal would have cleaned up, with content of its own,
      // so that a wrong deletion or overwriting shows.
      const other = workspace.write('C1/b.pdf', 'another file');
      leaveJournal(workspace, kind, fields(workspace.root));
      workspace.reopen();
      const { text, meta } = workspace.lastAudit();
      assert.match(
        text,
        /^Warning File System: Evidence (removal|rename) cleanup requires administrator review\.$/,
      );
      // A journal in doubt is kept, so that an administrator can still examine it.
      assert.deepEqual([meta.error, workspace.journals().length], [error, 1]);
      assert.equal(readFileSync(other, 'utf8'), 'another file');
    });
  }
});
