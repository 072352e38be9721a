import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import { onCaseLeft, onCaseSections } from '../page/open-case.ts';
import { currentSession } from '../page/session.ts';

/** The files of the open case that have been listed since it was opened; undefined before that. */
let listed: Set<number> | undefined;
/** Ticked when the case was opened, or by this user since. */
const ownTicks = new Set<number>();

/**
 * The ticks for export are one set for all users of a case, and new files come ticked. This tells those that the user
 * knows of from those that a colleague has set since.
 */
export const qelOwnTicks = Object.freeze({
  init(): void {
    onCaseSections(({ evidence }) => [evidence], learnNewFiles);
    onCaseLeft(() => {
      listed = undefined;
      ownTicks.clear();
    });
  },
});

function learnNewFiles({ evidence }: CaseBundle): void {
  const isFirstLoad = !listed;
  listed ??= new Set();
  const user = currentSession()?.username;
  for (const { id, exportSelected, importedBy } of evidence) {
    if (listed.has(id)) continue;
    listed.add(id);
    if (exportSelected === 1 && (isFirstLoad || importedBy === user)) ownTicks.add(id);
  }
}

export function rememberTicks(ids: readonly number[], isTicked: boolean): void {
  for (const id of ids) {
    if (isTicked) ownTicks.add(id);
    else ownTicks.delete(id);
  }
}

export const isOwnTick = (id: number): boolean => ownTicks.has(id);
