/*
 * Turns a case into display texts, with people's names put surname first. Investigators are stored
 * as plain names, so each is looked up in the roster from the settings and otherwise reordered by
 * its spelling. People and organizations are records, and get a number if they need one to be told
 * apart. Empty parts are dropped before texts are joined, so a missing value leaves no stray
 * separator.
 */
import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import { numberParties, withNumber } from '../../src/shared/cases/namesakes.ts';
import { QelTimeFormat } from '../../src/shared/time-format.ts';
import { readList, readRecord, readText } from '../../src/shared/values/read.ts';

type Members = Readonly<Record<string, unknown>>;

const filled = (values: readonly unknown[]): string[] => values.map(readText).filter(Boolean);
const lowerCase = (value: unknown): string => readText(value).toLowerCase();
/**
 * An empty time stays an empty string and is not formatted.
 */
const shownTime = (time: string): string => time && QelTimeFormat.formatLocalDateTime(time);

/** "STONE Ada". */
export const surnameFirst = ({ firstName, lastName }: { firstName?: unknown; lastName?: unknown }): string =>
  filled([readText(lastName).toUpperCase(), firstName]).join(' ');

/** "STONE Ada - Witness", or with the number that tells namesakes apart: "STONE Ada (no. 3) - Witness". */
export const formatPersonDisplay = (
  person: { firstName?: unknown; lastName?: unknown; role?: unknown },
  number = '',
) => filled([withNumber(surnameFirst(person), number), person.role]).join(' - ');

/** Puts the surname first: from the roster if it knows the name, else as the name's spelling suggests. */
export function formatInvestigatorDisplay(displayName: string, settings: Members): string {
  const name = displayName.trim();
  if (!name) return '';
  const user = findInRoster(name.toLowerCase(), settings);
  // A roster entry without a first and last name can't be shown this way, so the spelling decides
  // instead.
  if (user && surnameFirst(user)) return formatPersonDisplay(user);
  const parts = filled(name.split(','));
  if (parts.length === 2) return surnameFirst({ lastName: parts[0], firstName: parts[1] });
  const words = name.split(/\s+/);
  const [first = ''] = words;
  // An initial is not a surname: "M. Kessler".
  const isSurnameFirst = /[A-Z]/.test(first) && first === first.toUpperCase() && !first.endsWith('.');
  // "EVANS Mary" is kept because its first word is in capitals, and "Evans" because there is
  // nothing to reorder. "Mary Ann Evans" goes on and becomes "EVANS Mary Ann".
  if (words.length === 1 || isSurnameFirst) return name;
  return surnameFirst({ lastName: words.at(-1), firstName: words.slice(0, -1).join(' ') });
}

/**
 * Expects `name` in lower case. The links are keyed by user id: with a link from 7 to "Night
 * desk", the name "night desk" gives "7" and so finds user 7, whose own names don't match. Without
 * a link, `linkedId` is undefined and equals no id, not even a missing one.
 */
function findInRoster(name: string, settings: Members): Members | undefined {
  const links = Object.entries(readRecord(settings.user_investigator_links));
  const linkedId = links.find(([, link]) => lowerCase(readRecord(link).displayName) === name)?.[0];
  return readList(settings.users)
    .map(readRecord)
    .find(
      ({ id, firstName, lastName, displayName }) =>
        lowerCase(id) === linkedId?.toLowerCase() ||
        [filled([firstName, lastName]).join(' '), displayName].map(lowerCase).includes(name),
    );
}

/** The facts of a case that a note template can quote. */
export function collectCaseSnapshot({ case: record }: CaseBundle, settings: Members) {
  const { police, legal, complaint, other } = record.refs;
  // One person may hold several of these roles. Duplicates are removed only after formatting, so
  // two spellings that lead to the same roster entry are listed once.
  const investigators = [record.investigator, record.secondaryInvestigator, record.finalReviewer];
  // The numbers are looked up by position, so they must come from the same unfiltered lists that
  // are mapped below.
  const [peopleNumbers, orgNumbers] = [
    numberParties('people', record.people),
    numberParties('orgs', record.orgs),
  ];
  return Object.freeze({
    snapshotLabel: 'Snapshot from current case record at insertion time.',
    caseSummary: filled([record.caseNo, record.title, record.type]).join(' - '),
    reportedAt: shownTime(record.reportedAt),
    incidentStartAt: shownTime(record.incidentStartAt),
    incidentEndAt: shownTime(record.incidentEndAt),
    primaryLocation: record.locationCode.trim(),
    places: filled(
      record.places.map(({ street, city, province, country }) =>
        filled([street, city, province, country]).join(', '),
      ),
    ),
    investigators: [...new Set(filled(investigators.map((one) => formatInvestigatorDisplay(one, settings))))],
    references: Object.entries({ Police: police, Legal: legal, Complaint: complaint, Other: other })
      .filter(([, reference]) => reference.trim())
      .map(([label, reference]) => `${label}: ${reference.trim()}`),
    people: filled(record.people.map((person, place) => formatPersonDisplay(person, peopleNumbers[place]))),
    organizations: filled(
      record.orgs.map(({ name }, place) => withNumber(readText(name), orgNumbers[place])),
    ),
  });
}

export type CaseSnapshot = ReturnType<typeof collectCaseSnapshot>;
