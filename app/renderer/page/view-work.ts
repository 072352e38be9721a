import { el, make } from './elements.ts';
import { perform } from './operations.ts';
import { VIEWS, type ViewName } from './view-table.ts';

export interface ViewEntry {
  readonly previous: ViewName | null;
  /** Whether this is still the current view entry. Check it after every await, before drawing. */
  readonly isCurrent: () => boolean;
}

/** A view's enter and leave hooks. */
export interface ViewWork {
  /** Without an open case the user is sent to choose one; with one, its bundle is fresh when `enter` runs. */
  readonly needsCase?: true;
  enter?(entry: ViewEntry): void | Promise<void>;
  /** Releases what only the shown view needs: map renderers, players, pending loads. */
  leave?(): void;
}

declare module './operations.ts' {
  interface PageOperations {
    /** False after telling the user to choose a case first. */
    ensureActiveCaseOrRedirect(): boolean;
    /** Reloads the open case into the page's state. */
    loadActiveCaseBundle(): Promise<unknown>;
  }
}

const works = new Map<ViewName, ViewWork>();

/** Registers a view's hooks. A view without any shows its fragment as it is. */
export function provideView(name: ViewName, work: ViewWork): void {
  if (works.has(name)) throw new Error(`Two modules provide the view ${name}.`);
  works.set(name, work);
}

/** A failing `leave` hook doesn't block the switch. */
export function leaveView(name: ViewName): void {
  try {
    works.get(name)?.leave?.();
  } catch (error) {
    reportError(error);
  }
}

/** Loads and draws the view, behind a loading cover if it has a loading text. */
export async function enterView(name: ViewName, entry: ViewEntry): Promise<void> {
  const work = works.get(name);
  if (!work?.enter) return;
  const uncover = coverWhileLoading(name);
  try {
    if (work.needsCase) {
      if (!perform('ensureActiveCaseOrRedirect')) return;
      await perform('loadActiveCaseBundle');
      if (!entry.isCurrent()) return;
    }
    await work.enter(entry);
  } finally {
    uncover();
  }
}

const newestCover = new Map<ViewName, symbol>();

/** The cover hides the previous case's data while the view loads. Only the newest entry removes it. */
function coverWhileLoading(name: ViewName): () => void {
  const { loading } = VIEWS[name];
  if (!loading) return () => {};
  const entry = Symbol(name);
  newestCover.set(name, entry);
  const view = el(`view-${name}`);
  const cover = view.querySelector<HTMLElement>(':scope > .view-cover') ?? newCover(loading);
  view.append(cover);
  setCovered(true);
  return () => {
    if (newestCover.get(name) === entry) setCovered(false);
  };

  function setCovered(isCovered: boolean): void {
    view.classList.toggle('qel-view-is-loading', isCovered);
    view.ariaBusy = String(isCovered);
    cover.hidden = !isCovered;
  }
}

const newCover = (loading: string): HTMLElement =>
  make(
    'div',
    { class: 'view-cover', role: 'status', 'data-qel-view-loading': true },
    make('span', { class: 'spinner' }),
    make('span', { 'data-qel-view-loading-message': true }, loading),
  );
