/*
 * Works out how often an entry of a settings list is used by cases and files. Case groups are
 * first tallied into one map for each labelled member, under normalized keys. For each entry, the
 * rule of its list then says which sources to consult and under which values, and the sums become
 * the cell's text and tooltip.
 */
import type { EvidenceUsageCounts } from '../../../src/shared/evidence/library.ts';
import type { CaseUsageGroup } from '../../../src/shared/settings/case-usage.ts';
import { countOf } from '../../../src/shared/text.ts';
import type { Entry, Taxonomy } from './taxonomy-table.ts';

type CaseMember = Exclude<keyof CaseUsageGroup, 'count'>;

/** How often each value is used, by its usage key. A source that couldn't be read is null. */
export interface Usage {
  readonly cases: Readonly<Record<CaseMember, ReadonlyMap<string, number>>> | null;
  readonly files: EvidenceUsageCounts | null;
}

interface UsageRule {
  readonly noun: string;
  readonly cases?: CaseMember;
  readonly files?: keyof EvidenceUsageCounts;
  /** The values under which records may have stored the entry. */
  values(entry: Entry): readonly string[];
}

/**
 * A location is looked up under its code and its name, since cases may hold either. A document
 * type goes by its name only when it has no code. Lists with both a case and a file source get the
 * two counts added.
 */
const RULES: Readonly<Record<Taxonomy['key'], UsageRule>> = {
  case_types: { noun: 'case type', cases: 'type', values: ({ name }) => [name] },
  locations: { noun: 'location', cases: 'locationCode', values: ({ code, name }) => [code, name] },
  doc_types: { noun: 'document type', files: 'docTypes', values: ({ code, name }) => [code || name] },
  priority_tags: { noun: 'priority', cases: 'priority', files: 'priorities', values: ({ code }) => [code] },
  classifications: {
    noun: 'classification',
    cases: 'classificationCode',
    files: 'classifications',
    values: ({ code }) => [code],
  },
};

const UNAVAILABLE = { text: 'Unavailable', title: 'Usage counts unavailable. Refresh Settings to retry.' };

/**
 * Makes spelling variants meet: ' br3 ' and 'BR3' both become 'BR3'. Tallying and lookup must use
 * the same form, or counts would silently be missed.
 */
const normalizeUsageKey = (value: string): string => value.trim().toUpperCase();

export function tallyCases(groups: readonly CaseUsageGroup[]): Usage['cases'] {
  function tally(member: CaseMember): Map<string, number> {
    const counts = new Map<string, number>();
    for (const group of groups) {
      // Groups that differ only in letter case or outer spaces share a key, so their counts are
      // added: 'Theft' with 3 and 'theft ' with 2 give 5 under 'THEFT'.
      const key = normalizeUsageKey(group[member]);
      counts.set(key, (counts.get(key) ?? 0) + group.count);
    }
    return counts;
  }
  return {
    type: tally('type'),
    locationCode: tally('locationCode'),
    priority: tally('priority'),
    classificationCode: tally('classificationCode'),
  };
}

/** The text of an entry's usage cell, and its tooltip. */
export function describeUsage({ key }: Taxonomy, entry: Entry, usage: Usage) {
  const rule = RULES[key];
  // The set keeps a location whose code and name are equal from being counted twice. Empty keys
  // are dropped, so an entry without a code doesn't collect the records that have none.
  const keys = [...new Set(rule.values(entry).map(normalizeUsageKey))].filter(Boolean);
  const sum = (countUnder: (key: string) => number | undefined) =>
    keys.reduce((total, one) => total + (countUnder(one) ?? 0), 0);

  const counts: [count: number, noun: string][] = [];
  if (rule.cases) {
    const cases = usage.cases?.[rule.cases];
    // One unreadable source makes the whole cell unavailable, because a sum of the other alone
    // would look complete.
    if (!cases) return UNAVAILABLE;
    counts.push([sum((one) => cases.get(one)), 'case']);
  }
  if (rule.files) {
    const files = usage.files?.[rule.files];
    if (!files) return UNAVAILABLE;
    counts.push([sum((one) => files[one]), 'file']);
  }
  // With 3 cases and 2 files the text is 5, while the tooltip states the two counts separately.
  return {
    text: String(counts.reduce((total, [count]) => total + count, 0)),
    title: `${counts.map(([count, noun]) => countOf(count, noun)).join(' and ')} using this ${rule.noun}`,
  };
}
