export interface CanvasSurface {
  /** In layout pixels. A hidden canvas keeps its last size; one that was never shown has none. */
  readonly width: number;
  readonly height: number;
  /** Draws in the next frame or, while the canvas is hidden, when it is shown again. */
  redraw(): void;
  /** Draws at once, for a canvas that must move together with another one. */
  drawNow(): void;
}

interface Painting {
  /** Draws the whole picture, in layout pixels. Returns true while something moves, to be called in the next frame. */
  draw(painter: CanvasRenderingContext2D): boolean | undefined;
  /** Runs before the picture is drawn in a new size. */
  resized?(): void;
}

/** A contrast theme of Windows, which the user may switch on at any time. */
const contrastTheme = matchMedia('(forced-colors: active)');

/** Returns what `read` takes from the style sheet for a canvas. It is read again only after a change of theme. */
export function keepLook<Look>(read: () => Look): () => Look {
  let kept: { readonly theme: string; readonly look: Look } | undefined;
  return () => {
    const theme = `${document.documentElement.dataset.theme} ${contrastTheme.matches}`;
    if (kept?.theme !== theme) kept = { theme, look: read() };
    return kept.look;
  };
}

/** A canvas as sharp as the screen, drawn only when something has changed. Its style sheet gives it its size. */
export function createCanvasSurface(canvas: HTMLCanvasElement, { draw, resized }: Painting): CanvasSurface {
  const painter = canvas.getContext('2d') as CanvasRenderingContext2D;
  let size = { width: 0, height: 0 };
  let isShown = false;
  let frame = 0;

  function redraw(): void {
    if (isShown) frame ||= requestAnimationFrame(drawNow);
  }

  function drawNow(): void {
    cancelAnimationFrame(frame);
    frame = 0;
    if (!isShown) return;
    const { width, height } = size;
    painter.setTransform(canvas.width / width, 0, 0, canvas.height / height, 0, 0);
    painter.clearRect(0, 0, width, height);
    if (draw(painter)) redraw();
  }

  // Reported before the browser paints, also when the canvas is shown, hidden, or moved to another screen.
  const observer = new ResizeObserver(([entry]) => {
    const [box] = entry?.contentBoxSize ?? [];
    const [pixels] = entry?.devicePixelContentBoxSize ?? [];
    isShown = Boolean(pixels?.inlineSize && pixels.blockSize);
    if (!box || !pixels || !isShown) return;
    const isNewSize = size.width !== box.inlineSize || size.height !== box.blockSize;
    size = { width: box.inlineSize, height: box.blockSize };
    if (canvas.width !== pixels.inlineSize) canvas.width = pixels.inlineSize;
    if (canvas.height !== pixels.blockSize) canvas.height = pixels.blockSize;
    if (isNewSize) resized?.();
    drawNow();
  });
  observer.observe(canvas, { box: 'device-pixel-content-box' });
  // The style sheet can't change the colours of what is painted.
  new MutationObserver(redraw).observe(document.documentElement, { attributeFilter: ['data-theme'] });
  contrastTheme.addEventListener('change', redraw);

  return {
    get width() {
      return size.width;
    },
    get height() {
      return size.height;
    },
    redraw,
    drawNow,
  };
}
