import { LEGAL_HOLD } from '../../shared/evidence/flags.ts';

/** An SQL condition on a row of `evidence`. Finds the flag also in a list that is no valid JSON. */
export const IS_ON_LEGAL_HOLD = `instr(flags_json, '"${LEGAL_HOLD}"')`;

/** An SQL condition on a row of `cases`. Such a case can't be purged. */
export const HAS_FILE_ON_LEGAL_HOLD = `EXISTS (
  SELECT 1 FROM evidence WHERE case_id = cases.id AND ${IS_ON_LEGAL_HOLD})`;
