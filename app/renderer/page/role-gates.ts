type Attributes = readonly (readonly [name: string, value: string | null])[];

/** The original attributes of gated controls, to restore them later. */
const ownAttributes = new WeakMap<HTMLElement, Attributes>();

/** Shows a value and opens its editor when it is pressed. */
export const isDisplay = ({ dataset }: HTMLElement): boolean => 'qelRoleDisplay' in dataset;
export const isField = (control: HTMLElement): boolean =>
  control.matches('input, select, textarea, [contenteditable], [data-qel-role-value]');
export const isTextField = (control: HTMLElement): boolean =>
  isField(control) &&
  !control.matches(
    'select, [data-qel-role-value], [type="checkbox"], [type="radio"], [type="range"], [type="color"]',
  );

/** Hides a control that the role may not use, or makes it read-only if it also shows a value. */
export function offerControl(control: HTMLElement, isAllowed: boolean): void {
  const { classList, dataset } = control;
  classList.toggle('qel-role-readonly', !isAllowed && isField(control));
  classList.toggle('qel-role-hidden', !isAllowed && !isField(control) && !isDisplay(control));
  if ('qelRoleValue' in dataset) control.ariaChecked = String(classList.contains('on'));
  if (isAllowed) giveBack(control);
  else withhold(control);
}

function giveBack(control: HTMLElement): void {
  setAttributes(control, ownAttributes.get(control) ?? []);
  ownAttributes.delete(control);
  // The module that owns the field says here whether it can be edited now.
  if (control.dataset.qelEditable) control.contentEditable = control.dataset.qelEditable;
}

function withhold(control: HTMLElement): void {
  if (ownAttributes.has(control)) return;
  const changes = changesWhileWithheld(control);
  ownAttributes.set(
    control,
    changes.map(([name]) => [name, control.getAttribute(name)]),
  );
  setAttributes(control, changes);
}

function changesWhileWithheld(control: HTMLElement): Attributes {
  if (isDisplay(control)) return ['role', 'tabindex', 'title'].map((name) => [name, null]);
  if (!isField(control)) return [];
  const readOnly = control.matches('[contenteditable]')
    ? (['contenteditable', 'false'] as const)
    : (['readonly', ''] as const);
  return [['aria-disabled', 'true'], readOnly];
}

/** A null value removes the attribute. */
export function setAttributes(control: HTMLElement, attributes: Attributes): void {
  for (const [name, value] of attributes) {
    if (value === null) control.removeAttribute(name);
    else control.setAttribute(name, value);
  }
}

/** The attributes that offer a control only to the roles that may call its channel. */
export const gateOf = ({ access, name }: { readonly access: string; readonly name: string }) => ({
  'data-qel-min-role': access,
  'data-qel-channel': name,
});
