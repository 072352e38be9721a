/** The size and background of the window, which the browser opens before the host has a page for it. */
export const WINDOW_LOOK = {
  width: 1360,
  height: 900,
  minimumWidth: 1100,
  minimumHeight: 700,
  backgroundColor: '#0B1220',
} as const;
