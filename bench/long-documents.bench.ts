/*
 * Checks that printing a long document costs about as much per page as printing a short one, and
 * that the print browser's memory stays bounded. A timeline and a report are built from invented
 * data for 1,000 and for 20,000 files, and all of them go through one printer. `print` takes the
 * time, counts the pages with `pdfinfo` and samples memory from `/proc`, so the run needs Linux
 * and that tool.
 */
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { buildAuditTimelineHtml } from '../app/src/ipc/reports/audit-timeline-pdf-builder.ts';
import { buildReportHtml } from '../app/src/ipc/reports/case-report/report-export-builders.ts';
import type { ReportBundle } from '../app/src/ipc/reports/case-report/report-types.ts';
import { buildStandardPdfFooterTemplate } from '../app/src/ipc/reports/export-style.ts';
import type { ReportOriginalCheck } from '../app/src/shared/outputs/original-check.ts';
import type { Html } from '../app/src/shared/reports/html.ts';
import { openPrinter } from '../tests/reports/printed-pdf.ts';
import { report, timed } from './measure.ts';

const TS = '2026-03-05T14:03:09.000Z';
const HASH = '0123456789abcdef'.repeat(4);
const ends: (() => unknown)[] = [];
const printer = openPrinter({ after: (end: unknown) => ends.push(end as () => unknown) });

/**
 * One entry per minute from `TS` on: the entry with index 60 is stamped 15:03:09.
 */
const logsOf = (count: number) =>
  Array.from({ length: count }, (_, index) => ({
    id: index + 1,
    ts: new Date(Date.parse(TS) + index * 60_000).toISOString(),
    level: 'Audit',
    category: 'Evidence',
    actor: 'Ana',
    message: `Evidence added: camera-${index}.jpg`,
    meta_json: JSON.stringify({ fileName: `camera-${index}.jpg`, sha256: HASH }),
  }));

const timelineOf = (files: number): Html =>
  buildAuditTimelineHtml({ case: { caseNo: 'C-1', title: 'Large' }, logs: logsOf(files) });

/**
 * Files, checks and log entries are all built from the same count and index, so they agree with
 * each other. Index 4 gives `camera-4.jpg.txt` the evidence id 5 and the check
 * `evidence:5:primary`, with the same hash on both sides.
 */
function reportOf(count: number): Html {
  const names = Array.from({ length: count }, (_, index) => `camera-${index}.jpg.txt`);
  const files = names.map((filename, index) => ({
    evidenceId: index + 1,
    filename,
    relativePath: `Files/${filename}`,
    sizeBytes: 1000,
    sha256: HASH,
    baselineSha256: HASH,
    integrityStatus: 'match' as const,
  }));
  const originalChecks = names.map(
    (displayName, index) =>
      ({
        artifactId: `evidence:${index + 1}:primary`,
        caseId: 1,
        revisionId: null,
        role: 'primary',
        displayName,
        baselineHash: HASH,
        baselineOrigin: 'verified_intake',
        baselineStatus: 'valid',
        observedHash: HASH,
        observedSize: 1000,
        readOutcome: 'read',
        comparison: 'match',
        derivativeOutcome: 'not_requested',
        reasonCode: 'read_read',
        startedAt: TS,
        completedAt: TS,
      }) as unknown as ReportOriginalCheck,
  );
  // The cast switches off type checking for this object, so a field added to `ReportBundle` has to
  // be added here by hand.
  const bundle = {
    case: {
      id: 1,
      caseNo: 'C-1',
      title: 'Large',
      investigator: 'Ana',
      classificationCode: '',
      locationCode: '',
      description: '',
      openedAt: TS,
      closedAt: '',
      incidentStartAt: '',
      incidentEndAt: '',
      reportedAt: '',
      refs: {},
      lossImpact: {},
      assets: [],
      people: [],
      alarms: [],
      places: [],
      vehicles: [],
      orgs: [],
      tags: [],
    },
    notes: { intake: '', investigation: '', conclusion: '' },
    tasks: [],
    findings: [],
    comments: [],
    evidence: [],
    logs: logsOf(count),
  } as unknown as ReportBundle;
  return buildReportHtml(bundle, files, {
    standalone: true,
    originalPolicy: 'warning_report',
    originalChecks,
  });
}

/** Megabytes that the processes below this one use. */
function browserMemory(): number {
  const parents = new Map<number, number>();
  const sizes = new Map<number, number>();
  for (const name of readdirSync('/proc')) {
    if (!/^\d+$/.test(name)) continue;
    // A process may end between the listing and this read, which then throws. Such a process is
    // left out.
    try {
      const status = readFileSync(`/proc/${name}/status`, 'utf8');
      parents.set(Number(name), Number(/^PPid:\s*(\d+)/m.exec(status)?.[1]));
      // `RssAnon` leaves out pages mapped from files, so program code that several browser
      // processes share isn't counted once for each. The value is in kB, and a process without the
      // line counts as 0.
      sizes.set(Number(name), Number(/^RssAnon:\s*(\d+)/m.exec(status)?.[1] ?? 0) / 1024);
    } catch {}
  }
  // Climbs from parent to parent until it meets this process, which makes the browser's
  // grandchildren count too. It gives up at a parent that is 0, not a number or not in the map.
  const isBelow = (id: number): boolean => {
    const parent = parents.get(id);
    return !!parent && (parent === process.pid || isBelow(parent));
  };
  return [...sizes].reduce((sum, [id, size]) => (isBelow(id) ? sum + size : sum), 0);
}

async function print(document: Html) {
  let memory = 0;
  // Keeps the largest of the samples taken every 250 ms. A peak between two samples goes unseen.
  const watch = setInterval(() => (memory = Math.max(memory, browserMemory())), 250);
  // Assigned inside the timed work, which can't return it.
  let pdf: Buffer = Buffer.alloc(0);
  const time = await timed(async () => {
    pdf = await printer.printHtml(document, {
      footerTemplate: buildStandardPdfFooterTemplate({ left: 'C-1', right: 'Internal' }),
      isTagged: false,
    });
  });
  clearInterval(watch);
  const info = execFileSync('pdfinfo', ['-'], { input: pdf }).toString();
  // Without a page count this is NaN, and so is the time per page. `report` treats NaN as over the
  // limit, so the run fails instead of passing unnoticed.
  const pageCount = Number(/^Pages:\s*(\d+)/m.exec(info)?.[1]);
  return { timePerPage: time / pageCount, pageCount, memory };
}

for (const [name, build] of [
  ['timeline', timelineOf],
  ['report', reportOf],
] as const) {
  const short = await print(build(1000));
  const long = await print(build(20_000));
  const meaning = `times that of 1,000 files (${long.timePerPage.toFixed(0)} ms, ${long.pageCount} pages)`;
  // Dividing the times per page cancels the machine's speed: 12 ms in the long document against 10
  // ms in the short one gives 1.2, within the limit of 1.3.
  report(`a page of the ${name} of 20,000 files`, long.timePerPage / short.timePerPage, 1.3, meaning);
  report(`the ${name} of 20,000 files`, long.memory, 2000, 'MB of memory in the print browser, at most');
}
for (const end of ends) await end();
