type Attributes = Readonly<Record<string, string | number | boolean | null | undefined>>;

/** Returns the element with this id, or throws. */
export function el<Kind extends HTMLElement = HTMLElement>(id: string): Kind {
  const found = document.getElementById(id);
  if (!found) throw new Error(`The page has no #${id}.`);
  return found as Kind;
}

/** Creates an element. String children become text nodes; false or missing attributes are not set. */
export function make<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  attributes: Attributes = {},
  ...children: readonly (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const made = document.createElement(tag);
  for (const [name, value] of Object.entries(attributes)) {
    if (value !== false && value != null) made.setAttribute(name, value === true ? '' : String(value));
  }
  made.append(...children);
  return made;
}

/** A decorative icon, hidden from screen readers. */
export const icon = (name: string): HTMLElement =>
  make('i', { class: `fa-solid fa-${name}`, 'aria-hidden': 'true' });

export const outlineIcon = (name: string): HTMLElement =>
  make('i', { class: `fa-regular fa-${name}`, 'aria-hidden': 'true' });

/** Sets a `.toggle` for the eye and for screen readers. */
export function setSwitch(toggle: HTMLElement, isOn: boolean): void {
  toggle.classList.toggle('on', isOn);
  toggle.ariaChecked = String(isOn);
}
