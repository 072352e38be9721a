const LABELS = ['Too short', 'Weak', 'Fair', 'Good', 'Strong'] as const;

/** From 0 (too short) to 4. Advisory only: the host enforces the password rules. */
export function passwordStrength(password: string): number {
  if (password.length < 6) return 0;
  const merits = [
    password.length >= 8,
    password.length >= 12,
    /[a-z]/.test(password) && /[A-Z]/.test(password),
    /[0-9]/.test(password),
    /[^A-Za-z0-9]/.test(password),
  ];
  return Math.min(merits.filter(Boolean).length, 4);
}

/** Draws the meter that stands beside the field. */
export function updatePasswordStrength(field: HTMLInputElement): void {
  const meter = field.parentElement?.querySelector<HTMLElement>('.auth-strength');
  const label = meter?.querySelector('.auth-strength-label');
  if (!meter || !label) return;
  const score = passwordStrength(field.value);
  meter.dataset.score = field.value && String(score);
  label.textContent = field.value && (LABELS[score] as string);
}
