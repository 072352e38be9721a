import { once } from 'node:events';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { codeOf, QelError } from '../../shared/errors.ts';
import type { SpellingSuggestions } from '../../shared/page-messages.ts';
import { builtFile } from '../../utils/build-folder.ts';

export interface SpellChecker {
  check(word: string): Promise<SpellingSuggestions>;
  /** Adds the word to the user's own dictionary. */
  add(word: string): Promise<void>;
}

const WORD = /^[\p{L}\p{M}'’]{1,40}$/u;

/** Checks against the English dictionary of the build, which is loaded with the first word. */
export function createSpellChecker(profileFolder: string): SpellChecker {
  // The browser's own list, so that from its next start it no longer underlines these words either.
  const userDictionary = join(profileFolder, 'Default', 'Custom Dictionary.txt');
  let worker: Worker | undefined;
  let queue: Promise<unknown> = Promise.resolve();

  /** One word at a time: the worker's replies carry no id, and two additions must not overwrite each other. */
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
    worker ??= new Worker(builtFile('spelling-worker.js'));
    try {
      worker.postMessage(word);
      const [suggestions] = await once(worker, 'message');
      worker.unref();
      return suggestions;
    } catch (cause) {
      worker = undefined;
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
