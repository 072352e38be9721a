import { channel } from './define.ts';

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
  ),
  exportsReveal: channel('exports:reveal', 'investigator', (filePath: string) => ({ filePath })),
} as const;
