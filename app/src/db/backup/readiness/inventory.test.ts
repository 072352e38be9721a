/*
 * Runs the whole inventory against a test database and real files in a temporary folder. A test
 * adds rows, writes files and logs audit entries, then collects the items and compares their ids,
 * paths and blockers. The audit entries serve as the custody and photo history, so their messages
 * and meta decide which baseline a file gets. Table rows each get a workspace of their own, which
 * is why their ids start at 1 again.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { describe, test } from 'node:test';
import { noFileLinks } from '../../../../../tests/lacking.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { sha256 } from '../../cases/embedded-records.ts';
import { ATTACHED_MESSAGES, type MediaRole } from '../../custody/baseline-records.ts';
import { ENTITY_PHOTO_RELOCATION_MESSAGE } from '../../custody/entity-photo-relocations.ts';
import { openTestDatabase } from '../../test-database.ts';
import { collectBackupEvidenceInventory, listBackupBlockers } from './inventory.ts';

/**
 * Both are well-formed but match no file written here. That is enough wherever `provesSizes` is
 * off, since content is then not compared with the hash.
 */
const HASH = 'a'.repeat(64);
const OTHER = 'b'.repeat(64);

/** A workspace with the case "C-1". Paths count from the evidence root. */
function openWorkspace() {
  // The temporary folder may itself be reached through a link, as on macOS. Resolving it first
  // keeps the links in a test to those that the test makes.
  const dataRoot = realpathSync(mkdtempSync(join(tmpdir(), 'readiness-')));
  const evidenceRoot = join(dataRoot, 'evidence');
  const { db, unit } = openTestDatabase({ case_no: 'C-1' });
  const at = (name: string) => join(evidenceRoot, name);

  // The content is the name itself, so size and hash follow from it: `C-1/a.txt` has 9 bytes and
  // the hash `sha256('C-1/a.txt')`. Writing a name twice leaves the same file.
  function write(name: string): string {
    mkdirSync(dirname(at(name)), { recursive: true });
    writeFileSync(at(name), name);
    return at(name);
  }
  function insert(table: string, row: object): void {
    const given = { case_id: 1, ...row };
    // The keys serve as column names and as named parameters, so they must be spelled as in the
    // table. An array in a template joins with commas, which gives the SQL lists.
    const columns = Object.keys(given);
    db.prepare(`INSERT INTO ${table} (${columns}) VALUES (${columns.map((name) => `:${name}`)})`).run(given);
  }
  const audit = (category: 'Custody' | 'Case' | 'Storage', message: string, meta: object) =>
    unit.addLog({ level: 'Audit', category, caseId: 1, message, meta });

  return {
    db,
    at,
    write,
    insert,
    audit,
    // `write` runs before `row` is spread, so `C-1/a.txt` exists even if the row names another
    // path. The test with a folder in the place of a file relies on this.
    addFile: (row: object = {}) =>
      insert('evidence', { item_type: 'file', path: write('C-1/a.txt'), sha256_hash: HASH, ...row }),
    addKnife: (row: object = {}) =>
      insert('evidence', { item_type: 'physical', original_name: 'Knife', ...row }),
    // With `sha256` null the history names the file but holds no hash for it. The entry goes to
    // evidence 1 unless told otherwise.
    attach: (mediaType: MediaRole, filePath: string, sha256: string | null, evidenceId = 1) =>
      audit('Custody', `${ATTACHED_MESSAGES[mediaType]} Knife`, { evidenceId, mediaType, filePath, sha256 }),
    // Vehicles are JSON in the case row, not rows of a table. The update has no condition, as the
    // workspace holds a single case.
    setVehicles: (...vehicles: readonly object[]) =>
      db.prepare('UPDATE cases SET vehicles_json = ?').run(JSON.stringify(vehicles)),
    collect: (options: object = {}) =>
      collectBackupEvidenceInventory({ db, evidenceRoot, dataRoot, ...options }),
  };
}

type Workspace = ReturnType<typeof openWorkspace>;

/**
 * The number in `ev-1` is the evidence id. These paths count as the item's own folder only if the
 * item is the first row inserted.
 */
const PHOTO = '_physical/ev-1/photo.jpg';
const REPORT = '_physical/ev-1/report.pdf';
const EARLIER = '_physical/ev-1/earlier.jpg';

