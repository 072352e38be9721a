import { execFileSync } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { TestContext } from 'node:test';
import { createPdfPrinter, type PdfPrinter } from '../../app/src/ipc/reports/pdf-printer.ts';
import { createPrintBrowser } from '../../app/src/shell/print/print-browser.ts';
import { newFolder } from '../open-app.ts';

/** Names that a document must print as they are, without breaking its layout. */
export const HOSTILE_NAMES = [
  '<img src=x onerror=alert(1)> & "quotes" </td></table>',
  'invoice\u202egpj.exe',
  'محمد عبد الله',
  'Пётр Иванов, Γιώργος, 山田太郎, अनिल 📷',
  'W'.repeat(240),
] as const;

/** The real printer without the application. Its browser ends with the test. */
export function openPrinter(t: Pick<TestContext, 'after'>): PdfPrinter {
  const local = newFolder('print');
  const browser = createPrintBrowser(join(local, 'profile'));
  t.after(() => browser.close());
  return createPdfPrinter(browser, local);
}

/** The text of each page, with every run of white space as one blank. */
export function readPdfPages(pdf: Uint8Array): string[] {
  const text = execFileSync('pdftotext', ['-raw', '-', '-'], { input: pdf, maxBuffer: 2 ** 28 }).toString();
  return text
    .split('\f')
    .slice(0, -1)
    .map((page) => page.replace(/\s+/g, ' ').trim());
}

export const readPdfText = (pdf: Uint8Array): string => readPdfPages(pdf).join(' ');

/** Saves the first pages as `name-1.png` and so on. Only a picture shows missing letters and overprinting. */
export function savePdfPictures(pdf: Uint8Array, name: string, pages = 4): void {
  mkdirSync(dirname(name), { recursive: true });
  execFileSync('pdftoppm', ['-png', '-r', '90', '-l', String(pages), '-', name], { input: pdf });
}
