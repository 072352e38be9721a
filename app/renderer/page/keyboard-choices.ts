/**
 * A closed select and a number field emit `change` at every arrow key, and a date field at every digit, so each step
 * would be saved. Here such a `change` is held back until Enter is pressed or the field is left; Escape restores the
 * old value.
 * A select that only filters or previews uses `data-qel-input`, which is emitted at every step.
 */
const SAVES_ON_CHANGE =
  'select[data-qel-change], input:is([type="date"], [type="datetime-local"], [type="number"])[data-qel-change][data-qel-channel]';

interface Choice {
  readonly field: HTMLSelectElement | HTMLInputElement;
  readonly valueBefore: string;
}

/** Set while the browser handles a key in such a field. */
let step: Choice | undefined;
let pending: Choice | undefined;

/** Must be installed before the listeners that would see the `change` or take the Escape. */
export function holdKeyboardChoices(): void {
  document.addEventListener('keydown', handleKey, true);
  document.addEventListener('keypress', handleKey, true); // Typing an option's first letters selects it.
  document.addEventListener('change', holdChange, true);
  document.addEventListener('blur', confirmOnLeave, true);
}

/** A redraw must not set the value of a field for which this is true. */
export const isBeingChosen = (field: Element): boolean => pending?.field === field;

/** Restores the value from before the unconfirmed keyboard steps, if there are any. */
export function cancelKeyboardChoice(): void {
  const choice = takePending();
  if (!choice) return;
  choice.field.value = choice.valueBefore;
  choice.field.dispatchEvent(new Event('input', { bubbles: true }));
}

function handleKey(event: KeyboardEvent): void {
  const { key, target } = event;
  step = undefined;
  if (key === 'Tab' && target instanceof HTMLOptionElement) chooseOption(target);
  if (!(target instanceof Element) || !target.matches(SAVES_ON_CHANGE)) return;
  if (key === 'Tab') return; // Its `change` comes from leaving the field, and is final.
  if (key !== 'Enter' && key !== 'Escape') {
    const field = target as Choice['field'];
    const thisStep = { field, valueBefore: field.value };
    step = thisStep;
    setTimeout(() => {
      if (step === thisStep) step = undefined;
    });
  } else if (isBeingChosen(target)) {
    event.preventDefault();
    event.stopImmediatePropagation();
    if (key === 'Enter') confirmChoice();
    else cancelKeyboardChoice();
  }
}

/** Leaving an open list with Tab chooses the highlighted option, in any select; the browser would discard it. */
function chooseOption(option: HTMLOptionElement): void {
  if (option.selected) return;
  option.selected = true;
  for (const type of ['input', 'change'])
    option.closest('select')?.dispatchEvent(new Event(type, { bubbles: true }));
}

function holdChange(event: Event): void {
  if (event.isTrusted && step?.field === event.target) {
    event.stopImmediatePropagation();
    if (!isBeingChosen(step.field)) pending = step;
    step.field.classList.add('unconfirmed');
  } else if (pending?.field === event.target) takePending(); // Chosen from the open list, which confirms it.
}

function confirmOnLeave({ target, relatedTarget }: FocusEvent): void {
  if (pending?.field !== target) return;
  const { field } = pending;
  // The field also gets `blur` when the window loses the focus, or its own list opens.
  if (document.activeElement !== field && !field.contains(relatedTarget as Node | null)) confirmChoice();
}

function confirmChoice(): void {
  const choice = takePending();
  if (!choice || choice.field.value === choice.valueBefore) return;
  choice.field.dispatchEvent(new Event('change', { bubbles: true }));
}

function takePending(): Choice | undefined {
  const choice = pending;
  pending = undefined;
  choice?.field.classList.remove('unconfirmed');
  return choice;
}
