/** Checks words off the host's event loop: loading the dictionary, or one hard word, takes half a second. */
import { readFileSync } from 'node:fs';
import nspell from 'nspell';
import type { SpellingSuggestions } from '../../shared/page-messages.ts';
import { builtFile } from '../../utils/build-folder.ts';
import { answerJobs } from '../../utils/job-worker.ts';
import type { SpellingJobs } from './spell-checker.ts';

const read = (name: string) => readFileSync(builtFile('dictionary', name));
const dictionary = nspell(read('index.aff'), read('index.dic'));

const sortedLetters = (word: string): string => [...word].sort().join('');

function check(word: string): SpellingSuggestions {
  if (dictionary.correct(word)) return null;
  // Swapped letters are the commonest slip, but nspell ranks "the" ninth for "teh".
  const isSwap = (suggestion: string) => Number(sortedLetters(suggestion) === sortedLetters(word));
  return dictionary.suggest(word).sort((one, other) => isSwap(other) - isSwap(one));
}

answerJobs<SpellingJobs>({ check: ({ word }) => check(word) });
