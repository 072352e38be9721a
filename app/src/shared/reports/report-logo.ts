/** Every document prints its logo in the same physical slot, whatever the logo's shape. */
export const getReportLogoCss = (): string =>
  '.export-logo { display: block; flex: none; width: 45mm; height: 18mm; object-fit: contain; object-position: right center; }';
