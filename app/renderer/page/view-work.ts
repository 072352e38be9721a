import type { PageContext, PageModule } from './context.ts';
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
  /** Tells the user that `enter` has failed, and returns to the previous view. Without it, a failure is only logged. */
  readonly returnsOnFailure?: true;
  enter?(entry: ViewEntry): void | Promise<void>;
  /** Releases what only the shown view needs: map renderers, players, pending loads. */
  leave?(): void;
}

/** The hooks of a view whose area loads late, and the modules of that area. */
export interface LateViewWork extends ViewWork {
  /** Initialised once, before the first `enter`. A session is running by then, and a case may be open. */
  readonly modules: readonly PageModule[];
}

interface LateView {
  /** Imports the view's hooks when it is first entered: `() => import('./graph-view.ts')`. */
  readonly load: () => Promise<LateViewWork>;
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
/** The views whose area has yet to load. */
const lateViews = new Map<ViewName, LateView>();
/** The modules that have loaded late. Two views may share one. */
const lateModules = new Set<PageModule>();
let context: PageContext;

/** Keeps the page's context for the modules that load late. */
export const qelLateModules = Object.freeze({
  init(given: typeof context): void {
    context = given;
  },
});

/** Registers a view's hooks, or how to load them. A view without any shows its fragment as it is. */
export function provideView(name: ViewName, work: ViewWork | LateView): void {
  if (works.has(name)) throw new Error(`Two modules provide the view ${name}.`);
  if ('load' in work) lateViews.set(name, work);
  works.set(name, 'load' in work ? {} : work);
}

export const isLate = (name: ViewName): boolean => lateViews.has(name);

/** Loads the view's area, unless that has happened. */
export async function loadView(name: ViewName): Promise<void> {
  const work = await lateViews.get(name)?.load();
  if (!work) return;
  for (const module of work.modules) {
    if (lateModules.has(module)) continue;
    module.init(context);
    lateModules.add(module);
  }
  works.set(name, work);
  lateViews.delete(name);
}

/** A view whose area couldn't be loaded is an empty page: the user is led back from it, too. */
export const returnsOnFailure = (name: ViewName): boolean =>
  isLate(name) || works.get(name)?.returnsOnFailure === true;

/** A failing `leave` hook doesn't block the switch. */
export function leaveView(name: ViewName): void {
  try {
    works.get(name)?.leave?.();
  } catch (error) {
    reportError(error);
  }
}

/**
 * Loads and draws the view, behind a loading cover if it has a loading text. Calls `onLoaded` if the view's area had
 * to be loaded first.
 */
export async function enterView(name: ViewName, entry: ViewEntry, onLoaded: () => void): Promise<void> {
  if (!works.has(name)) return;
  const uncover = coverWhileLoading(name);
  try {
    if (isLate(name)) {
      await loadView(name);
      if (!entry.isCurrent()) return;
      onLoaded();
    }
    const work = works.get(name);
    if (work?.needsCase) {
      if (!perform('ensureActiveCaseOrRedirect')) return;
      await perform('loadActiveCaseBundle');
      if (!entry.isCurrent()) return;
    }
    await work?.enter?.(entry);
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
