/*
 * Turns the outcome of a verification into the page elements that show it. `renderResults` is the
 * way in: it has the results judged, puts them in order, groups them by type and hands each group
 * to the drawing functions below it. The verdict feeds the banner and the counts, while the groups
 * feed both the row of chips and the detailed lists, so a chip's link and its section agree on the
 * type as their id. Nothing here changes the outcome or touches the document; the caller gets the
 * elements and places them. Names and other values from the package go through `packageText` or
 * `showHiddenControls` before they are shown.
 */
import { make } from '../renderer/page/elements.ts';
import { APP_PRODUCT_NAME } from '../src/shared/app-meta.ts';
import { SECTION_TITLES } from '../src/shared/packages/manifest-rules.ts';
import { wrongFirst } from '../src/shared/packages/verification.ts';
import { showHiddenControls } from '../src/shared/reports/html.ts';
import { countOf } from '../src/shared/text.ts';
import { readList, readRecord, readText } from '../src/shared/values/read.ts';
import type { ResultType, Status, VerifierResult } from './compare-files.ts';
import { fmtBytes, fmtDate } from './format.ts';
import { longPathAdvice } from './long-paths.ts';
import { judgeResults } from './verdict.ts';
import type { VerificationOutcome } from './verify-package.ts';

/**
 * One group of results that share a type. `renderResults` drops empty groups, and the results keep
 * the order it gave them.
 */
interface Section {
  readonly type: ResultType;
  readonly results: readonly VerifierResult[];
}

/**
 * Holds only for a section made up of undeclared files. With 120 of them, 50 get a row and a last
 * line speaks of 70 more.
 */
const MAX_LISTED_UNDECLARED_FILES = 50;
const UNREADABLE_FILES_NOTE = `The browser could not open the files or folders marked COULD NOT READ. ${longPathAdvice('Their')}`;

/**
 * The order of the keys is the order in which `renderResults` builds its sections: the shared
 * titles first, then the three added here. A result whose type has no key here would get no
 * section at all, which the `Record` type rules out at compile time.
 */
const TITLES: Readonly<Record<ResultType, string>> = {
  ...SECTION_TITLES,
  unlisted_folder: 'Folders That Could Not Be Opened',
  unexpected_file: 'Unexpected Files',
  file_manager_file: 'Left by a File Manager',
};
/**
 * Labels for the chips of the tally, where the full titles would take too much room.
 * `file_manager_file` has an entry because the `Record` type demands it, though `renderResults`
 * draws no chip for it.
 */
const SHORT_TITLES: Readonly<Record<ResultType, string>> = {
  digital: 'Digital',
  reference_photo: 'Photos',
  physical: 'Physical',
  coc_pdf: 'COC',
  statement_file: 'Statements',
  report_pdf: 'Report',
  timeline_pdf: 'Timeline',
  link_analysis_pdf: 'Link Analysis',
  map_file: 'Map',
  recon_file: 'Recon',
  manifest_pdf: 'Manifest',
  auxiliary: 'Verifier',
  unlisted_folder: 'Folders',
  unexpected_file: 'Unexpected',
  file_manager_file: 'File manager',
};
/**
 * The tone is a CSS class, used for a file's row and also for the verdict banner, which borrows
 * the looks of INTACT and MODIFIED.
 */
const LOOKS: Readonly<Record<Status, { readonly mark: string; readonly tone: string }>> = {
  INTACT: { mark: 'OK', tone: 'tone-success' },
  MODIFIED: { mark: 'X', tone: 'tone-danger' },
  MISSING: { mark: '-', tone: 'tone-neutral' },
  'COULD NOT READ': { mark: '!', tone: 'tone-danger' },
  'NOT IN MANIFEST': { mark: 'X', tone: 'tone-danger' },
  'FROM A FILE MANAGER': { mark: '-', tone: 'tone-neutral' },
};

const isIntact = ({ status }: VerifierResult): boolean => status === 'INTACT';
/**
 * True for files that were found without being declared. This decides both whether a section may
 * be cut short and whether a row spells out its path.
 */
