import { readId, readText } from '../../shared/values/read.ts';
import type { RecordRow } from './graph-records.ts';

const APOSTROPHES = /['`´‘’ʼ]/g;
/**
 * Accents, and the vowel points of Arabic and Hebrew. Other marks are letters of their own: the vowel signs of Indian and
 * Thai scripts, and what makes "ga" of a Japanese "ka".
 */
const ACCENTS = /(?![\u3099\u309a])(?=\p{M})[\p{Script=Inherited}\p{Script=Arabic}\p{Script=Hebrew}]/gu;
const MAX_MIDDLE_NAMES = 2;

interface Provider {
  readonly id: number;
  /** Whether an officer has linked the person to the statement. If not, only the name matches. */
  readonly isLinked: boolean;
}

/**
 * Returns a function that finds the person who gave a statement among the people of its case. A name counts only if
 * it means exactly one of them, and no one was ever linked.
 */
export function createProviderFinder(people: Iterable<RecordRow>) {
  const byCase = Map.groupBy(people, (person) => person.case_id);
  const namesByCase = new Map<number, readonly PersonName[]>();
  function namesIn(caseId: number): readonly PersonName[] {
    const names = namesByCase.get(caseId) ?? (byCase.get(caseId) ?? []).map(nameOf);
    namesByCase.set(caseId, names);
    return names;
  }

  return (statement: RecordRow): Provider | undefined => {
    const linkedId = readText(statement.provider_entity_id);
    if (readText(statement.provider_entity_type) === 'person' && linkedId) {
      const linked = byCase.get(statement.case_id)?.find(({ id }) => id === readId(linkedId));
      return linked && { id: linked.id, isLinked: true };
    }
    const words = wordsOf(statement.provider_name);
    if (!words.length) return undefined;
    const [match, ...others] = namesIn(statement.case_id).filter((name) => isNamed(words, name));
    return match && !others.length ? { id: match.id, isLinked: false } : undefined;
  };
}

interface PersonName {
  readonly id: number;
  readonly first: readonly string[];
  readonly last: readonly string[];
}

const nameOf = ({ id, first_name, last_name }: RecordRow): PersonName => ({
  id,
  first: wordsOf(first_name),
  last: wordsOf(last_name),
});

/** The words of a name without case, accents and punctuation. An apostrophe joins the letters around it. */
const wordsOf = (name: unknown): string[] =>
  readText(name)
    .replace(APOSTROPHES, '')
    .normalize('NFKD')
    .replace(ACCENTS, '')
    .toLowerCase()
    .split(/[^\p{L}\p{M}\p{N}]+/u)
    .filter(Boolean);

/** Accepts "first middle last" and "last first middle". Someone with a single name must be named in full. */
function isNamed(words: readonly string[], { first, last }: PersonName): boolean {
  const has = (names: readonly string[], at = 0) => names.every((name, index) => words[at + index] === name);
  const middleCount = words.length - first.length - last.length;
  if (!first.length || !last.length) return middleCount === 0 && has([...first, ...last]);
  if (middleCount < 0 || middleCount > MAX_MIDDLE_NAMES) return false;
  return (has(first) && has(last, words.length - last.length)) || has([...last, ...first]);
}
