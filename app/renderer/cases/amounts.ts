export const NOT_AN_AMOUNT =
  'Enter a plain number without a minus sign, with a point for decimals, such as 3400.75.';

/**
 * Returns 0 for an empty text, and undefined unless it is plainly a number: "3,400" may mean either of two amounts.
 * Amount fields are text inputs, because a number input silently drops the characters that it doesn't accept.
 */
export function readAmount(text: string): number | undefined {
  const amount = text.trim();
  // More whole digits than 13 would lose cents.
  return /^(\d{1,13}(\.\d*)?|\.\d+)?$/.test(amount) ? Number(amount) : undefined;
}

/** A stored amount for its field: "1250.50". Empty for zero; further decimals are kept. */
export function amountText(stored: unknown): string {
  const amount = Number(stored);
  if (!amount) return '';
  return Number(amount.toFixed(2)) === amount ? amount.toFixed(2) : String(amount);
}
