/*
 * Joins package records, the evidence library and case totals into one repository. All three parts
 * are built on the same unit of work, so a caller needs just one object.
 */
import { mergeMembers } from '../merge-members.ts';
import { createPackageRecords, type PackageRecords } from '../packages/package-records.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { type CaseTotals, createCaseTotals } from './case-totals.ts';
import { createEvidenceLibrary, type EvidenceLibrary } from './evidence-library.ts';

export interface PackageSearchRepository extends PackageRecords, EvidenceLibrary, CaseTotals {}

export const createPackageSearchRepository = (unit: CaseUnit): PackageSearchRepository =>
  mergeMembers(createPackageRecords(unit), createEvidenceLibrary(unit), createCaseTotals(unit));