describe('a backup is stopped by', () => {
  const missing = 'QEL_BACKUP_EVIDENCE_MISSING';
  const unreadable = 'QEL_BACKUP_EVIDENCE_UNREADABLE';
  const noHash = 'QEL_BACKUP_EVIDENCE_HASH_MISSING';
  const unrecorded = (role: MediaRole) =>
    `Custody ${role} has no valid recorded SHA-256 baseline. Retain the original and contact support; current bytes cannot establish its attachment-time baseline.`;
  const noRecord = unrecorded('photo');
  const entityHash = (name: string) =>
    `Backup cannot verify ${name} because its recorded SHA-256 is missing or invalid. Keep the original unchanged and contact support.`;

  // The third entry reads item id, reason, phase, code. A blocker without a code leaves a trailing
  // space, which must stay in the expected text.
  const rows: [string, (workspace: Workspace) => unknown, blocker: string, message: string][] = [
    [
      'a lost file',
      ({ addFile, at }) => addFile({ path: at('C-1/gone.txt') }),
      `evidence:1:primary missing_file 1 ${missing}`,
      'Backup cannot continue because evidence 1 is missing its managed file.',
    ],
    [
      'a folder in the place of a file',
      ({ addFile, at }) => addFile({ path: dirname(at('C-1/a.txt')) }),
      `evidence:1:primary unreadable_file 1 ${unreadable}`,
      'Backup cannot continue because evidence 1 could not be read.',
    ],
    [
      'a file outside the workspace',
      ({ addFile, write }) => addFile({ path: write('../../C-1/private.txt') }),
      'evidence:1:primary unmanaged_identity 1 ',
      'Backup cannot continue because evidence 1 is not in managed evidence storage. Review its recorded location.',
    ],
    [
      'a file without a hash',
      ({ addFile }) => addFile({ sha256_hash: null }),
      `evidence:1:primary no_baseline 4 ${noHash}`,
      'Backup cannot continue because evidence 1 has no stored SHA-256. Open the item in Evidence Library and run Verify, then retry the backup.',
    ],
    [
      'a file with an empty hash',
      ({ addFile }) => addFile({ sha256_hash: '' }),
      `evidence:1:primary invalid_baseline 4 ${noHash}`,
      'Backup cannot continue because evidence 1 has an invalid stored SHA-256. Contact support before retrying the backup.',
    ],
    [
      'a photo with two recorded hashes',
      ({ addKnife, write, attach }) => {
        // One path is recorded twice with different hashes. Neither wins, and the blocker is of
        // phase 1, not of the later phase for stored hashes.
        addKnife({ image_path: write(PHOTO) });
        for (const hash of [HASH, OTHER]) attach('photo', write(PHOTO), hash);
      },
      'evidence:1:photo conflicting_baseline 1 CUSTODY_BASELINE_CONFLICT',
      'Custody photo for EV-1 has conflicting recorded SHA-256 baselines.',
    ],
    [
      'a photo without a record',
      ({ addKnife, write }) => addKnife({ image_path: write(PHOTO) }),
      'evidence:1:photo no_baseline 1 ',
      noRecord,
    ],
    [
      'a lost photo, whatever its baseline',
      ({ addKnife, at, attach }) => {
        // `at` only builds the path and writes nothing. The recorded hash is valid, so this shows
        // that a missing file is reported on its own account.
        addKnife({ image_path: at(PHOTO) });
        attach('photo', at(PHOTO), HASH);
      },
      `evidence:1:photo missing_file 1 ${missing}`,
      'Backup cannot continue because evidence 1 is missing its photo.',
    ],
    [
      'an attachment whose record has an invalid hash',
      ({ addKnife, write, attach }) => {
        // The row's own hash is valid, yet it doesn't make up for the unusable one in the record.
        addKnife({ attachment_path: write(REPORT), attachment_hash: HASH });
        attach('attachment', write(REPORT), 'x');
      },
      'evidence:1:attachment invalid_baseline 1 ',
      unrecorded('attachment'),
    ],
    [
      'an attachment with a hash only in its row, not in its record',
      ({ addKnife, write, attach }) => {
        // The reason is the same as for two differing hashes, but the message is the one for a
        // lacking record.
        addKnife({ attachment_path: write(REPORT), attachment_hash: HASH });
        attach('attachment', write(REPORT), null);
      },
      'evidence:1:attachment conflicting_baseline 1 ',
      unrecorded('attachment'),
    ],
    [
      'an attachment whose row and record disagree',
      ({ addKnife, write, attach }) => {
        // The file exists and both hashes are well-formed; they merely differ, which is enough to
        // block without reading the content.
        addKnife({ attachment_path: write(REPORT), attachment_hash: OTHER });
        attach('attachment', write(REPORT), HASH);
      },
      'evidence:1:attachment conflicting_baseline 1 ',
      'Backup cannot continue because evidence 1 attachment no longer matches its recorded SHA-256 baseline.',
    ],
    [
      'an attachment with neither a record nor a hash',
      ({ addKnife, write }) => addKnife({ attachment_path: write(REPORT) }),
      `evidence:1:attachment no_baseline 4 ${noHash}`,
      'Backup cannot continue because evidence 1 attachment has no valid stored SHA-256. Retain the original and contact support.',
    ],
    [
      'an earlier photo that is lost',
      ({ addKnife, at, attach }) => {
        // The row names no photo, so the one in the history counts as retained. Its item id is
        // built from the role and the file name.
        addKnife();
        attach('photo', at(EARLIER), HASH);
      },
      `evidence:1:retained:photo:earlier.jpg missing_file 1 ${missing}`,
      'Backup cannot continue because evidence 1 is missing its retained photo.',
    ],
    [
      "an earlier photo outside the item's folder",
      ({ addKnife, write, attach }) => {
        // The file exists and has a hash; only its folder, `C-1` instead of `_physical/ev-1`, is
        // wrong.
        addKnife();
        attach('photo', write('C-1/earlier.jpg'), HASH);
      },
      'evidence:1:retained:photo:earlier.jpg unmanaged_identity 1 ',
      'Backup cannot continue because retained custody media for EV-1 is outside its managed ownership directory.',
    ],
    [
      'an earlier photo that is a link',
      ({ addKnife, write, at, attach }) => {
        // The link's target is the current photo, which exists and is recorded, so it adds no
        // blocker. The link is refused although both it and its target lie in the item's folder.
        addKnife({ image_path: write(PHOTO) });
        attach('photo', at(PHOTO), HASH);
        symlinkSync(at(PHOTO), at(EARLIER));
        attach('photo', at(EARLIER), HASH);
      },
      'evidence:1:retained:photo:earlier.jpg unmanaged_identity 1 ',
      'Backup cannot continue because retained custody media for EV-1 is outside its managed ownership directory.',
    ],
    [
      'a photo that the history does not name',
      ({ addKnife, write, attach }) => {
        // The earlier photo is complete and passes. The current one gets its own reason instead of
        // `no_baseline`, because the history has a hash for another file of the item.
        addKnife({ image_path: write(PHOTO) });
        attach('photo', write(EARLIER), HASH);
      },
      'evidence:1:photo unrecorded_current_file 1 ',
      'Custody photo for EV-1 is not named in its custody history, which records a SHA-256 for another file of this item.',
    ],
    [
      'a vehicle without an identity',
      ({ addFile, setVehicles, write }) => {
        // Both files exist and have hashes, so the absent `_qelEntityId` is the one thing that
        // stops the backup. The last row of this table sets it to `v`, and the item id then
        // contains that key.
        addFile();
        setVehicles({ photoOriginalPath: write('v.jpg'), photoOriginalHash: HASH });
      },
      'entity:vehicle:unidentified-1:photo unmanaged_identity 2 ',
      'Backup cannot continue because a vehicle photo in case C-1 has no managed entity ID.',
    ],
    [
      "a person's lost photo",
      ({ insert }) => insert('case_people', { photo_original_path: '/gone', photo_original_hash: HASH }),
      'entity:person:1:photo missing_file 3 QEL_BACKUP_ENTITY_PHOTO_MISSING',
      'Backup cannot continue because person photo 1 is missing its managed original.',
    ],
    [
      "a device's photo with an empty hash",
      ({ insert, write }) =>
        insert('case_alarms', { photo_original_path: write('d.jpg'), photo_original_hash: '' }),
      `entity:device:1:photo invalid_baseline 4 ${noHash}`,
      entityHash('device photo 1'),
    ],
    [
      "a vehicle's photo with an empty hash",
      ({ setVehicles, write }) =>
        setVehicles({ _qelEntityId: 'v', photoOriginalPath: write('v.jpg'), photoOriginalHash: '' }),
      `entity:vehicle:v:photo no_baseline 4 ${noHash}`,
      entityHash('vehicle photo v'),
    ],
  ];
  for (const [name, prepare, expected, message] of rows) {
    // The link test is picked out by its name, so renaming that row would also drop its skip.
    test(name, { skip: /is a link/.test(name) && noFileLinks }, () => {
      const workspace = openWorkspace();
      prepare(workspace);
      const found = workspace
        .collect()
        .blockers.map(({ itemId, blocker }) => [
          `${itemId} ${blocker?.reason} ${blocker?.phase} ${blocker?.code ?? ''}`,
          blocker?.message,
        ]);
      // Comparing the whole list also proves that the preparation causes no second blocker.
      assert.deepEqual(found, [[expected, message]]);
    });
  }
});

