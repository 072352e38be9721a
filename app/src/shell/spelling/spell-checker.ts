import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf, QelError } from '../../shared/errors.ts';
import type { SpellingSuggestions } from '../../shared/page-messages.ts';
import { type JobWorker, startJobWorker } from '../../utils/job-worker.ts';

export interface SpellChecker {
  check(word: string): Promise<SpellingSuggestions>;
  /** Adds the word to the user's own dictionary. */
  add(word: string): Promise<void>;
}

export interface SpellingJobs {
  readonly check: { readonly payload: { readonly word: string }; readonly result: SpellingSuggestions };
}

const WORD = /^[\p{L}\p{M}'’]{1,40}$/u;

/** Checks against the English dictionary of the build, which is loaded with the first word. */
export function createSpellChecker(profileFolder: string): SpellChecker {
  // The browser's own list, so that from its next start it no longer underlines these words either.
  const userDictionary = join(profileFolder, 'Default', 'Custom Dictionary.txt');
  let worker: JobWorker<SpellingJobs> | undefined;
  let queue: Promise<unknown> = Promise.resolve();

  /** One word at a time, because two additions must not overwrite each other. */
  function enqueue<Result>(word: string, work: () => Promise<Result>): Promise<Result> {
    if (!WORD.test(word)) return Promise.reject(new QelError('NOT_A_WORD', 'This is not a single word.'));
    const result = queue.then(work, work);
    queue = result;
    return result;
  }

  /** Leaves out the browser's checksum line, which is optional and would be wrong after an addition. */
  async function readUserWords(): Promise<string[]> {
    const text = await readFile(userDictionary, 'utf8').catch((error) => {
      if (codeOf(error) === 'ENOENT') return '';
      throw error;
    });
    return text.split(/\r?\n/).filter((line) => line && !line.startsWith('checksum_v1'));
  }

  async function askWorker(word: string): Promise<SpellingSuggestions> {
    if (!worker || worker.hasEnded()) worker = startJobWorker<SpellingJobs>('spelling-worker.js');
    try {
      return await worker.run('check', { word });
    } catch (cause) {
      throw new QelError('SPELLING_UNAVAILABLE', 'The spelling dictionary could not be loaded.', { cause });
    }
  }

  return {
    check: (word) =>
      enqueue(word, async () => {
        const isAdded = (await readUserWords()).some((added) => added.toLowerCase() === word.toLowerCase());
        return isAdded ? null : askWorker(word);
      }),
    add: (word) =>
      enqueue(word, async () => {
        const words = new Set([...(await readUserWords()), word]);
        await writeFile(userDictionary, `${[...words].join('\n')}\n`);
      }),
  };
}
