/**
 * Makes a document that the page has built fit for printing: with the office's own logo, and without anything that
 * runs or loads. The print window would stop both as well.
 */
import { REPORT_LOGO_ADDRESS } from '../../../shared/reports/page-report.ts';
import { readRecord, readText } from '../../../shared/values/read.ts';
import { resolvePdfBrandingLogo } from '../export-logo.ts';

const MAX_HTML_BYTES = 6 * 1024 * 1024;

const LOGO_SOURCE = new RegExp(
  `\\bsrc\\s*=\\s*(["'])(?:\\.\\./)?${REPORT_LOGO_ADDRESS.replaceAll('.', '\\.')}\\1`,
  'gi',
);
/** The only meta element that a document may have. */
const CHARSET = /<meta\s+charset\s*=\s*(?:"utf-8"|'utf-8'|utf-8)\s*\/?>/gi;
const ACTIVE_CONTENT = [
  /<(?:script|iframe|object|embed|applet|link|form|input|button|textarea|select|option|svg|math|audio|video|source|track|meta)\b/i,
  /\son[a-z]+\s*=/i,
  /\b(?:javascript|vbscript):/i,
  /<[^>]*\b(?:srcset|background|poster)\s*=/i,
];
const ADDRESS = /\b(?:src|href)\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]*))/gi;
const INNER_ADDRESS = /^(?:$|#|data:(?:image|font)\/)/i;
const STYLE_ADDRESS = /\burl\(\s*["']?(.{0,5})/gis;

/** Puts the office's logo in place of the page's reference to it. Without any logo, the reference is refused later. */
export function rewriteTrustedReportPdfAssets(html: string, logo = resolvePdfBrandingLogo().dataUri): string {
  return logo ? html.replace(LOGO_SOURCE, () => `src="${logo}"`) : html;
}

/** What kind of report it is: it may have a type of its own. */
export function normalizeReportPdfType(payload: Readonly<Record<string, unknown>>, html: string): string {
  const { message, meta } = readRecord(payload.logMeta);
  const given = readText(payload.reportType) || readText(readRecord(meta).reportType);
  if (/\bclass\s*=\s*(?:"[^"]*\bgraph-page\b[^"]*"|'[^']*\bgraph-page\b[^']*')/i.test(html)) {
    return 'link-analysis';
  }
  if (given) return given.toLowerCase();
  const said = readText(message).toLowerCase();
  if (said.includes('global heat')) return 'global-heat-map';
  if (said.includes('link analysis')) return 'link-analysis';
  if (said.includes('reports')) return 'global-charts';
  const beginning = html.slice(0, 4096).toLowerCase();
  if (beginning.includes('global heat map')) return 'global-heat-map';
  return beginning.includes('link analysis') ? 'link-analysis' : 'generic-report';
}

/** Returns the document as it is, or throws. The patterns don't tell text from markup. */
export function validateReportPdfHtml(html: string): string {
  if (!html.trim()) throw new Error('No report HTML provided.');
  if (Buffer.byteLength(html) > MAX_HTML_BYTES) throw new Error('Report HTML is too large to export safely.');
  const withoutCharset = html.replace(CHARSET, '');
  if (ACTIVE_CONTENT.some((pattern) => pattern.test(withoutCharset))) {
    throw new Error('Report HTML contains unsupported active content.');
  }
  if (/<base\b/i.test(html)) throw new Error('Report HTML cannot define a base URL.');
  for (const [, quoted, single, bare] of html.matchAll(ADDRESS)) {
    if (!INNER_ADDRESS.test((quoted ?? single ?? bare ?? '').trim())) {
      throw new Error('Report HTML cannot load external or local resources.');
    }
  }
  const loadsStyle = [...html.matchAll(STYLE_ADDRESS)].some(([, start = '']) => !/^(?:data:|#)/i.test(start));
  if (loadsStyle || /@import\b/i.test(html)) {
    throw new Error('Report HTML cannot load external or local stylesheet resources.');
  }
  return html;
}
