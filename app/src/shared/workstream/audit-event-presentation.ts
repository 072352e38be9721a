/*
 * Picks the icon key for an audit row, trying the most specific source first. The timeline type
 * decides if it has an icon of its own; otherwise the keyword rules run over category and message,
 * and the level is the last resort, so every row gets a key.
 */
import { readRecord, readText } from '../values/read.ts';

const VISUAL_KEYS = Object.freeze([
  'evidence',
  'task',
  'finding',
  'comment',
  'package',
  'manual',
  'map',
  'recon',
  'note',
  'statement',
  'settings',
  'database',
  'case',
  'user',
  'security',
  'audit',
  'general',
] as const);

export type AuditVisualKey = (typeof VISUAL_KEYS)[number];

/**
 * `audit` and `general` are left out on purpose of the lookup: rows of these types go on to the
 * keyword rules.
 */
const PRIMARY_VISUALS: ReadonlyMap<string, AuditVisualKey> = new Map([
  ['evidence', 'evidence'],
  ['tasks', 'task'],
  ['findings', 'finding'],
  ['comments', 'comment'],
  ['packages', 'package'],
  ['manual', 'manual'],
]);

/** The first rule that matches "<category> <message>" wins. */
const KEYWORD_VISUALS: readonly (readonly [pattern: RegExp, key: AuditVisualKey])[] = [
  [/incident map| map |maps/, 'map'],
  [/recon|video clip/, 'recon'],
  [/(case|intake|investigation|conclusion) notes|note updated/, 'note'],
  [/statement/, 'statement'],
  [/settings|setting |configuration|preference/, 'settings'],
  [/database|backup|restore|encryption|maintenance|purge/, 'database'],
  [/authentication|signed in|signed out|login| user |account/, 'user'],
  [/integrity|security|hash|verification/, 'security'],
  [/case/, 'case'],
];

function getAuditEventVisual(row: unknown): AuditVisualKey {
  const { timeline_type, level, category, message } = readRecord(row);
  const type = readText(timeline_type).toLowerCase();
  // The joining space stays even without a category: "User added" becomes " user added", which `
  // user ` matches.
  const text = `${readText(category)} ${readText(message)}`.toLowerCase();
  const key = PRIMARY_VISUALS.get(type) ?? KEYWORD_VISUALS.find(([pattern]) => pattern.test(text))?.[1];
  return key ?? (type === 'audit' || readText(level).toLowerCase() === 'audit' ? 'audit' : 'general');
}

/** Chooses an audit row's icon, the same on screen and on paper. */
export const QelAuditEventPresentation = Object.freeze({ VISUAL_KEYS, getAuditEventVisual });
