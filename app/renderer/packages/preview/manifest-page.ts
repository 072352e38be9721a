/*
 * Builds the last pages of the preview: what the file manifest will hold, the notice shown in its
 * place when manifests are turned off, and the activity log. The caller picks one of the two
 * manifest builders; all of them are pure functions of their arguments. Log rows get their colour
 * and label from two separate judgements in the preview's label helpers.
 */
import type { EvidenceItem } from '../../../src/shared/cases/evidence-item.ts';
import { QelTimeFormat } from '../../../src/shared/time-format.ts';
import type { LogRow } from '../../../src/shared/workstream/audit-timeline.ts';
import { make } from '../../page/elements.ts';
import { cell, eyebrow, moreLine, mutedLine, type Part, section, table, toned } from './page-parts.ts';
import { cocBadgeCls, cocBadgeLabel, isDigital, nameOf } from './preview-labels.ts';

const MAX_MANIFEST_ROWS = 15;
/**
 * Rows beyond this are left out without a count; the heading's hint sends the reader to the full
 * history instead.
 */
const MAX_LOG_ROWS = 40;
/**
 * The keys are the results of cocBadgeCls, so a new result there needs a tone here.
 */
const BADGE_TONES = { audit: 'tone-info', warn: 'tone-warning', info: 'tone-neutral' };

/**
 * Lists names only. Every row carries the same placeholder, even for an item that already has a
 * recorded hash, because the manifest's hashes are computed during the export.
 */
export function buildManifestPreview(evidence: readonly EvidenceItem[]): Part[] {
  const files = evidence.filter(isDigital);
  const row = (item: EvidenceItem) =>
    make(
      'tr',
      {},
      cell('mono', toned('tone-success', 'run export to generate')),
      cell('mono exp-wide', nameOf(item)),
    );
  return [
    eyebrow('shield-halved', 'File Manifest & SHA-256 Hashes'),
    section(
      { symbol: 'hashtag', title: 'SHA-256 Hashes' },
      make(
        'p',
        {},
        'Hashes are computed at export time. Click ',
        make('strong', {}, 'Generate Package'),
        ' to write the SHA-256 manifest.',
      ),
      files.length
        ? table(['SHA-256', 'File'], files.slice(0, MAX_MANIFEST_ROWS).map(row))
        : mutedLine('No digital evidence files. Hashes will appear after export.'),
      moreLine(files, MAX_MANIFEST_ROWS, 'files'),
    ),
  ];
}

export const buildDisabledManifest = (): Part[] => [
  eyebrow('shield-halved', 'File Manifest & Chain of Custody'),
  section(
    { symbol: 'hashtag', title: 'SHA-256 Manifest Disabled' },
    make('p', {}, 'Manifest output is currently turned off for this export profile.'),
    make(
      'p',
      { class: 'muted' },
      'SHA-256 manifest generation is disabled in ',
      make('strong', {}, 'Storage Settings'),
      '. This export will still include file hashes in the evidence inventory, but it will not write ',
      make('code', { class: 'mono' }, 'Manifest/manifest.json'),
      ' or ',
      make('code', { class: 'mono' }, 'Manifest/manifest.txt'),
      '.',
    ),
  ),
];

/**
 * Takes the first rows as given and doesn't sort, so the list must arrive with the newest entry
 * first for the hint to hold.
 */
export const buildActivityLog = (logs: readonly LogRow[]): HTMLElement =>
  section(
    {
      symbol: 'link',
      title: 'Case Activity Log',
      hint: '— newest of the last 30 days; full history in Audit Timeline',
    },
    logs.length
      ? table(['Timestamp', 'Event', 'User'], logs.slice(0, MAX_LOG_ROWS).map(logRow))
      : mutedLine('No activity in the last 30 days.'),
  );

function logRow({ ts, level, category, message, actor }: LogRow): HTMLElement {
  // A missing message becomes empty text, so that the word "null" or "undefined" can't get into
  // the text that is judged below.
  const text = message ?? '';
  // The level has to come first, because cocBadgeCls looks for "warning" or "error" at the start.
  // "Error … Finding added" is thus a warning, though "finding" alone would make it an audit row.
  const badgeClass = cocBadgeCls(`${level} ${category} ${text}`);
  const badge = make('span', { class: 'chip' }, cocBadgeLabel(level, text));
  return make(
    'tr',
    { class: `${BADGE_TONES[badgeClass]}${badgeClass === 'info' ? '' : ' exp-tinted'}` },
    cell('muted', QelTimeFormat.formatLocalDateTime(ts, { fallback: '' }) || '—'),
    cell('exp-wide', make('div', { class: 'exp-event' }, badge, text)),
    cell('exp-actor', actor),
  );
}
