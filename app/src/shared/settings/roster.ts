/*
 * Normalises the stored lists of people: investigators' names, teams, links to sign-in accounts,
 * and roster entries. Unusable entries are dropped without an error, and overlong texts of teams
 * and links are cut. Teams must be normalised before the links, which look up their team by its
 * final id and copy its name.
 */
import { uniqueStrings } from '../mutation-result.ts';
import { localDateOf } from '../values/local-date.ts';
import { readId, readList, readRecord, readText } from '../values/read.ts';
import { isoNow } from '../values/time.ts';

export interface Team {
  readonly id: string;
  readonly name: string;
}

/** How a sign-in account appears among the investigators. */
export interface InvestigatorLink {
  readonly displayName: string;
  readonly enabled: boolean;
  readonly accountActive: boolean;
  readonly teamId?: string;
  readonly teamName?: string;
  readonly updatedAt: string;
}

/** A named person of the `users` setting, who need not have a sign-in account. */
export interface RosterEntry {
  readonly firstName: string;
  readonly lastName: string;
  readonly email: string;
  readonly role: string;
  readonly initials: string;
  readonly addedAt: string;
}

export const MAX_TEAMS = 100;
const MAX_LINKS = 500;

export const normalizeInvestigators = (value: unknown): string[] =>
  uniqueStrings(readList(value).map(readText));

/** Drops blank and repeated names, and gives every team a unique id. */
export function normalizeTeams(value: unknown): Team[] {
  const teams: Team[] = [];
  // The limit applies before the checks, so blank and repeated entries use it up, too.
  for (const entry of readList(value).slice(0, MAX_TEAMS)) {
    // An entry may also be just the team's name.
    const given = typeof entry === 'object' ? readRecord(entry) : { name: entry };
    const name = readText(given.name).slice(0, 100);
    // Letter case doesn't matter, and the first team of a name wins. Names are compared after the
    // cut to 100 characters.
    if (!name || teams.some((team) => team.name.toLowerCase() === name.toLowerCase())) continue;
    const wanted = teamIdOf(readText(given.id).toLowerCase(), name);
    let id = wanted;
    // If "ops" is taken, "ops-2" is tried, then "ops-3".
    for (let suffix = 2; teams.some((team) => team.id === id); suffix++) {
      // Always built from `wanted`, so suffixes don't pile up. With at most 100 teams the suffix
      // has three digits or fewer, and 60 + 1 + 3 stays within the 64 characters that `teamIdOf`
      // accepts.
      id = `${wanted.slice(0, 60)}-${suffix}`;
    }
    teams.push({ id, name });
  }
  return teams;
}

/**
 * Keeps a well-formed id, so that links to the team still find it. Otherwise the name makes one:
 * "Night Shift!" gives "night-shift", and a name without Latin letters or digits gives "team".
 */
function teamIdOf(givenId: string, name: string): string {
  if (/^[a-z0-9][a-z0-9_-]{0,63}$/.test(givenId)) return givenId;
  const slug = name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
  return slug.slice(0, 56) || 'team';
}

/** Returns the valid links by user id. A link keeps its team only while that team exists, under its current name. */
export function normalizeInvestigatorLinks(
  value: unknown,
  teams: readonly Team[],
): Record<string, InvestigatorLink> {
  const links: Record<string, InvestigatorLink> = {};
  for (const [key, entry] of Object.entries(readRecord(value)).slice(0, MAX_LINKS)) {
    const given = readRecord(entry);
    const userId = readId(key);
    const displayName = readText(given.displayName).slice(0, 200);
    if (!userId || !displayName) continue;
    // Team ids are in lower case, so the stored one is lowered before the search. If no team
    // matches, the link stays, without a team.
    const team = teams.find(({ id }) => id === readText(given.teamId).toLowerCase());
    links[userId] = {
      displayName,
      enabled: given.enabled !== false,
      accountActive: given.accountActive !== false,
      ...(team && { teamId: team.id, teamName: team.name }),
      updatedAt: (readText(given.updatedAt) || isoNow()).slice(0, 40),
    };
  }
  return links;
}

/**
 * Filters after trimming, so a name of blanks counts as none. A first or a last name alone is
 * enough.
 */
export const normalizeRosterEntries = (value: unknown): RosterEntry[] =>
  readList(value)
    .map(normalizeRosterEntry)
    .filter(({ firstName, lastName }) => firstName || lastName);

/**
 * Missing initials come from the names: "jo" and "lee" give "JL", and "jo" alone gives "J".
 * `addedAt` is cut to 10 characters, which leaves the date of an ISO time.
 */
function normalizeRosterEntry(entry: unknown): RosterEntry {
  const given = readRecord(entry);
  const firstName = readText(given.firstName);
  const lastName = readText(given.lastName);
  return {
    firstName,
    lastName,
    email: readText(given.email),
    role: readText(given.role) || 'Investigator',
    initials: (readText(given.initials) || firstName.charAt(0) + lastName.charAt(0)).toUpperCase(),
    addedAt: (readText(given.addedAt) || localDateOf(new Date())).slice(0, 10),
  };
}
