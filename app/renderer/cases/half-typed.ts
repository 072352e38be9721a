/** A number or date that is only half typed has no value yet. Shows the user the first one, and answers whether there is any. */
export function showHalfTyped(fields: Element): boolean {
  const halfTyped = [...fields.querySelectorAll('input')].find(({ validity }) => validity.badInput);
  halfTyped?.reportValidity();
  return halfTyped !== undefined;
}