test('every blocker is reported, those of the lowest phase first', () => {
  const { addFile, addKnife, insert, at, collect } = openWorkspace();
  // The first row gets phase 4 for its lacking hash, the asset phase 3 for its lost photo, and the
  // knives phase 1. Items 2 and 3 share a phase and keep their order, since the sort is stable.
  addFile({ sha256_hash: null });
  insert('case_assets', { photo_original_path: '/gone' });
  for (const id of [2, 3]) addKnife({ image_path: at(`_physical/ev-${id}/lost.jpg`) });
  assert.deepEqual(
    listBackupBlockers(collect().items).map(({ itemId }) => itemId),
    ['evidence:2:photo', 'evidence:3:photo', 'entity:asset:1:photo', 'evidence:1:primary'],
  );
});

test('a file of another size is changed, unless its bytes are the recorded ones', () => {
  const { addFile, collect } = openWorkspace();
  // The three rows share one file of 9 bytes. The first records 5 bytes and a foreign hash, so it
  // is changed. The second records 5 bytes too, but its hash fits the content. The third has the
  // right size, so its foreign hash is never compared.
  addFile({ size_bytes: 5 });
  addFile({ size_bytes: 5, sha256_hash: sha256('C-1/a.txt') });
  addFile({ size_bytes: 'C-1/a.txt'.length });
  assert.deepEqual(
    collect({ provesSizes: true }).blockers.map(({ itemId, blocker }) => `${itemId} ${blocker?.reason}`),
    ['evidence:1:primary changed_file'],
  );
});

