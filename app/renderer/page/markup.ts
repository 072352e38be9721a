/** The attributes with which markup names a handler, and the event of each. */
export interface MarkupEvents {
  'data-qel-action': MouseEvent;
  /** For controls nested in a clickable element: the click doesn't propagate. */
  'data-bridge-action': MouseEvent;
  'data-qel-mousedown': MouseEvent;
  'data-qel-keydown': KeyboardEvent;
  'data-qel-blur': FocusEvent;
  /** On a select, a keyboard choice counts on Enter or on leaving the field: see `keyboard-choices.ts`. */
  'data-qel-change': Event;
  'data-qel-input': Event;
  /** Before typed, pasted or dropped content enters an editor. */
  'data-qel-beforeinput': InputEvent;
}

/**
 * Receives the element that carries the attribute, and the event. Declared as a method so that a handler may narrow
 * the element's type.
 */
type MarkupAnswer<Happened> = { answer(element: HTMLElement, event: Happened): unknown }['answer'];

const answers = new Map<string, MarkupAnswer<never>>();

/** Registers handlers for names in markup. A name can be registered only once. */
export function onMarkup<Attribute extends keyof MarkupEvents>(
  attribute: Attribute,
  meanings: Readonly<Record<string, MarkupAnswer<MarkupEvents[Attribute]>>>,
): void {
  for (const [name, answer] of Object.entries(meanings)) {
    const key = `${attribute}=${name}`;
    if (answers.has(key)) throw new Error(`Two modules answer ${key}.`);
    answers.set(key, answer);
  }
}

/** Whether the name has a handler. A top bar button without one isn't shown. */
export const isAnswered = (attribute: keyof MarkupEvents, name: string): boolean =>
  answers.has(`${attribute}=${name}`);

/** Runs the handler that the element's attribute names. An uncaught failure is logged. */
export async function answerMarkup<Attribute extends keyof MarkupEvents>(
  attribute: Attribute,
  element: HTMLElement,
  event: MarkupEvents[Attribute],
): Promise<void> {
  const name = element.getAttribute(attribute)?.trim();
  const answer = answers.get(`${attribute}=${name}`) as MarkupAnswer<MarkupEvents[Attribute]> | undefined;
  if (!name) return;
  try {
    if (!answer) throw new Error('No module answers this name.');
    await answer(element, event);
  } catch (error) {
    console.error(`${attribute} "${name}" failed.`, error);
  }
}
