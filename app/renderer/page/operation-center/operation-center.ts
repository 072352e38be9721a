/*
 * Connects the store of long operations to the page: its drawing, its dialogs, the host's file
 * jobs and the session's events. Other modules report work through the frozen object, while clicks
 * on the drawer's rows come back through the markup actions. `init` has to run before a file job
 * can be cancelled, since it supplies `api`.
 */
import type { PageContext } from '../context.ts';
import { ask } from '../dialogs.ts';
import { el, icon, make } from '../elements.ts';
import { onMarkup } from '../markup.ts';
import { onListWork } from '../pending-edits.ts';
import { currentSession, onOtherUser, onSessionEnd, onSessionStart } from '../session.ts';
import { formatElapsed } from './operation.ts';
import { drawOperations } from './operation-drawer.ts';
import { createOperations } from './operations.ts';

let api: PageContext['api'];

const operations = createOperations({
  draw: drawOperations,
  isWatched: () => currentSession() !== null,
  // Wrapped in a function because `api` is still unset when this module is evaluated.
  cancelFileJob: (jobId) => api.cancelFileJob(jobId),
  async confirmCancel({ title, startedAt }) {
    const question = {
      title: `Cancel “${title}”?`,
      body: `It has run for ${formatElapsed(Date.now() - startedAt)}.`,
      tone: 'warning',
      confirmLabel: 'Cancel it',
      cancelLabel: 'Keep running',
    } as const;
    // A dialog that ends without a value counts as no, so the work keeps running.
    return (await ask(question, () => true)) ?? false;
  },
});
/**
 * Taken off their object here, as are the handlers passed on in `init`, so they must not depend on
 * being called on `operations`.
 */
const { begin, beginDeferred, activate, step, attachFileJob, complete, fail, cancel } = operations;
const { listActive, listUnseen, showEndedWork } = operations;

/** The page's one place where long work shows its progress. None of its members ever throws. */
export const qelOperations = Object.freeze({
  begin,
  beginDeferred,
  activate,
  step,
  attachFileJob,
  complete,
  fail,
  cancel,
  listActive,
  listUnseen,
  showEndedWork,

  init(context: Pick<PageContext, 'api'>): void {
    api = context.api;
    el('topbar-global-actions').append(activityButton());
    api.onFileJobProgress(operations.onFileJobProgress);
    onListWork(() => listActive().join(', '));
    onOtherUser(operations.forgetAll);
    onSessionStart(operations.showAfterReturn);
    onSessionEnd(operations.refresh);

    // Finds the operation by the row around the clicked control. Outside a row the id is an empty
    // string.
    const onRow = (act: (id: string) => unknown) => (control: HTMLElement) =>
      act(control.closest<HTMLElement>('.operation-row')?.dataset.opId ?? '');
    onMarkup('data-qel-action', {
      'file-activity-open': () => operations.setOpen(true),
      'file-activity-hide': () => operations.setOpen(false),
      'operation-select': onRow(operations.select),
      'operation-result': onRow(operations.runResultAction),
      'operation-minimize': onRow(operations.toggleMinimized),
      'operation-cancel': onRow(operations.requestCancel),
      'operation-close': onRow(operations.close),
    });
  },
});

/**
 * Hidden from the start, and built without a count.
 */
const activityButton = (): HTMLElement =>
  make(
    'button',
    {
      type: 'button',
      class: 'btn btn-sm',
      id: 'file-activity',
      'data-qel-action': 'file-activity-open',
      hidden: true,
    },
    icon('list-check'),
    'File activity ',
    make('span', { class: 'number', id: 'file-activity-count' }),
  );
