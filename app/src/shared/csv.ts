/** A spreadsheet runs a cell as a formula when it begins with one of these characters. */
const FORMULA_START = /^[=+\-@\t\r\n]/;

export function encodeCsvCell(value: unknown): string {
  if (typeof value === 'number' && Number.isFinite(value)) return String(value);
  const text = textOf(value).replace(FORMULA_START, "'$&");
  return `"${text.replaceAll('"', '""')}"`;
}

/** Hashes of this text are stored, so the encoding must never change. Write it as UTF-8 without a byte-order mark. */
export function encodeCsvRows(rows: unknown): string {
  if (!Array.isArray(rows)) throw new TypeError('CSV rows must be an array.');
  const lines = Array.from(rows, (row: unknown) => {
    if (!Array.isArray(row)) throw new TypeError('Each CSV row must be an array.');
    return Array.from(row, encodeCsvCell).join(',');
  });
  return `${lines.join('\r\n')}\r\n`;
}

function textOf(value: unknown): string {
  try {
    return String(value ?? '');
  } catch {
    return Object.prototype.toString.call(value); // An object from outside may have no usable `toString`.
  }
}
