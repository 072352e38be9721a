/** The one window, which stands before anyone asks for it: the browser shows it plain until there is a page. */
export const WINDOW_LOOK = {
  width: 1360,
  height: 900,
  minimumWidth: 1100,
  minimumHeight: 700,
  backgroundColor: '#0B1220',
} as const;