test('every earlier photo and attachment is found, wherever its item stands in the list', () => {
  const { addFile, addKnife, write, at, attach, collect } = openWorkspace();
  // Spaces around a hash and upper-case digits still make a valid baseline.
  addFile({ sha256_hash: ` ${HASH.toUpperCase()} ` });
  attach('photo', write('_physical/ev-1/old.jpg'), HASH);
  addKnife({ attachment_path: write('_physical/ev-2/Report.PDF'), attachment_hash: HASH.toUpperCase() });
  // The record names another root and another letter case than the row, yet it vouches for the
  // current attachment: no blocker and no separate retained attachment appear.
  attach('attachment', '/before/_physical/ev-2/report.pdf', HASH, 2);
  // Recorded under `/before`, but written below the present evidence root, where the inventory
  // finds it.
  attach('photo', '/before/_physical/ev-2/old.jpg', HASH, 2);
  write('_physical/ev-2/old.jpg');
  // A physical item with an existing file of its own does get a primary item, unlike item 2, which
  // has just an attachment.
  addKnife({ path: write('C-1/scan.pdf'), sha256_hash: HASH });

  const { items, blockers } = collect();
  assert.deepEqual(blockers, []);
  assert.deepEqual(
    items.map(({ itemId, filePath }) => [itemId, filePath]),
    [
      ['evidence:1:primary', at('C-1/a.txt')],
      ['evidence:1:retained:photo:old.jpg', at('_physical/ev-1/old.jpg')],
      ['evidence:2:attachment', at('_physical/ev-2/Report.PDF')],
      ['evidence:2:retained:photo:old.jpg', at('_physical/ev-2/old.jpg')],
      ['evidence:3:primary', at('C-1/scan.pdf')],
    ],
  );
});

