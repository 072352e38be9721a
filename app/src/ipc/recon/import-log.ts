/*
 * Takes one log that the user chooses into a session and stores it as a source with guessed
 * columns. The file is copied, a worker surveys the copy, and only a copy with a usable survey is
 * registered, together with the audit entry of a template that was applied. The survey and its
 * possible error pass from the accept callback to the later steps through variables of the
 * enclosing function. How the dates are ordered is settled at registration, and that also decides
 * whether the page may parse at once. Causes that can be put in words for the user become
 * refusals, and other errors are thrown.
 */
import { basename, dirname } from 'node:path';
import { supportedReconExtensions } from '../../media/recon-file-types.ts';
import { codeOf, messageOf } from '../../shared/errors.ts';
import { provenDateOrder } from '../../shared/recon/date-order.ts';
import type {
  DateOrderInference,
  ReconCanceled,
  ReconRefusal,
  ReconSourceImportResult,
} from '../../shared/recon/recon-answers.ts';
import type { DateOrder } from '../../shared/recon/recon-records.ts';
import type { ReconSourceCategory } from '../../shared/recon/source-categories.ts';
import { type PickedPath, removeDirIfExists, takeInOriginal } from '../../utils/files/index.ts';
import type { Call } from '../access/call.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { resolveDialogOwnerWindow } from '../outputs/dialog-owner.ts';
import { buildHeaderSignatureHash } from './logs/column-mapping.ts';
import { LOG_REFUSED, logRefused } from './logs/log-refusal.ts';
import { assertLogSize } from './logs/read-log.ts';
import type { LogSurvey } from './logs/survey-log.ts';
import type { GuessedColumns } from './recon-jobs.ts';
import {
  assertLocalReconPath,
  plainReconFileFailure,
  type ReconAuthority,
  reconAuthority,
} from './recon-originals.ts';
import type { ReconWorkers } from './recon-workers.ts';
import { ownTimeZone, timeZonesToChoose } from './time-zones.ts';

export type LogContext = Pick<IpcHandlerContext, 'caseDb' | 'dataDir' | 'shell'> & {
  readonly workers: ReconWorkers;
};

interface Import {
  readonly sessionId: number;
  readonly category: ReconSourceCategory;
}

type Survey = LogSurvey<GuessedColumns>;

export const refusalOf = (reason: string): ReconRefusal => ({ ok: false, reason });

/** Lets the user choose a log, takes it in, and guesses what its columns hold. It has no events yet. */
export async function importReconSource(
  context: LogContext,
  call: Call,
  { sessionId, category }: Import,
): Promise<ReconSourceImportResult | ReconCanceled | ReconRefusal> {
  const authority = reconAuthority(context, call, sessionId);
  const chosen = await chooseLog(context, call, category);
  if (!chosen) return { ok: false, canceled: true };
  // Throws for an unsupported type of file, so that case reaches the caller as an error and not as
  // a refusal.
  const path = assertLocalReconPath('source', chosen);
  try {
    // Tested before the copy is made, so an oversized log is turned away without taking up space.
    assertLogSize(path);
  } catch (error) {
    return refusalOf(`Could not read file: ${messageOf(error)}`);
  }

  // Both are set in accept, which itself can answer only yes or no.
  let survey: Survey | undefined;
  let fault: unknown;
  const finalPath = authority.pathFor(path, 'source');
  const outcome = await takeInOriginal({
    ...authority,
    kind: 'recon-original',
    source: { path },
    finalPath,
    /** The copy is read, since the user's file may change meanwhile. */
    async accept({ candidatePath }) {
      // The error is kept, not thrown. The copy then counts as declined, and the cause is still at
      // hand when the reason is worded.
      try {
        survey = await surveyNewLog(context, authority, { path: candidatePath, category });
      } catch (error) {
        fault = error;
      }
      return survey !== undefined;
    },
    // The cast relies on accept, which says yes only when there is a survey.
    register: (original) =>
      register(authority, { ...original, importedFrom: path, sessionId, category }, survey as Survey),
    receiptId: ({ sourceId }) => `recon-source:${sourceId}`,
  });

  if (outcome.status === 'registered') {
    return { ...outcome.result, ...(outcome.cleanupIncomplete && { cleanupIncomplete: true }) };
  }
  if (!outcome.cleanupIncomplete) await removeDirIfExists(dirname(finalPath));
  // The survey's error goes first, since the outcome of a declined copy may carry none of its own.
  const error = fault ?? ('error' in outcome ? outcome.error : undefined);
  // A refused log brings a sentence meant for the user, and known file errors are reworded. If
  // neither gives a reason, the error is thrown.
  const reason =
    codeOf(error) === LOG_REFUSED ? messageOf(error) : plainReconFileFailure(error, { sessionId });
  if (reason) return refusalOf(reason);
  throw error;
}

async function chooseLog(
  { shell }: LogContext,
  { request }: Call,
  category: string,
): Promise<PickedPath | undefined> {
  // The category "access" gives the title "Import Access Log".
  const picker = {
    title: `Import ${category[0]?.toUpperCase()}${category.slice(1)} Log`,
    choose: 'file',
    filters: [{ name: 'CSV Files', extensions: supportedReconExtensions('source') }],
  } as const;
  const owner = resolveDialogOwnerWindow(shell, request);
  // A dialog closed without a choice gives an empty list, so the result is undefined and counts as
  // canceled.
  return (await shell.dialogs.showOpenDialog(picker, owner)).filePaths[0];
}

