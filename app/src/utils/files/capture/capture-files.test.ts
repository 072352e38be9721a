/*
 * Captures real files in a fresh temporary folder and checks either the descriptor that comes back
 * or the error that is thrown. Each test goes through `capture`, which runs both halves of
 * `copyToCandidates` and, on failure, removes the announced candidates. Interference comes from
 * the watch hooks, which run between the steps of the copy, or from replaced `node:fs` functions
 * that imitate a bad disk. The failure cases are tables of rows, each turned into its own test.
 */
import assert from 'node:assert/strict';
import { createHash, randomBytes, randomUUID } from 'node:crypto';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, type TestContext, test } from 'node:test';
import { noFileLinks, onWindows } from '../../../../../tests/lacking.ts';
import { captureArtifactPathIdentity } from '../artifact-path-identity.ts';
import { cleanupCapturedFiles } from './candidates.ts';
import { type CaptureWatch, copyToCandidates } from './capture-files.ts';
import type { CaptureCandidate } from './captures.ts';
import type { CaptureRequest } from './plan-captures.ts';

const MIB = 1024 * 1024;
let folder: string;
const at = (name: string) => join(folder, name);
const sha256 = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');

beforeEach(() => {
  // The path checks refuse symbolic links, and the system's temporary folder may itself be reached
  // through one, so the path is resolved first.
  folder = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'capture-')));
  fs.writeFileSync(at('source'), 'evidence');
});

/** Captures `source` as `copy`, with hooks that interfere during the copy. */
async function capture(request: Partial<CaptureRequest> = {}, meanwhile: Partial<CaptureWatch> = {}) {
  // Filled by `onCandidates` before the first byte is written, so it is complete even when the
  // copy fails halfway.
  const created: CaptureCandidate[] = [];
  // `meanwhile` is spread last: a hook given there replaces its default, including the collecting
  // `onCandidates`.
  const watch = {
    throwIfCancelled() {},
    onCopied() {},
    onReadBack() {},
    onCandidates: (candidates: readonly CaptureCandidate[]) => created.push(...candidates),
    ...meanwhile,
  };
  const copy = { srcPath: at('source'), destPath: at('copy'), index: 0, ...request };
  try {
    // The first call ends when the bytes are copied; `confirm` then waits for the flush, reads the
    // copy back and rechecks the identities. Errors from both halves reach the same `catch`.
    const confirm = await copyToCandidates([copy], randomUUID(), watch);
    return await confirm();
  } catch (error) {
    // Cleanup returns the errors of the candidates it could not remove. It compares file ids and
    // not content, so a candidate that a hook has appended to still counts as owned.
    assert.deepEqual(cleanupCapturedFiles(created), [], 'what was announced can be removed');
    throw error;
  }
}

describe('a captured file', () => {
  // Covers an empty file, a single byte, both sides of a mebibyte boundary, and 65 * 1,048,576 + 3
  // = 68,157,443 bytes, which leaves a short remainder.
  for (const size of [0, 1, MIB - 1, MIB, 65 * MIB + 3]) {
    test(`of ${size} bytes waits whole beside its final name`, async () => {
      const bytes = randomBytes(size);
      fs.writeFileSync(at('source'), bytes);
      // `inspect` refuses a file with hard links by default, but a source with a second name must
      // still be accepted.
      fs.linkSync(at('source'), at('second name of the source'));
      const [captured] = await capture();
      assert.ok(captured);
      assert.equal(captured.hash, sha256(bytes));
      assert.equal(captured.sizeBytes, size);
      assert.ok(fs.readFileSync(captured.candidatePath).equals(bytes));
      // Capturing stops at the hidden candidate; the final name is taken only by a later
      // publication.
      assert.equal(fs.existsSync(at('copy')), false);
    });
  }

  test('may get a new change time during the copy, as in a cloud folder, but no other bytes', async () => {
    // Setting the same modification time again leaves id, size and modification time equal and
    // moves only the change time, which leads to a second reading of the source.
    const touch = () => fs.utimesSync(at('source'), 1_000_000, 1_000_000);
    touch();
    const [captured] = await capture({}, { onCopied: touch });
    assert.equal(captured?.hash, sha256(Buffer.from('evidence')));
    // Keeps the length of 8 bytes and puts the modification time back, so the stamps look like a
    // harmless touch and only the hash of the second reading differs.
    const forge = () => {
      fs.writeFileSync(at('source'), 'EVIDENCE');
      touch();
    };
    await assert.rejects(capture({}, { onCopied: forge }), { code: 'FILE_JOB_IDENTITY_CHANGED' });
  });

  test('may replace the empty file that its caller has reserved, and no fuller one', async () => {
    fs.writeFileSync(at('copy'), '');
    const destinationReservation = captureArtifactPathIdentity(at('copy'));
    const [captured] = await capture({ destinationReservation });
    assert.equal(captured?.overwrite, true);
    // Writing in place keeps the file id, so the reservation still matches by identity and only
    // the size tells that it was used.
    fs.writeFileSync(at('copy'), 'x');
    await assert.rejects(() => capture({ destinationReservation }), /reservation is no longer empty/);
  });
});

