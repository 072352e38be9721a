const WORDS: Readonly<Record<number, string>> = { 0: 'today', 1: 'tomorrow' };

/** "Mar 5, 2026 (in 12 days)". */
export function formatDueDate(value: string, now = Date.now()): string {
  const due = new Date(value);
  if (Number.isNaN(due.getTime())) return value;
  const date = due.toLocaleDateString(undefined, { year: 'numeric', month: 'short', day: 'numeric' });
  const days = Math.round((due.getTime() - now) / 86_400_000);
  return `${date} (${days < 0 ? 'overdue' : (WORDS[days] ?? `in ${days} days`)})`;
}