async function surveyNewLog(
  { workers }: LogContext,
  { db }: ReconAuthority,
  { path, category }: { readonly path: string; readonly category: string },
): Promise<Survey> {
  const templates = db.listMappingTemplates();
  // Times that name no zone are surveyed in this computer's zone. The user can still choose
  // another one for the parse.
  const survey = await workers.withWorker((worker) =>
    worker.run('surveyLog', { path, sha256: null, category, templates, timeZone: ownTimeZone() }),
  );
  // Also keeps register from dividing by zero when it averages the confidence over the headers.
  if (!survey.headers.length) throw logRefused('File appears to be empty.');
  return survey;
}

/**
 * Here path is the stored copy, and importedFrom the user's own file.
 */
interface NewLog extends Import {
  readonly path: string;
  readonly sizeBytes: number;
  readonly sha256: string;
  readonly importedFrom: string;
}

/** Runs in the registration's transaction. */
function register(
  { db, caseId, assertCurrent }: ReconAuthority,
  log: NewLog,
  { headers, preview, rowCount, mapping, dateOrderInference, firstTime }: Survey,
): ReconSourceImportResult {
  const { sessionId, category } = log;
  // Asked again because the survey took time, and the permission may have ended meanwhile.
  const { actor } = assertCurrent();
  const { mappedHeaders, confidence, template, isExactTemplate } = mapping;
  // A template that fits only in part is not applied. Its name is merely offered as
  // prefillTemplate.
  const autoTemplate = isExactTemplate ? template : null;
  // The template of another device tells nothing of this one's dates.
  const order = decideDateOrder(autoTemplate?.dateOrder ?? 'auto', dateOrderInference);
  // Their sum is divided by the number of headers, so a column without a certainty counts as zero:
  // 1 and 0.5 in a log of four columns give 0.375.
  const certainties = Object.values(confidence);
  const sourceId = db.addReconSource(
    sessionId,
    {
      category,
      sourceName: basename(log.importedFrom),
      filePath: log.path,
      fileSize: log.sizeBytes,
      fileHash: log.sha256,
      rowCount,
      originalHeaders: headers,
      mappedHeaders,
      dateOrder: order.dateOrder,
      templateName: autoTemplate?.name ?? null,
      mappingConfidence: certainties.reduce((sum, one) => sum + one, 0) / headers.length,
      importedFrom: log.importedFrom,
    },
    actor,
  );
  // The mapping was applied without asking anyone, so the audit log records which template it came
  // from and for which headers.
  if (autoTemplate) {
    db.addLog({
      level: 'Audit',
      category: 'Case',
      caseId,
      actor,
      message: 'Timeline Reconstruction mapping template auto-applied',
      meta: {
        sessionId,
        sourceId,
        templateId: autoTemplate.id,
        templateName: autoTemplate.name,
        dateOrder: order.dateOrder,
        headerSignatureSha256: buildHeaderSignatureHash(headers),
        reason: 'exact_header_match',
      },
    });
  }
  // autoParse needs both an exact template and a settled date order. If the dates contradict the
  // template, its mapping is still filled in, but the user is asked first.
  return {
    ok: true,
    sourceId,
    headers,
    mapping: mappedHeaders,
    confidence,
    preview,
    ...order,
    dateOrderInference,
    firstTime,
    timeZones: timeZonesToChoose(db, sessionId),
    autoTemplate: autoTemplate?.name ?? null,
    autoParse: autoTemplate !== null && !order.dateOrderRequired,
    prefillTemplate: autoTemplate ? null : (template?.name ?? null),
    category,
    categoryAdjustedFrom: null,
  };
}

/** The order with which the log is stored, and whether the user must choose one. */
function decideDateOrder(
  ofTemplate: DateOrder,
  inferred: DateOrderInference,
): { readonly dateOrder: DateOrder; readonly dateOrderRequired: boolean } {
  const isProven = inferred === 'dmy' || inferred === 'mdy';
  // The log's own dates outweigh the template. A template with dmy is contradicted by 04/25/2024,
  // which proves mdy, and by a log that mixes both orders. An ambiguous log contradicts nothing.
  const isContradicted =
    ofTemplate !== 'auto' && (inferred === 'conflict' || (isProven && inferred !== ofTemplate));
  if (isContradicted) return { dateOrder: 'auto', dateOrderRequired: true };
  const dateOrder = provenDateOrder(ofTemplate, inferred);
  // The template's order answers an ambiguous log: 03/04/2024 with dmy needs no question. Without
  // such an order the result stays "auto", and the user must choose.
  return { dateOrder, dateOrderRequired: dateOrder === 'auto' && asksForOrder(inferred) };
}

/** Whether dates like 03/04/2024 can't be read without the user. */
export const asksForOrder = (inferred: DateOrderInference): boolean =>
  inferred === 'ambiguous' || inferred === 'conflict';
