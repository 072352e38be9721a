/*
 * Builds the HTML of a session summary from hand-made records, prints it to PDF and searches the
 * text that comes out. One test takes the empty session as it stands; the other spreads over it
 * with one record more than the lists show, and then with a CSV whose count is wrong.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { VerifiedReconMapClip } from '../../app/src/ipc/recon/map-clips.ts';
import { buildReconSessionSummaryHtml, type ReconSummary } from '../../app/src/ipc/recon/session-summary.ts';
import type { ReconClip, ReconSource } from '../../app/src/shared/recon/recon-records.ts';
import { HOSTILE_NAMES, openPrinter, readPdfText } from '../reports/printed-pdf.ts';

/**
 * Holds a part of the record and is therefore cast by way of unknown. What is given comes last and
 * overrides the defaults.
 */
const source = (id: number, given: Partial<ReconSource> = {}) =>
  ({
    id,
    sourceName: `Log ${id}`,
    category: 'access',
    eventCount: 1204,
    fileSize: 2048,
    fileHash: 'ab'.repeat(32),
    timeOffsetSeconds: 0,
    parseWarnings: [],
    ...given,
  }) as unknown as ReconSource;

/**
 * The empty session from which both tests start. Its counts must fit together, as the second test
 * replaces just some of them.
 */
const SUMMARY: ReconSummary = {
  caseInfo: {
    caseNo: 'C-1',
    title: 'Warehouse',
    investigator: 'Ana Lee',
    classificationLabel: 'CONFIDENTIAL',
  },
  session: {
    id: 1,
    caseId: 1,
    title: 'Night round',
    notes: 'First line\nSecond line',
    incidentStart: '2024-01-15T14:30:00.000Z',
    incidentEnd: null,
    viewStateJson: null,
    createdAt: '',
    updatedAt: '',
  },
  sources: [],
  clips: [],
  mapClips: [],
  events: {
    total: 0,
    included: 0,
    excluded: 0,
    conflicts: 0,
    corrected: 0,
    reviewNotes: 0,
    missingTime: 0,
    categories: [],
  },
  actor: 'Ana',
  generatedAt: new Date(2024, 0, 16, 9, 5),
  eventsCsv: null,
};

test('an empty session says so, and where the rest is', async (t) => {
  const { printHtml } = openPrinter(t);
  const text = readPdfText(await printHtml(buildReconSessionSummaryHtml(SUMMARY), { landscape: true }));
  for (const part of [
    /0 sources - 0 video clips - 0 map clips - 0 events included/,
    /No reconstructed events\./,
    /No source files\./,
    /none recorded/i,
    /through Full Case Export/,
  ]) {
    assert.match(text, part);
  }
});

test('a long session shows its first records and the file with all events', async (t) => {
  const { printHtml } = openPrinter(t);
  // Its length is 3,723 seconds, which is 1 hour, 2 minutes and 3 seconds and must be printed as
  // 1:02:03; the start and end are as far apart.
  const clip = {
    id: 1,
    label: HOSTILE_NAMES[0],
    notes: 'Over the gate',
    durationMs: 3_723_000,
    clipStartAt: '2024-01-15T14:30:00.000Z',
    clipEndAt: '2024-01-15T15:32:03.000Z',
    isPinned: true,
    fileHash: 'abc',
  } as unknown as ReconClip;
  const mapClip = {
    ...clip,
    workspaceName: HOSTILE_NAMES[1],
    mapArtifactId: '0f8fad5b-d9cb-469f-a165-70867728950e',
    snapshot: { sha256: 'ef'.repeat(32), displayGeometry: { reason: 'Unknown geometry.' } },
  } as unknown as VerifiedReconMapClip;
  // One more than the list shows: 100 are printed, and the last is covered by the line about 1
  // additional record.
  const sources = Array.from({ length: 101 }, (_none, index) => source(index + 1));
  // The offset, the warnings and the odd names go into the first source, as one beyond the limit
  // would not be printed.
  sources[0] = source(1, {
    timeOffsetSeconds: 30,
    parseWarnings: ['a', 'b'],
    sourceName: HOSTILE_NAMES.join(' '),
  });
  // Again one too many, here beyond 20. The counts add up: 21 times 1,204 is 25,284, the total
  // given below.
  const categories = Array.from({ length: 21 }, (_none, index) => ({ label: `Kind ${index}`, count: 1204 }));
  const events = { ...SUMMARY.events, total: 25_284, included: 25_284, categories };
  const eventsCsv = { filename: 'Night_Events.csv', sha256: 'cd'.repeat(32), eventCount: 25_284 };
  const summary = { ...SUMMARY, sources, clips: [clip], mapClips: [mapClip], events, eventsCsv };
  const pdf = await printHtml(buildReconSessionSummaryHtml(summary), { landscape: true });
  const text = readPdfText(pdf);
  for (const part of [
    /25,284 events in Night_Events\.csv/,
    /All events are counted, also those that Trim Time hides\./,
    /1 additional category is represented in the companion CSV\./,
    /1 additional record is listed in the package metadata\./,
    /\+30s\s+2 parse warnings/,
    /1:02:03\s+Pinned/,
    /MISSING/,
    /Incident Map Clips \(1\)/i,
    /Unknown geometry\./,
  ]) {
    assert.match(text, part);
  }
  // The file now claims 1 event where the summary includes 25,284. The builder must throw before
  // anything is printed, so that a summary never goes out beside a CSV that it contradicts.
  const off = { ...eventsCsv, eventCount: 1 };
  assert.throws(
    () => buildReconSessionSummaryHtml({ ...summary, eventsCsv: off }),
    /does not match its companion CSV/,
  );
});
