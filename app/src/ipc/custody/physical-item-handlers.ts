/*
 * Registers the channels that add a physical item, attach a photo or file to an item, and return
 * the photo as a data URI. The two attach channels share one factory: it checks the item, its case
 * and what the page last showed, opens the picker, and hands the chosen path to an intake function
 * that runs as a file job. The checks come before the picker, so a refused user isn't asked to
 * choose a file first. A cancel comes back as an answer, while other failures reject.
 */
import type { MediaRole } from '../../db/custody/baseline-records.ts';
import type { EvidenceKey } from '../../db/evidence/evidence-lookups.ts';
import type { EvidenceRow } from '../../db/evidence/evidence-statements.ts';
import type { QelDb } from '../../db/qel-db.ts';
import type { Untrusted } from '../../shared/channels/define.ts';
import { evidenceChannels } from '../../shared/channels/evidence.ts';
import type {
  AttachedMedia,
  CanceledAttachment,
  CustodyMediaAttachResult,
} from '../../shared/custody/custody-media.ts';
import { codeOf } from '../../shared/errors.ts';
import { entityRef, mutationResult } from '../../shared/mutation-result.ts';
import { REFRESH_HINTS } from '../../shared/refresh-hints.ts';
import { readId, readText, sentText } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import type { OpenDialog } from '../../shell/shell.ts';
import { assertFileJobAuthority, flagsOf, runIntakeOperation } from '../../utils/files/index.ts';
import type { Call } from '../access/call.ts';
import { readNumericKey } from '../evidence/evidence-handlers.ts';
import { ARCHIVED_REFUSAL } from '../evidence/intake/intake-handlers.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import {
  attachPhysicalEvidenceFile,
  attachPhysicalEvidencePhoto,
  type MediaRequest,
} from './evidence-media-intake.ts';
import { readPhysicalEvidenceImageDataUri } from './media-preview.ts';

type Needs = Pick<IpcHandlerContext, 'attach' | 'shell' | 'dataDir' | 'caseDb' | 'settings'>;

const PHOTO_PICKER: OpenDialog = {
  title: 'Attach Evidence Photo',
  buttonLabel: 'Attach Photo',
  choose: 'file',
  filters: [{ name: 'Images', extensions: ['jpg', 'jpeg', 'png', 'webp', 'gif', 'bmp'] }],
};
const FILE_PICKER: OpenDialog = {
  title: 'Attach File to Evidence Item',
  buttonLabel: 'Attach File',
  choose: 'file',
};

/** A cancel is an answer, because a rejection can't tell the page that temporary files remain. */
function answerIfCanceled(error: unknown): CanceledAttachment {
  // Errors other than a cancel pass through unchanged, so real failures still reject.
  if (codeOf(error) !== 'FILE_JOB_CANCELED') throw error;
  const { cleanupIncomplete } = flagsOf(error);
  // Spreading a false or undefined value adds nothing, so the flag appears only when temporary
  // files remain.
  return { ok: false, canceled: true, ...(cleanupIncomplete && { cleanupIncomplete }) };
}

/** Without this, a colleague's photo would be replaced by a user who has never seen that there is one. */
function assertAsShown(db: QelDb, role: MediaRole, item: EvidenceRow, expected: unknown): void {
  const stored = role === 'photo' ? item.image_path : item.attachment_hash;
  // A request without expected skips the check. A stored null counts as an empty string: '' passes
  // for an item without a photo, but is refused once image_path is set.
  if (expected === undefined || readText(expected) === (stored ?? '')) return;
  throw db.changedMeanwhile(
    item.case_id,
    `The item has a new ${role === 'photo' ? 'photo' : 'supplemental file'} by now`,
    ({ meta }) => meta.evidenceId === item.id && meta.mediaType === role,
  );
}

/** Adding a physical item, and an item's photo and attached file. */
export function registerPhysicalItemHandlers({ attach, shell, dataDir, caseDb, settings }: Needs): void {
  // The outer call fixes the job type, the picker and the intake function, and the function it
  // returns is the channel's handler. The job type also decides whether the photo or the
  // attachment is compared with what the page showed.
  const attachChosenFile =
    <Attached extends AttachedMedia>(
      type: 'custodyPhotoIntake' | 'custodyFileIntake',
      picker: OpenDialog,
      takeIn: (request: MediaRequest) => Promise<Attached>,
    ) =>
    async (
      given: Untrusted<EvidenceKey & { operationId: string; expected: string }>,
      call: Call,
    ): Promise<CustodyMediaAttachResult<Attached>> => {
      const db = caseDb.ensureDb();
      // The lookup takes the case as well as the item, so an item of another case is refused
      // before the picker opens.
      const existing = db.requireEvidenceInCase(readNumericKey(given));
      db.assertCaseMutable(existing.case_id);
      assertAsShown(db, type === 'custodyPhotoIntake' ? 'photo' : 'attachment', existing, given.expected);
      const [sourcePath] = (await shell.dialogs.showOpenDialog(picker, call.request.window)).filePaths;
      // A closed picker gives an empty list, so sourcePath is undefined and no job is started.
      if (!sourcePath) return { ok: false, canceled: true };
      assertFileJobAuthority(); // The session may have ended, and the database closed, while the picker was open.
      const operationId = readText(given.operationId);
      const evidenceRoot = settings.getConfiguredEvidenceRoot();
      // existing is still the row read before the picker opened. The catch covers the job alone,
      // so the refusals above reach the page as rejections.
      return runIntakeOperation(
        type,
        (operation) =>
          takeIn({ db, dataDir, evidenceRoot, existing, sourcePath, call, operation, operationId }),
        { operationId },
      ).catch(answerIfCanceled);
    };

  attach(evidenceChannels, {
    'evidence:addPhysicalItem'(given, { actor }) {
      const caseId = readId(given.caseId);
      if (!caseId) throw new Error('Invalid caseId');
      const db = caseDb.ensureDb();
      db.assertCaseWritable(caseId, ARCHIVED_REFUSAL);
      // The trimmed description becomes both the original and the stored name, as a physical item
      // has no file to take them from.
      const description = readText(given.description);
      if (!description) throw new Error('Description is required');
      const evidenceId = db.addPhysicalEvidence(caseId, {
        originalName: description,
        storedName: description,
        category: readText(given.category),
        condition: sentText(given.condition),
        notes: sentText(given.notes) ?? '',
        eventAt: isoNow(),
        actor,
      });
      const created = [entityRef('evidence', evidenceId, { caseId })];
      return mutationResult({ created, refreshHints: REFRESH_HINTS.evidence, evidenceId });
    },

    'evidence:attachImage': attachChosenFile('custodyPhotoIntake', PHOTO_PICKER, attachPhysicalEvidencePhoto),
    'evidence:attachFile': attachChosenFile('custodyFileIntake', FILE_PICKER, attachPhysicalEvidenceFile),

    'evidence:getImageDataUri'({ evidenceId }) {
      const row = caseDb.ensureDb().getEvidenceAccessRow({ caseId: 0, evidenceId: readId(evidenceId) });
      // An unknown item and an item without a photo get the same answer.
      return row?.image_path ? readPhysicalEvidenceImageDataUri(row, dataDir) : { ok: false };
    },
  });
}
