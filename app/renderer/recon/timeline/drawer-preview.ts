import { msToDateTime24Input } from '../time-text.ts';
import type { ClipKind } from './clip-bars.ts';

/**
 * Shows the times of a dragged clip in its drawer, if that is open. Fields in which the user has typed meanwhile, and
 * those of a drawer that was drawn again, are left alone.
 */
export function previewInDrawer(kind: ClipKind, clipId: number) {
  const [prefix, key] = kind === 'map' ? ['recon-map-clip', 'mapClipId'] : ['recon-clip', 'clipId'];
  const fields = ['start', 'end'].flatMap((side) => {
    const field = document.getElementById(`${prefix}-${side}`);
    return field instanceof HTMLInputElement ? [field] : [];
  });
  const isOpen = fields[0]?.dataset[key as string] === String(clipId);
  const before = fields.map(({ value }) => value);
  let shown = before;

  function write(texts: readonly string[]): void {
    if (!isOpen || fields.some(({ value }, index) => value !== shown[index])) return;
    for (const [index, field] of fields.entries()) field.value = texts[index] ?? '';
    shown = fields.map(({ value }) => value);
  }
  return {
    show: (startMs: number, length: number) =>
      write([
        msToDateTime24Input(startMs),
        length ? msToDateTime24Input(startMs + length) : (before[1] ?? ''),
      ]),
    restore: () => write(before),
  };
}
