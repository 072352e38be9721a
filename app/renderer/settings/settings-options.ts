import { readList, readRecord, readText } from '../../src/shared/values/read.ts';
import { make } from '../page/elements.ts';
import type { PageState } from '../page/state.ts';

type Settings = PageState['settings'];

/** A place as people choose it; neither text is empty. Cases store its code. */
export interface LocationEntry {
  readonly code: string;
  readonly name: string;
}

const firstText = (...values: readonly unknown[]): string => values.map(readText).find(Boolean) ?? '';

export function normalizeLocationEntry(stored: unknown): LocationEntry | null {
  const given = typeof stored === 'object' ? readRecord(stored) : { value: stored };
  const ownCode = firstText(given.code, given.abbr, given.shortCode);
  const ownName = firstText(given.name, given.label, given.title);
  const code = firstText(ownCode, given.value, ownName);
  const name = firstText(ownName, given.value, ownCode);
  return code ? { code, name } : null;
}

export const getNormalizedLocations = ({ locations }: Settings): readonly LocationEntry[] =>
  readList(locations)
    .map(normalizeLocationEntry)
    .filter((one) => one !== null);

/** The place with this code or name, in any letter case. */
export function matchLocationEntry(text: string, locations: readonly LocationEntry[]): LocationEntry | null {
  const wanted = text.trim().toUpperCase();
  if (!wanted) return null;
  return locations.find(({ code, name }) => [code, name].some((one) => one.toUpperCase() === wanted)) ?? null;
}

/** As lists offer an entry that has a code: "HO — Head Office". */
export const labelWithCode = (code: string, name: string): string =>
  code && name && code !== name ? `${code} — ${name}` : code || name;

/** The name of the place that a case has stored by its code; the code itself for a place that is gone. */
export const lookupLocationName = (code: string, settings: Settings): string =>
  matchLocationEntry(code, getNormalizedLocations(settings))?.name ?? code;

export function getCaseTypeOptions({ case_types }: Settings): readonly string[] {
  const types = readList(case_types).map(readText).filter(Boolean);
  return types.length ? types : ['General'];
}

const LEADING_ROLES: ReadonlySet<string> = new Set([
  'Investigator',
  'Lead Investigator',
  'Final Reviewer',
  'Legal Reviewer', // As final reviewers were called before.
  '',
]);

const rosterOf = ({ users }: Settings) =>
  readList(users)
    .map(readRecord)
    .map(({ firstName, lastName, role }) => ({
      name: `${readText(firstName)} ${readText(lastName)}`.trim(),
      role: readText(role),
    }));

export const distinct = (names: readonly string[]): readonly string[] => [...new Set(names.filter(Boolean))];

/** Whom a case can be assigned to. */
export function getAssignableUserOptions(settings: Settings): readonly string[] {
  const roster = rosterOf(settings).filter(({ role }) => LEADING_ROLES.has(role));
  const links = Object.values(readRecord(settings.user_investigator_links)).map(readRecord);
  const linked = links.filter(({ enabled, accountActive }) => enabled !== false && accountActive !== false);
  const nameOf = ({ displayName }: Readonly<Record<string, unknown>>) => readText(displayName);
  // A name that belongs to an account counts only while its link does.
  const accounts = new Set(links.map(nameOf));
  const manual = readList(settings.investigators)
    .map(readText)
    .filter((name) => !accounts.has(name));
  return distinct([...roster.map(({ name }) => name), ...linked.map(nameOf), ...manual]);
}

/** Everyone whom a case may name. */
export const getUserDisplayOptions = (settings: Settings): readonly string[] =>
  distinct([...rosterOf(settings).map(({ name }) => name), ...getAssignableUserOptions(settings)]);

interface Choice {
  readonly value: string;
  readonly label: string;
}

export const asChoice = (text: string): Choice => ({ value: text, label: text });

export const locationChoices = (settings: Settings): readonly Choice[] =>
  getNormalizedLocations(settings).map(({ code, name }) => ({
    value: code,
    label: labelWithCode(code, name),
  }));

/** A stored list of document types, priority tags or classifications, as "CODE — Name". */
export const codeChoices = (stored: unknown): readonly Choice[] =>
  readList(stored)
    .map(readRecord)
    .map(({ code, name, label, value }) => ({
      value: firstText(code, name, label, value),
      label: labelWithCode(readText(code), firstText(name, label)) || readText(value),
    }))
    .filter(({ value }) => value);

/** Offers the choices after a blank one, and the current value too when it is none of them. An open list stays open. */
export function setSelectWithBlank(
  select: HTMLSelectElement,
  choices: readonly Choice[],
  current: string,
  blank = '— None —',
): void {
  const isKnown = !current || choices.some(({ value }) => value === current);
  const all = [{ value: '', label: blank }, ...choices, ...(isKnown ? [] : [asChoice(current)])];
  const shown = [...select.options].map(({ value, text }) => ({ value, label: text }));
  if (JSON.stringify(shown) !== JSON.stringify(all)) {
    select.replaceChildren(...all.map(({ value, label }) => make('option', { value }, label)));
  }
  select.value = current;
}
