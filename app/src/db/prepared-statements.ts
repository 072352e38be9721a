/*
 * Compiles the SQL statements of six areas for one open database and joins them in a single frozen
 * object. The areas share one set of names: mergeMembers throws if two of them use the same one.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { prepareCaseStatements } from './cases/case-statements.ts';
import { preparePartyStatements } from './cases/party-statements.ts';
import { prepareEvidenceStatements } from './evidence/evidence-statements.ts';
import { prepareMapStatements } from './maps/map-statements.ts';
import { mergeMembers } from './merge-members.ts';
import { prepareReconStatements } from './recon/recon-statements.ts';
import { prepareWorkstreamStatements } from './workstream/workstream-statements.ts';

/** Every named statement, compiled once for an open database. */
export type Statements = ReturnType<typeof prepareStatements>;

/**
 * SQLite checks tables and columns when it compiles a statement, so the schema must be up to date
 * before this is called.
 */
export function prepareStatements(db: Database) {
  return Object.freeze(
    mergeMembers(
      prepareCaseStatements(db),
      preparePartyStatements(db),
      prepareMapStatements(db),
      prepareEvidenceStatements(db),
      prepareWorkstreamStatements(db),
      prepareReconStatements(db),
    ),
  );
}
