/** A date further ahead than this lies in the last century. */
const YEARS_AHEAD = 20;

/** The date with its whole year, if only the last two digits were typed: "26" is stored as the year 26. */
export function completeYear(date: string, now = new Date()): string {
  const [, typed, rest] = /^00(\d\d)(-.+)$/.exec(date) ?? [];
  if (!typed) return date;
  const year = 2000 + Number(typed);
  return `${year > now.getFullYear() + YEARS_AHEAD ? year - 100 : year}${rest}`;
}

/** Completes the year when a date field is left or confirmed. Until then, "20" may be the start of "2026". */
export function completeShortYears(): void {
  document.addEventListener('blur', ({ target }) => complete(target), true);
  document.addEventListener('keydown', ({ key, target }) => key === 'Enter' && complete(target), true);
}

function complete(field: EventTarget | null): void {
  if (!(field instanceof HTMLInputElement) || !/^date/.test(field.type)) return;
  const date = completeYear(field.value);
  if (date === field.value) return;
  field.value = date;
  for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }));
}
