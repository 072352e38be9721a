/** In layout pixels, from the element's top left corner. */
export interface Point {
  readonly x: number;
  readonly y: number;
}

/** What follows the pointer from a press to its release, wherever it goes meanwhile. */
export interface Gesture {
  move?(at: Point): void;
  /** Without `at`, it doesn't count: Escape was pressed, or the pointer was taken away before its release. */
  end?(at?: Point): void;
}

interface Gestures {
  /** Any button. */
  press?(at: Point, event: PointerEvent): Gesture | undefined;
  /** The pointer moves without a gesture; null when it has left. */
  hover?(at: Point | null): void;
  /** One notch is one step, and a touchpad's small steps are fractions. Steps away from the user are positive. */
  wheel?(steps: number, at: Point): void;
}

/** `deltaY` also depends on how far the system scrolls for a notch. TypeScript leaves out this older property. */
const notchesOf = (event: WheelEvent): number =>
  (event as unknown as { readonly wheelDeltaY: number }).wheelDeltaY / 120 / devicePixelRatio;

/** Reads presses, drags and the wheel on an element that draws its own content. */
export function listenToGestures(element: HTMLElement, { press, hover, wheel }: Gestures): void {
  let gesture: Gesture | undefined;

  const pointOf = ({ clientX, clientY }: MouseEvent): Point => {
    const { left, top } = element.getBoundingClientRect();
    return { x: clientX - left, y: clientY - top };
  };
  function finish(at?: Point): void {
    const ended = gesture;
    gesture = undefined;
    ended?.end?.(at);
  }

  element.style.touchAction = 'none'; // A finger draws; it doesn't scroll the page.
  element.addEventListener('pointerdown', (event) => {
    if (!event.isPrimary) return;
    element.setPointerCapture(event.pointerId);
    gesture = press?.(pointOf(event), event);
  });
  element.addEventListener('pointermove', (event) => {
    if (!event.isPrimary) return;
    if (gesture) gesture.move?.(pointOf(event));
    else hover?.(pointOf(event));
  });
  element.addEventListener('pointerup', (event) => event.isPrimary && finish(pointOf(event)));
  element.addEventListener('lostpointercapture', () => finish());
  element.addEventListener('pointerleave', () => hover?.(null));
  document.addEventListener(
    'keydown',
    (event) => {
      if (!gesture || event.key !== 'Escape') return;
      event.preventDefault();
      event.stopImmediatePropagation(); // The view's own answer to Escape isn't meant.
      finish();
    },
    { capture: true },
  );
  if (!wheel) return;
  element.addEventListener(
    'wheel',
    (event) => {
      event.preventDefault(); // The page neither scrolls nor zooms.
      const steps = notchesOf(event);
      if (steps) wheel(steps, pointOf(event));
    },
    { passive: false },
  );
}
