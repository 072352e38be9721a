/*
 * Works out the one classification marking for a document that draws on several cases, and writes
 * it into the HTML. The codes of the wanted cases turn into labels, equal labels fall together,
 * and what remains decides between that label and a fixed text for mixed ones.
 */
import type { QelDb } from '../../db/qel-db.ts';
import { html } from '../../shared/reports/html.ts';
import { REPORT_CLASSIFICATION_SLOT } from '../../shared/reports/page-report.ts';
import { readId, readText } from '../../shared/values/read.ts';
import { type ClassificationDisplay, DEFAULT_CLASSIFICATION } from './report-export-primitives.ts';

export const MULTIPLE_CLASSIFICATIONS = 'MULTIPLE CLASSIFICATIONS';

interface Scope {
  readonly db: Pick<QelDb, 'listCases'>;
  /** Anything but a list means every case: the marking may be too broad, but never too narrow. */
  readonly caseIds?: unknown;
  readonly getClassificationDisplay: (code: string) => ClassificationDisplay;
}

export function resolveScopeClassificationLabel(labels: readonly unknown[]): string {
  // Blank labels drop out and equal ones count once, so two codes that share a label are not
  // mixed. No label at all gives the default.
  const [first = DEFAULT_CLASSIFICATION, ...others] = new Set(labels.map(readText).filter(Boolean));
  return others.length ? MULTIPLE_CLASSIFICATIONS : first;
}

/** The marking of a document that is drawn from several cases, archived ones included. */
export function resolveCaseScopeClassification({ db, caseIds, getClassificationDisplay }: Scope): string {
  // An empty list matches no case and ends at the default label.
  const wanted = Array.isArray(caseIds) ? new Set(caseIds.map(readId)) : null;
  const cases = db.listCases({ includeArchived: true }).filter(({ id }) => wanted?.has(id) ?? true);
  const codes = new Set(cases.map(({ classificationCode }) => classificationCode));
  return resolveScopeClassificationLabel([...codes].map((code) => getClassificationDisplay(code).label));
}

export function injectReportClassification(document: string, label: string): string {
  // Splitting and joining fills each slot and takes a `$` in the label literally, which a
  // replacement string would not.
  const marking = html`<div class="hdr-classification">${label}</div>`;
  return document.split(REPORT_CLASSIFICATION_SLOT).join(String(marking));
}
