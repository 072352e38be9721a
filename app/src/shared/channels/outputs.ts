/*
 * Declares the calls that export chosen evidence as a ZIP and reveal an exported file, each with
 * the role it needs and its answer's type.
 */
import type { CancelledExport, SelectedEvidenceZip } from '../outputs/zip-exports.ts';
import { answers, channel } from './define.ts';
import type { Outcome } from './outcome.ts';

/**
 * `options` doesn't travel as an object: just its `operationId` is lifted into the payload,
 * undefined without options.
 */
export const outputChannels = {
  evidenceExportSelected: channel(
    'evidence:exportSelected',
    'investigator',
    (
      caseId: number,
      evidenceIds: readonly number[],
      useFolderStructure: boolean,
      actor?: string,
      options?: { readonly operationId?: string },
    ) => ({ caseId, evidenceIds, useFolderStructure, actor, operationId: options?.operationId }),
    answers<SelectedEvidenceZip | CancelledExport>(),
  ),
  exportsReveal: channel(
    'exports:reveal',
    'investigator',
    (filePath: string) => ({ filePath }),
    answers<Outcome>(),
  ),
} as const;
