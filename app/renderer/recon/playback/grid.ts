import { el, make } from '../../page/elements.ts';

/** What one pane of the grid shows: a video, or the map of the moment. */
export interface GridPane {
  /** Other than that of every other pane. While it stays the same, so does the element, with its player or map. */
  readonly key: string;
  /** Returns the pane's element, of the class `recon-video-pane`. */
  open(): HTMLElement;
  /** Fills in what may change while the element stays. Runs after `open`, and after changes of the session. */
  draw?(pane: HTMLElement): void;
  /** Releases what the element holds. By then it has left the page. */
  close?(pane: HTMLElement): void;
}

/** 1, 2 or 4 panes, or as many as there is something to show. */
export type PaneChoice = 'auto' | 1 | 2 | 4;

export const MOST_PANES = 4;

const opened = new Map<string, { readonly pane: GridPane; readonly element: HTMLElement }>();
let findMapPane: () => GridPane | null = () => null;

/**
 * Gives the grid its map: `find` returns the pane for the playhead, or null. It is called in each frame of playback, so
 * it must be quick. The map comes first and takes the place of a video.
 */
export const provideMapPane = (find: typeof findMapPane): void => {
  findMapPane = find;
};

/** The panes that fit, the map's first. */
export function choosePanes(videos: readonly GridPane[], choice: PaneChoice): readonly GridPane[] {
  const map = findMapPane();
  return [...(map ? [map] : []), ...videos].slice(0, choice === 'auto' ? MOST_PANES : choice);
}

/**
 * Shows these panes in this order. Those that are on the page already are never moved: that would make a player load
 * its video again.
 */
export function showPanes(panes: readonly GridPane[], choice: PaneChoice): void {
  const grid = el('recon-video-grid');
  const count = choice === 'auto' ? (panes.length > 2 ? MOST_PANES : Math.max(1, panes.length)) : choice;
  for (const key of opened.keys()) if (!panes.some((pane) => pane.key === key)) closePane(key);
  for (const [index, pane] of panes.entries()) {
    const { element } = opened.get(pane.key) ?? openPane(grid, pane);
    element.style.order = String(index);
    pane.draw?.(element);
  }
  grid.dataset.panes = String(count);
  for (const idle of [...grid.querySelectorAll('.recon-idle-pane')].slice(count - panes.length))
    idle.remove();
  while (grid.childElementCount < count) grid.append(idlePane());
}

function openPane(grid: HTMLElement, pane: GridPane) {
  const shown = { pane, element: pane.open() };
  opened.set(pane.key, shown);
  grid.append(shown.element);
  return shown;
}

/** The next `showPanes` opens it anew. */
export function closePane(key: string): void {
  const shown = opened.get(key);
  if (!shown) return;
  opened.delete(key);
  shown.element.remove(); // First, so that late events of its player find that it has gone.
  shown.pane.close?.(shown.element);
}

function idlePane(): HTMLElement {
  const logo = make('img', { src: 'images/mark.svg', alt: '' });
  const pane = make(
    'div',
    { class: 'recon-video-pane recon-idle-pane' },
    make('div', { class: 'empty' }, logo),
  );
  pane.style.order = String(MOST_PANES);
  return pane;
}