test('a first baseline is offered only for a managed file of which no history has a hash', () => {
  // The folders name the case, the entity type and the entity key; the key 1 is the id of the
  // first person inserted.
  const FACE = 'C-1/_entity-photos/person/1/face.jpg';
  const person = { entityType: 'person', entityKey: 1 };
  const addPerson = ({ insert, write }: Workspace) =>
    insert('case_people', { photo_original_path: write(FACE) });
  // An empty third entry means `no_baseline` with neither offer nor mark. An evidence file gets
  // that: its message points to Verify instead.
  const rows: [string, (workspace: Workspace) => unknown, expected: string][] = [
    ['a file', ({ addFile }) => addFile({ sha256_hash: null }), ''],
    ['a photo', ({ addKnife, write }) => addKnife({ image_path: write(PHOTO) }), 'eligible'],
    ['an attachment', ({ addKnife, write }) => addKnife({ attachment_path: write(REPORT) }), 'eligible'],
    [
      'an earlier photo',
      ({ addKnife, write, attach }) => {
        // The history knows the photo but has no hash for it, so a first baseline contradicts
        // nothing.
        addKnife();
        attach('photo', write(EARLIER), null);
      },
      'eligible',
    ],
    [
      "another item's photo",
      ({ addKnife, write }) => addKnife({ image_path: write('_physical/ev-2/a') }),
      'unmanaged',
    ],
    [
      'a photo that is not where its row says',
      ({ addKnife, write }) => {
        // The reason is still `no_baseline` and not `missing_file`, so the photo is found in the
        // item's folder despite the row's path. No baseline is offered for a file found that way.
        write(PHOTO);
        addKnife({ image_path: '/before/photo.jpg' });
      },
      '',
    ],
    [
      'a photo with a history that cannot be read',
      ({ addKnife, write, audit }) => {
        addKnife({ image_path: write(PHOTO) });
        // The entry lacks the media type, path and hash that `attach` would give it. As it can't
        // be told what it recorded, the offer is withheld.
        audit('Custody', `${ATTACHED_MESSAGES.photo} Knife`, { evidenceId: 1 });
      },
      '',
    ],
    ["a person's photo", addPerson, 'eligible'],
    [
      'a photo outside the case',
      ({ insert, write }) => insert('case_people', { photo_original_path: write('C-2/face.jpg') }),
      'unmanaged',
    ],
    [
      'a photo of which an old row has a hash',
      (workspace) => {
        addPerson(workspace);
        // An entry without a path or a revision, just the entity and a hash, is enough to withhold
        // the offer.
        workspace.audit('Case', 'Person photo updated', { ...person, sha256: HASH });
      },
      '',
    ],
    [
      "a photo beside a row that doesn't name its entity",
      (workspace) => {
        addPerson(workspace);
        // The entry speaks of an asset, not a person, but without an entity in its meta it still
        // withholds the offer.
        workspace.audit('Case', 'Asset photo removed', {});
      },
      '',
    ],
    [
      'a photo whose move names its hash',
      (workspace) => {
        addPerson(workspace);
        // Only the root differs between the two paths; the part from the case folder on is the
        // same.
        const paths = { fromPath: join('/before', FACE), toPath: workspace.at(FACE) };
        const edge = { version: 1, caseId: 1, ...person, ...paths, sha256: HASH };
        workspace.audit('Storage', ENTITY_PHOTO_RELOCATION_MESSAGE, { entityPhotoRelocations: [edge] });
      },
      '',
    ],
    [
      'a photo whose predecessor had a hash',
      (workspace) => {
        addPerson(workspace);
        // The hash belongs to `old.jpg`, while the person's row names `face.jpg`. A hash of
        // another file doesn't stand against a first baseline for this one.
        const original = { originalPath: workspace.at('C-1/old.jpg'), originalHash: HASH };
        const identity = { caseId: 1, ...person };
        const entityPhotoRevision = {
          version: 1,
          recordedAt: isoNow(),
          identity,
          current: original,
          previous: null,
        };
        workspace.audit('Case', 'Person photo updated', { ...person, entityPhotoRevision });
      },
      'eligible',
    ],
  ];
  // The loop runs inside one test, so `name` goes into each assertion to tell which row failed.
  for (const [name, prepare, expected] of rows) {
    const workspace = openWorkspace();
    prepare(workspace);
    // Each preparation must yield exactly one item, or the flags read below could belong to
    // another file.
    const [item, ...others] = workspace.collect().items;
    assert.deepEqual(others, [], name);
    assert.equal(item?.blocker?.reason, 'no_baseline', name);
    const { firstObservedEligible, unmanaged } = item.blocker;
    // `eligible` is looked at first, so an item with both flags would show as eligible.
    assert.equal(firstObservedEligible ? 'eligible' : unmanaged ? 'unmanaged' : '', expected, name);
  }
});