const isUndeclared = ({ status }: VerifierResult): boolean =>
  status === 'NOT IN MANIFEST' || status === 'FROM A FILE MANAGER';
/**
 * Used for ordering only. Leftovers of a file manager count as right here, so they don't pull
 * their section up among the wrong ones, although `isIntact` is false for them.
 */
const isRight = (result: VerifierResult): boolean =>
  isIntact(result) || result.status === 'FROM A FILE MANAGER';

/**
 * Hidden from screen readers because the same fact stands next to it in words: the status in a
 * row, the label in the banner.
 */
const markOf = (status: Status) => make('span', { class: 'mark', 'aria-hidden': 'true' }, LOOKS[status].mark);

/** Text from the package: a direction override must not disguise a name. */
export const packageText = (text: string) => make('bdi', {}, showHiddenControls(text));

export function renderResults(outcome: VerificationOutcome): HTMLElement[] {
  const verdict = judgeResults(outcome.results);
  // The banner knows two looks, so missing or unreadable files also give it the look of MODIFIED.
  const status = verdict.isVerified ? 'INTACT' : 'MODIFIED';
  // Ordered once, before the grouping: `filter` keeps the order of what it is given, so each
  // section inherits it.
  const ordered = wrongFirst(outcome.results, isRight);
  // The same ordering, applied to whole sections. One result that isn't right is enough to make
  // its section count as wrong.
  const sections = wrongFirst(
    (Object.keys(TITLES) as ResultType[])
      .map((type) => ({ type, results: ordered.filter((result) => result.type === type) }))
      .filter(({ results }) => results.length),
    ({ results }) => results.every(isRight),
  );
  // The heading's `tabindex` of -1 lets a script move the focus to the verdict without adding a
  // stop for the Tab key. Optional parts are spread from an array that is empty when they don't
  // apply.
  return [
    drawFacts(outcome),
    make(
      'h2',
      { id: 'verdict', class: `banner verdict ${LOOKS[status].tone}`, tabindex: -1 },
      markOf(status),
      make('span', {}, verdict.label),
    ),
    ...(verdict.unreadable || verdict.unopened
      ? [make('p', { class: 'banner tone-warning' }, UNREADABLE_FILES_NOTE)]
      : []),
    drawCounts(verdict),
    make(
      'ul',
      { class: 'tally' },
      ...sections.filter(({ type }) => type !== 'file_manager_file').map(drawTally),
    ),
    ...sections.map(drawSection),
  ];
}

/**
 * Reads the manifest field by field through the `read` helpers, since its values come from the
 * package and not from this program.
 */
function drawFacts({ manifest, label }: VerificationOutcome): HTMLElement {
  const ofCase = readRecord(manifest.case);
  // Each list becomes one string, such as "Digital, Photos". An empty list becomes an empty
  // string, which leaves its line out below.
  const [included, excluded] = ['included', 'excluded'].map((list) =>
    readList(readRecord(manifest.sections)[list]).map(readText).join(', '),
  );
  // `Object.entries` keeps the order in which these keys are written, so this is also the order on
  // the page. A fact that is present but empty shows as "-".
  const facts = Object.entries({
    'Package:': label,
    'Case No:': readText(ofCase.caseNo),
    'Case Title:': readText(ofCase.title),
    'Investigator:': readText(ofCase.investigator),
    'Exported:': fmtDate(readText(manifest.exportedAt)),
    'Exported by:': readText(manifest.exportedBy),
    'Software:': readText(manifest.software) || APP_PRODUCT_NAME,
    // Older packages don't say it.
    ...(included && { 'Contents:': included }),
    ...(excluded && { 'Not included:': excluded }),
  }).flatMap(([name, value]) => [make('dt', {}, name), make('dd', {}, packageText(value || '-'))]);
  return make('dl', { class: 'card facts' }, ...facts);
}

