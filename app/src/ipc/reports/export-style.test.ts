/*
 * Checks the shared print blocks by the HTML they yield: which tokens are wrapped against line
 * breaks, which elements vanish when their input is empty, and when a stored custom logo gives way
 * to the built-in one. The logo test works on real files in a new temporary folder, and its steps
 * build on one another.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { getBrandingDir, readChosenLogo, saveBrandingLogo } from '../../utils/branding/branding-store.ts';
import { vouchNotNamedByPage } from '../../utils/files/index.ts';
import {
  buildExportChipRowHtml,
  buildExportHeaderHtml,
  buildExportStatsGridHtml,
  buildPdfMetadataText,
  getExportLogoDataUri,
  keepPrintTokensTogether,
  resolvePdfBrandingLogo,
} from './export-style.ts';

test('short identifiers and times with their offset are kept on one line, in text only', () => {
  const marked = (document: string) =>
    keepPrintTokensTogether(document).replace(/<span style="white-space:nowrap">(.*?)<\/span>/g, '[$1]');
  for (const expected of [
    '[CASE-2031-0042] on [2031-04-05], [14:05:09 UTC-02:00] or [2:05 PM UTC]',
    'CASE-2031-0042424 well-known x_EV-0042 EV-0042_x UTC-05',
    '<head>EV-1</head><body id="EV-2">[EV-3]<style>.a-1{}</style><svg><title>A-1</title><text>EV-4</text></svg>[EV-5]',
  ]) {
    // The expected string without its brackets is the input, so a sample can't contain brackets of
    // its own.
    assert.equal(marked(expected.replace(/[[\]]/g, '')), expected);
  }
  assert.equal(
    String(buildPdfMetadataText('<9 UTC-05:00')),
    '&lt;9 <span class="export-utc-offset">UTC-05:00</span>',
  );
});

test('blocks leave out what is empty', () => {
  // Reads just the first class of an element, without its `export-` prefix, in document order.
  const classesOf = (block: unknown) =>
    [...String(block).matchAll(/class="export-([\w-]+)/g)].map(([, name]) => name).join(' ');
  assert.equal(classesOf(buildExportHeaderHtml()), 'header brand kicker title meta logo-wrap logo');
  const bare = buildExportHeaderHtml({
    eyebrow: '',
    logoDataUri: null,
    subtitleLines: [''],
    metaLines: ['', 'a'],
  });
  // The `subtitle` after `meta` belongs to the meta line 'a', which uses the same class. The empty
  // subtitle line leaves no element.
  assert.equal(classesOf(bare), 'header brand title meta subtitle');
  assert.equal(classesOf(buildExportChipRowHtml([{}, { value: 'a' }])), 'chip-row chip');
  assert.equal(`${buildExportChipRowHtml([{ label: '' }])}${buildExportStatsGridHtml([{}])}`, '');
});

test('a custom logo is printed only while its file is unchanged', () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'logo-'));
  const resolved = () => {
    const { source, reason, dataUri } = resolvePdfBrandingLogo({ dataDir });
    return [source, reason, dataUri === getExportLogoDataUri()];
  };
  assert.deepEqual(resolved(), ['default', 'metadata_missing', true]);
  const logo = vouchNotNamedByPage(join(dataDir, 'logo.svg'));
  writeFileSync(logo, '<svg width="220" height="88"></svg>');
  saveBrandingLogo(readChosenLogo(logo), { dataDir });
  assert.deepEqual(resolved(), ['custom', null, false]);
  const stored = readdirSync(getBrandingDir({ dataDir })).find((name) => name.endsWith('.svg')) ?? '';
  // Swapping the attributes keeps the size and the length, so only the hash can reveal the change.
  writeFileSync(join(getBrandingDir({ dataDir }), stored), '<svg height="88" width="220"></svg>');
  assert.deepEqual(resolved(), ['default', 'hash_mismatch', true]);
});
