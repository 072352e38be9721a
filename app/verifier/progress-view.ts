import { el, make } from '../renderer/page/elements.ts';
import { showHiddenControls } from '../src/shared/reports/html.ts';
import type { ShowProgress } from './compare-files.ts';
import { packageText } from './results-view.ts';

const DRAW_INTERVAL_MS = 100;
const REDRAW_INTERVAL_MS = 1000;
const STANDSTILL_MS = 30_000;
/** A screen reader that read out every file would never come to an end. */
const SPOKEN_STEP_PERCENT = 25;

/** Lets the browser draw. A timer would be slowed down in a background tab. */
const nextTask = (): Promise<unknown> =>
  new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = resolve;
    port2.postMessage(null);
  });

/** In an enlarged page, the progress stands below the window's edge. */
const bringIntoView = (element: HTMLElement): void => element.scrollIntoView({ block: 'nearest' });

/** Shows how far a run is until `close` is called, and says so when it stands still. */
export function openProgress(): { readonly show: ShowProgress; close(): void } {
  let step = { label: '', percent: 0, reading: '' };
  let movedAt = performance.now();
  let drawnAt = Number.NEGATIVE_INFINITY;

  function draw(): void {
    drawnAt = performance.now();
    if (el('progress').hidden) {
      el('progress').hidden = false;
      bringIntoView(el('progress'));
    }
    el('progress-label').textContent = showHiddenControls(step.label);
    el('progress-bar').setAttribute('aria-valuenow', `${step.percent}`);
    el('progress-fill').style.width = `${step.percent}%`;
    const isStandingStill = drawnAt - movedAt >= STANDSTILL_MS;
    announce(isStandingStill ? describeStandstill(step.reading) : describeShare(step.percent));
  }

  // A read that stands still reports nothing, so the last step is also drawn without being asked.
  const timer = setInterval(draw, REDRAW_INTERVAL_MS);
  return {
    async show(label, percent, reading) {
      step = { label, percent, reading };
      movedAt = performance.now();
      if (movedAt - drawnAt < DRAW_INTERVAL_MS) return;
      draw();
      await nextTask();
    },
    close() {
      clearInterval(timer);
      el('progress').hidden = true;
      el('progress-news').replaceChildren();
    },
  };
}

function announce(news: HTMLElement): void {
  const region = el('progress-news');
  if (region.textContent === news.textContent) return;
  region.replaceChildren(news);
  if (news.matches('.banner')) bringIntoView(news);
}

const describeShare = (percent: number): HTMLElement =>
  make('p', { class: 'spoken' }, `${percent - (percent % SPOKEN_STEP_PERCENT)} % done`);

const describeStandstill = (reading: string): HTMLElement =>
  make(
    'p',
    { class: 'banner tone-warning' },
    make(
      'span',
      {},
      `Nothing has been read for ${STANDSTILL_MS / 1000} seconds. The browser is waiting for `,
      packageText(reading),
      '. If this message stays, copy the package to a drive of this computer and verify it there.',
    ),
  );
