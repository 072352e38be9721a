/** What a click presses. A dialog answers only clicks beside its content. */
const CONTROLS =
  ':is(button, summary, label, a[href], [type="checkbox"], [type="radio"], [data-qel-action], [data-bridge-action]):not([role="dialog"])';

interface Press {
  readonly control: HTMLElement;
  /** The record and the action that the control's markup named at the press. */
  readonly meaning: string;
  /** Finds the control again after it was redrawn. Null if another one looked the same. */
  readonly selector: string | null;
  /** Where the control was. Whoever releases the button elsewhere has thought better of it. */
  readonly area: DOMRect;
}

/** Rows of a long list that were redrawn come with one of the next frames. */
const FRAMES_TO_WAIT = 3;

let press: Press | undefined;

/**
 * A browser drops a click if its element was redrawn or has moved between press and release, which happens whenever a
 * colleague works. Here the click goes to the control that was pressed, wherever it is by then, and to no other one.
 */
export function keepPresses(): void {
  addEventListener('mousedown', begin, true);
  // An element that follows the pointer gets the click, too.
  addEventListener('gotpointercapture', () => (press = undefined), true);
  addEventListener('mouseup', release, true);
  addEventListener('click', stopStrayClick, true);
}

function begin({ button, target }: MouseEvent): void {
  press = undefined;
  if (button !== 0 || !(target instanceof Element)) return;
  // The space between the controls of a group belongs to none of them, and neither does an editor's text.
  const control = target.closest<HTMLElement>(`${CONTROLS}, [data-bridge-stop-prop]`);
  if (!control?.matches(CONTROLS) || control.closest('[contenteditable]')) return;
  const area = control.getBoundingClientRect();
  press = { control, meaning: meaningOf(control), selector: selectorOf(control), area };
}

function release(event: MouseEvent): void {
  const released = press;
  if (!released || event.button !== 0) return;
  const { left, right, top, bottom } = released.area;
  const { clientX: x, clientY: y } = event;
  if (x < left || x > right || y < top || y > bottom) press = undefined;
  else setTimeout(() => clickAgain(released, event)); // After the browser's own click, if there is one.
}

function stopStrayClick(event: MouseEvent): void {
  if (!press || !event.isTrusted || event.detail === 0) return; // The keyboard's clicks have no detail.
  if (press.control.contains(event.target as Node) && isItself(press)) press = undefined;
  else {
    event.preventDefault();
    event.stopImmediatePropagation();
  }
}

async function clickAgain(released: Press, event: MouseEvent): Promise<void> {
  for (let frame = 0; press === released && frame < FRAMES_TO_WAIT; frame += 1) {
    const control = isItself(released)
      ? released.control
      : released.selector && document.querySelector<HTMLElement>(released.selector);
    if (control) {
      press = undefined;
      const canBePressed = control.checkVisibility() && !control.matches(':disabled, [inert] *');
      if (canBePressed) control.dispatchEvent(new MouseEvent('click', event));
      return;
    }
    await new Promise(requestAnimationFrame);
  }
}

const meaningOf = ({ dataset }: HTMLElement): string => JSON.stringify({ ...dataset });

/** A list may show another record in the same element. */
const isItself = ({ control, meaning }: Press): boolean =>
  control.isConnected && meaningOf(control) === meaning;

/** Names the control by its own markup and by that of everything around it, since its row may name the record. */
function selectorOf(control: HTMLElement): string | null {
  const steps = [control.localName + attributesOf(control, /^(id|title|aria-label|data-.*)$/)];
  for (let around = control.parentElement; around; around = around.parentElement) {
    steps.unshift(attributesOf(around, around.id ? /^id$/ : /^data-/));
  }
  const selector = steps.join(' ');
  return document.querySelectorAll(selector).length === 1 ? selector : null;
}

const attributesOf = ({ attributes }: Element, names: RegExp): string =>
  [...attributes]
    .filter(({ name }) => names.test(name))
    .map(({ name, value }) => `[${name}="${CSS.escape(value)}"]`)
    .join('');
