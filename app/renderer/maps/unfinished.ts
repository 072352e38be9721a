import { ask } from '../page/dialogs.ts';
import { onLeavingCase, onListUnsaved } from '../page/pending-edits.ts';
import { maps } from './state.ts';

/** What has been begun on the map and is stored only when its user finishes it. */
export const qelUnfinishedMapWork = Object.freeze({
  init(): void {
    onLeavingCase(mayDropMapWork);
    onListUnsaved(() => listUnfinished().join(', '));
  },
});

const PLAN = 'the building plan changes';

const listUnfinished = (): string[] => [
  ...(maps.planDraft ? [PLAN] : []),
  ...(maps.pathPoints.length ? ['the unfinished path'] : []),
];

async function mayDrop(works: readonly string[]): Promise<boolean> {
  if (!works.length) return true;
  const question = {
    title: `Discard ${works.join(' and ')}?`,
    body: 'Nothing of it has been saved.',
    tone: 'warning',
    confirmLabel: 'Discard',
  } as const;
  return (await ask(question, () => true)) ?? false;
}

/** Asks before the user goes on to another map. */
export const mayDropMapWork = (): Promise<boolean> => mayDrop(listUnfinished());

/** Asks before the settings of the building plan close. */
export const mayDropPlanDraft = (): Promise<boolean> => mayDrop(maps.planDraft ? [PLAN] : []);
