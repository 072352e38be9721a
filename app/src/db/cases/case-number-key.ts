/**
 * A case number as SQL can compare it: trimmed and in lower case. SQLite folds only ASCII letters, so a number with
 * any other letter gives ''. `idx_cases_number_key` stores the value; if you change it, give the index a new name.
 */
export const CASE_NUMBER_KEY = `CASE WHEN length(CAST(case_no AS BLOB)) > length(case_no) THEN ''
  ELSE lower(trim(case_no, char(9, 10, 11, 12, 13, 32))) END`;