describe('nothing is captured, and the source and the final name stay as they are,', () => {
  const append = (name: string) => fs.appendFileSync(at(name), ' and more');
  const candidate = () => fs.readdirSync(folder).find((name) => name.endsWith('.partial')) ?? '';
  // What `prepare` returns is merged into the request if it is an object; otherwise the default
  // request is used. `meanwhile` changes files while the capture is running.
  const rows: [when: string, expected: object, prepare: () => unknown, meanwhile?: Partial<CaptureWatch>][] =
    [
      ['from a missing file', { code: 'ENOENT', side: 'source' }, () => fs.rmSync(at('source'))],
      ['from a folder', { code: 'FILE_JOB_SOURCE_INVALID' }, () => ({ srcPath: folder })],
      [
        'from a link',
        { code: 'QEL_CASE_PURGE_ARTIFACT_FAILED' },
        () => link('link', { srcPath: at('link') }),
      ],
      [
        'into a linked folder',
        { code: 'QEL_CASE_PURGE_ARTIFACT_FAILED' },
        () => link('link', { destPath: at('link/copy') }),
      ],
      ['over itself', { code: 'FILE_JOB_SOURCE_DESTINATION' }, () => ({ destPath: at('./source') })],
      [
        'over another file',
        { code: 'FILE_JOB_DESTINATION_EXISTS' },
        () => fs.writeFileSync(at('copy'), 'old'),
      ],
      [
        'over a folder',
        { code: 'FILE_JOB_DESTINATION_EXISTS' },
        () => {
          fs.mkdirSync(at('copy'));
          // Permission to overwrite covers files only, so a folder is refused even with it.
          return { overwrite: true };
        },
      ],
      [
        'under a name that the disk refuses',
        { code: onWindows ? 'ENOENT' : 'ENAMETOOLONG', side: 'destination' },
        () => ({ destPath: at(`${onWindows ? 'a?b' : 'x'.repeat(300)}/copy`) }),
      ],
      [
        'when the source grows',
        { code: 'FILE_JOB_IDENTITY_CHANGED' },
        () => {},
        { onCopied: () => append('source') },
      ],
      [
        'when the source shrinks',
        { code: 'FILE_JOB_IDENTITY_CHANGED' },
        () => {},
        { onCandidates: () => fs.truncateSync(at('source'), 2) },
      ],
      [
        'when the source disappears',
        { code: /^(FILE_JOB_IDENTITY_CHANGED|QEL_CASE_PURGE_ARTIFACT_FAILED)$/ },
        () => {},
        { onCopied: () => fs.rmSync(at('source')) },
      ],
      [
        'when another file takes the final name',
        { code: 'QEL_CASE_PURGE_ARTIFACT_FAILED' },
        () => {},
        { onCopied: () => fs.writeFileSync(at('copy'), 'theirs') },
      ],
      [
        'when the copy is changed after its readback',
        { code: 'FILE_JOB_IDENTITY_CHANGED' },
        () => {},
        { onReadBack: () => append(candidate()) },
      ],
    ];

  /** A link to the folder or file, and the request that goes through it. */
  function link(name: string, request: Partial<CaptureRequest>): Partial<CaptureRequest> {
    // A request with a source gets a link to the file, and any other a link to the whole folder.
    // The junction type matters only on Windows, where it needs no special privilege.
    if (request.srcPath) fs.symlinkSync(at('source'), at(name));
    else fs.symlinkSync(folder, at(name), 'junction');
    return request;
  }

  for (const [when, expected, prepare, meanwhile] of rows) {
    // Rows are skipped by their title, so a new row with "link" in its name is skipped there as
    // well.
    test(when, { skip: when.includes('link') && noFileLinks }, async () => {
      // Runs inside the test because `folder` is set by `beforeEach` and has no value while the
      // table is built.
      const request = (prepare() ?? {}) as Partial<CaptureRequest>;
      await assert.rejects(() => capture(request, meanwhile), expected);
    });
  }
});

describe('a disk that', () => {
  // Taken before any mock is installed, so that a fake can still write through the real function
  // without calling itself.
  const writeSync = fs.writeSync as (file: number, bytes: Uint8Array) => number;
  const rows: [
    does: string,
    call: 'writeSync' | 'statfsSync',
    answer: (...given: never[]) => unknown,
    code: string,
  ][] = [
    ['has no room for the copy', 'statfsSync', () => ({ bavail: 0n, bsize: 4096n }), 'ENOSPC'],
    [
      'is full before the end',
      'writeSync',
      () => {
        throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' });
      },
      'ENOSPC',
    ],
    ['writes nothing', 'writeSync', () => 0, 'EIO'],
    [
      'writes other bytes than it was given',
      'writeSync',
      (file: number, bytes: Uint8Array) => writeSync(file, Buffer.alloc(bytes.length)),
      'FILE_JOB_READBACK_MISMATCH',
    ],
  ];
  // The row that writes zeros reports the full length, so 8 bytes seem written and the size
  // agrees; only the readback hash exposes it.
  for (const [does, call, answer, code] of rows) {
    test(does, async (t) => {
      pretend(t as TestContext, call, answer);
      await assert.rejects(() => capture(), { code });
    });
  }

  function pretend(t: TestContext, call: 'writeSync' | 'statfsSync', answer: (...given: never[]) => unknown) {
    t.mock.method(fs, call, answer as never);
    // Mocking changes the `fs` object, while modules with named imports see the fake only after
    // this sync. It is needed again after the restore, or they would keep the fake in later tests.
    syncBuiltinESMExports();
    t.after(() => {
      t.mock.restoreAll();
      syncBuiltinESMExports();
    });
  }
});
