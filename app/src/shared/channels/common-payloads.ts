/** Payloads that channels of several areas send. */

export const ofCase = (caseId: number) => ({ caseId });

/** A new record for a case. */
export const toCase = (caseId: number, payload: object) => ({ caseId, payload });

export const ofEvidence = (caseId: number, evidenceId: number) => ({ caseId, evidenceId });
