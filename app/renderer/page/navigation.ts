import type { PageContext } from './context.ts';
import { el } from './elements.ts';
import { keepFocus } from './keep-focus.ts';
import { onMarkup } from './markup.ts';
import { onCaseLeft, onCaseLoaded, onCaseOpening } from './open-case.ts';
import { afterSwitchView, getCurrentView, moveHighlight } from './switch-view.ts';
import { VIEWS } from './view-table.ts';

type Context = Pick<PageContext, 'state' | 'switchView'>;

/** The sidebar's items and the top bar's buttons that lead to a view, and the case number beside its title. */
export const qelNavigationUi = Object.freeze({
  init(context: Context): void {
    const { switchView } = context;
    onMarkup('data-qel-action', {
      'switch-view': ({ dataset }) => switchView(dataset.view ?? 'case'),
    });
    addEventListener('resize', moveHighlight); // The items are smaller in a small window.
    const showNumber = () => showCaseNumber(context);
    afterSwitchView(showNumber);
    onCaseLoaded(showNumber);
    onCaseLeft(showNumber);
    onCaseOpening(showOpening);
  },
});

let focusedBefore: Element | null = null;

/** Before another case opens, edits are settled, which takes the focus. */
function showOpening(isOpening: boolean): void {
  el('opening-case').hidden = !isOpening;
  if (!isOpening) keepFocus(focusedBefore);
  focusedBefore = isOpening ? (focusedBefore ?? document.activeElement) : null;
}

function showCaseNumber({ state }: Context): void {
  const view = getCurrentView();
  const caseNo = view && VIEWS[view].showsCaseNumber ? state.bundle?.case.caseNo : undefined;
  const place = el('topbar-case-no');
  place.textContent = caseNo ?? '';
  place.hidden = !caseNo;
}
