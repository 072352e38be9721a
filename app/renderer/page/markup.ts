/** What markup can ask for: each attribute names what is to happen at its event. */
export interface MarkupEvents {
  'data-qel-action': MouseEvent;
  /** For controls inside something that is pressable itself: the click goes no further. */
  'data-bridge-action': MouseEvent;
  'data-qel-mousedown': MouseEvent;
  'data-qel-keydown': KeyboardEvent;
  'data-qel-blur': FocusEvent;
  /** On a select, a keyboard choice counts on Enter or on leaving the field: see `keyboard-choices.ts`. */
  'data-qel-change': Event;
  'data-qel-input': Event;
  /** Before something gets into an editor: typed, pasted or dropped. */
  'data-qel-beforeinput': InputEvent;
}

/** Gets the element that carries the attribute, and the event. Written as a method so that it may name its element's kind. */
type MarkupAnswer<Happened> = { answer(element: HTMLElement, event: Happened): unknown }['answer'];

const answers = new Map<string, MarkupAnswer<never>>();

/** Gives names in markup their meaning. Each name has one for the life of the page. */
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

/** Whether anything happens at this name. A control for which nothing does isn't shown. */
export const isAnswered = (attribute: keyof MarkupEvents, name: string): boolean =>
  answers.has(`${attribute}=${name}`);

/** Does what the element's attribute asks for. What fails without telling the user leaves its trace in the log. */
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