function drawCounts(counts: ReturnType<typeof judgeResults>): HTMLElement {
  const item = (tone: string, text: string) =>
    make('li', { class: 'line' }, make('span', { class: `dot ${tone}` }), text);
  // Returns a list of one item or none, so that the caller can spread it and a count of zero
  // leaves no trace. The intact count doesn't pass through here and is shown even when it is 0.
  const ifAny = (count: number, tone: string, text: string) => (count ? [item(tone, text)] : []);
  const { intact, modified, missing, unreadable, unopened, unexpected, fromFileManager } = counts;
  return make(
    'ul',
    { class: 'counts' },
    item('tone-success', `${intact} intact`),
    ...ifAny(modified, 'tone-danger', `${modified} modified`),
    ...ifAny(missing, 'tone-neutral', `${missing} missing`),
    ...ifAny(unreadable, 'tone-danger', `${unreadable} could not be read`),
    ...ifAny(unopened, 'tone-danger', `${countOf(unopened, 'folder')} could not be opened`),
    ...ifAny(unexpected, 'tone-danger', `${unexpected} not in manifest`),
    ...ifAny(fromFileManager, 'tone-neutral', `${fromFileManager} left by a file manager`),
  );
}

/**
 * With 8 of 10 photos intact the chip reads "Photos: 8/10 OK 2 X"; with all 10 intact it reads
 * "Photos: 10 OK". The link leads to the heading that `drawSection` gives the type as its id.
 */
function drawTally({ type, results }: Section): HTMLElement {
  const intact = results.filter(isIntact).length;
  const bad = results.length - intact;
  const link = make(
    'a',
    { class: 'chip', href: `#${type}` },
    `${SHORT_TITLES[type]}: ${intact}${bad ? `/${results.length}` : ''} OK`,
  );
  if (bad) link.append(' ', make('b', { class: 'tone-danger tone-text' }, `${bad} X`));
  return make('li', {}, link);
}

function drawSection({ type, results }: Section): HTMLElement {
  // A single declared file in the section lifts the limit, so no declared file is ever left out of
  // the list.
  const shown = results.every(isUndeclared) ? results.slice(0, MAX_LISTED_UNDECLARED_FILES) : results;
  const list = make('ul');
  for (const result of shown) list.append(drawRow(result));
  // Zero unless the list was cut, and then no closing line is added.
  const more = results.length - shown.length;
  if (more)
    list.append(
      make('li', { class: 'more muted' }, `and ${countOf(more, 'more file')} not listed in the manifest`),
    );
  return make(
    'section',
    { class: 'card files' },
    make('h3', { id: type, tabindex: -1 }, `${TITLES[type]} (${results.length})`),
    list,
  );
}

/**
 * Builds the line of one file and then appends details that depend on its status. The `title` gets
 * plain text from `showHiddenControls`, because an attribute can't hold the `bdi` element that
 * `packageText` makes.
 */
function drawRow(result: VerifierResult): HTMLElement {
  const { status, filename, originalName, relativePath, sizeBytes, sha256, actualHash } = result;
  const row = make(
    'li',
    { class: `file ${LOOKS[status].tone}` },
    markOf(status),
    make(
      'span',
      { class: 'name', title: showHiddenControls(relativePath) },
      packageText(filename || relativePath),
      ...(originalName
        ? [make('small', { class: 'muted' }, 'Original name: ', packageText(originalName))]
        : []),
    ),
    make('span', { class: 'number muted' }, fmtBytes(sizeBytes)),
    make('span', { class: 'status tone-text' }, status),
  );
  const addDetail = (tone: string, label: string, value: string) =>
    row.append(make('p', { class: `detail ${tone}` }, make('span', {}, label), packageText(value)));
  if (status === 'MODIFIED') {
    // The first 32 characters are enough to compare by eye and keep both lines short.
    addDetail('muted', 'Expected: ', `${sha256.slice(0, 32)}...`);
    addDetail('tone-text', 'Actual: ', `${actualHash?.slice(0, 32)}...`);
  }
  // The row may show just the file's name, so the full path is added where the user has to go and
  // find the file.
  if (status === 'COULD NOT READ' || isUndeclared(result))
    addDetail('muted', 'Path in package: ', relativePath);
  return row;
}
