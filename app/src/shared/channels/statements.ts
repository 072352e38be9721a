import { ofCase, toCase } from './common-payloads.ts';
import { channel } from './define.ts';

const ofStatement = (statementId: number) => ({ statementId });
const toStatement = (statementId: number, payload?: object) => ({ statementId, payload });

export const statementChannels = {
  statementList: channel('statement:list', 'viewer', ofCase),
  statementGet: channel('statement:get', 'viewer', ofStatement),
  statementCreateDraft: channel('statement:createDraft', 'officer', toCase),
  statementUpdateDraft: channel('statement:updateDraft', 'officer', (statementId: number, patch: object) => ({
    statementId,
    patch,
  })),
  statementVoid: channel('statement:void', 'officer', toStatement),
  statementFinalize: channel(
    'statement:finalize',
    'officer',
    (statementId: number, expectedEditVersion: number, actor?: string) => ({
      statementId,
      expectedEditVersion,
      actor,
    }),
  ),
  statementCreateAmendment: channel('statement:createAmendment', 'officer', toStatement),
  statementAttachOriginal: channel('statement:attachOriginal', 'officer', toCase),
  statementAttachWetSignedCopy: channel(
    'statement:attachWetSignedCopy',
    'officer',
    (statementId: number, signedAt: string, actor?: string) => ({ statementId, signedAt, actor }),
  ),
  statementExportPdf: channel('statement:exportPdf', 'officer', ofStatement),
} as const;
