/** What was typed or pasted, in the form in which codes are printed: XXXX-XXXX-XXXX-XXXX. */
export const formatRecoveryCode = (typed: string): string =>
  typed
    .replace(/[^0-9A-F]/gi, '')
    .toUpperCase()
    .slice(0, 16)
    .replace(/.{4}(?=.)/g, '$&-');

/** Rewrites the field in this form and leaves the caret behind the digit that it stood behind. */
export function hookRecoveryCodeInput(field: HTMLInputElement): void {
  const beforeCaret = formatRecoveryCode(field.value.slice(0, field.selectionStart ?? field.value.length));
  field.value = formatRecoveryCode(field.value);
  field.setSelectionRange(beforeCaret.length, beforeCaret.length);
}
