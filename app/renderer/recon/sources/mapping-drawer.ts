/*
 * Shows how a log's columns map to event fields, lets the user change that, and parses the log or
 * saves the mapping as a template. One mutable `Mapping` object carries the state: the selects
 * write into it, the previews are drawn from it, and `candidateOf` turns it into what the host
 * gets. It starts either from a fresh import or from the stored log plus a preview. Changes stay
 * in the drawer until the user confirms or saves.
 */
import { reconChannels } from '../../../src/shared/channels/recon.ts';
import { codeOf } from '../../../src/shared/errors.ts';
import type {
  ReconCandidateMapping,
  ReconSourceImportResult,
  ReconSourcePreview,
} from '../../../src/shared/recon/recon-answers.ts';
import { formatActionError } from '../../page/action-error.ts';
import type { PageContext } from '../../page/context.ts';
import { icon, make } from '../../page/elements.ts';
import { hostMessageOf } from '../../page/host-message.ts';
import { onMarkup } from '../../page/markup.ts';
import { createNewestAnswer } from '../../page/newest-answer.ts';
import { gateOf } from '../../page/role-gates.ts';
import { runOnce } from '../../page/shared-dialog.ts';
import { closeDrawer, type DrawerContent, forgetTyped, isInDrawer, openDrawer } from '../drawer.ts';
import { followReconSession, reloadSource } from '../records.ts';
import { onTabShown, recon } from '../state.ts';
import { showStatus } from '../status.ts';
import {
  columnTable,
  dateOrderSelect,
  type Mapping,
  matchLegend,
  needsDateOrder,
  needsTimeZone,
  previewTable,
  showDateOrder,
  timestampPreview,
  timeZoneSelect,
} from './mapping-parts.ts';
import { parseSource } from './parse-source.ts';

let context: Pick<PageContext, 'api' | 'showToast'>;
/**
 * Shared by the opening of the drawer and the re-reading after a change, so that a request of one
 * kind can supersede one of the other.
 */
const newestPreview = createNewestAnswer(followReconSession);

/** The drawer in which each column of a log gets its field. */
export const qelReconMapping = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'recon-open-mapping': ({ dataset }) => openMapping(Number(dataset.sourceId)),
    });
    onTabShown(newestPreview.drop);
  },
});

/**
 * The fields are copied because the column table edits them in place. A required date order starts
 * as '', which makes the user choose before parsing.
 */
export const mappingOfImport = (added: ReconSourceImportResult): Mapping => ({
  ...added,
  fields: { ...added.mapping },
  dateOrder: added.dateOrderRequired ? '' : added.dateOrder,
  readIn: '',
  timeZone: '',
  previewError: '',
});

/** Without a preview, the columns can still be mapped. */
async function openMapping(sourceId: number): Promise<void> {
  const source = recon.sources.find(({ id }) => id === sourceId);
  if (!source) return;
  // Complete enough to map without a preview: with no time zones and no open dates, neither choice
  // is demanded. The copy of the fields keeps edits out of `recon.sources`.
  const stored: Mapping = {
    sourceId,
    headers: source.originalHeaders,
    fields: { ...source.mappedHeaders },
    confidence: {},
    preview: [],
    previewError: '',
    dateOrder: source.dateOrder,
    dateOrderInference: 'none',
    firstTime: null,
    timeZones: [],
    readIn: '',
    timeZone: '',
  };
  // A refusal and a thrown error both still open the drawer, with the reason in place of the
  // preview.
  await newestPreview.draw(
    context.api.reconSourceGetPreview(sourceId),
    (answer) =>
      showMapping(answer.ok ? withPreview(stored, answer) : { ...stored, previewError: answer.reason }),
    (error) =>
      showMapping({ ...stored, previewError: hostMessageOf(error) || 'Could not load source preview.' }),
  );
}

/**
 * An order that must be chosen beats the stored one; otherwise the host's suggestion wins, so a
 * stored 'dmy' with a suggested 'mdy' shows 'mdy'. `readIn` and `timeZone` start out equal, but
 * only `timeZone` follows the select.
 */
const withPreview = (stored: Mapping, answer: ReconSourcePreview): Mapping => ({
  ...stored,
  preview: answer.preview,
  confidence: answer.confidence,
  dateOrderInference: answer.dateOrderInference,
  firstTime: answer.firstTime,
  timeZones: answer.timeZones,
  readIn: answer.timeZone ?? '',
  timeZone: answer.timeZone ?? '',
  dateOrder: answer.dateOrderRequired ? '' : answer.dateOrderSuggestion || stored.dateOrder,
});

/**
 * Used for both the preview and the parse, so the two send the host the same reading of the
 * choices. An order not yet chosen goes out as 'auto', and an empty time zone is left out.
 */
const candidateOf = ({ fields, dateOrder, timeZone, expected }: Mapping): ReconCandidateMapping => ({
  mappedHeaders: fields,
  dateOrder: dateOrder || 'auto',
  ...(timeZone && { timeZone }),
  ...(expected && { expected }),
});

/**
 * Notes the log's stored state as the user knows it, taken from `recon` and not from the edited
 * mapping, so the user's own edits don't count as a difference.
 */
function expectShown(mapping: Mapping): void {
  const source = recon.sources.find(({ id }) => id === mapping.sourceId);
  if (!source) return;
  const { mappedHeaders, dateOrder, timeZone } = source;
  mapping.expected = { mappedHeaders, dateOrder, timeZone };
}

export function showMapping(mapping: Mapping): void {
  expectShown(mapping);
  const dateOrder = dateOrderSelect(mapping, readAgain);
  const timeZone = timeZoneSelect(mapping, readAgain);
  const templateName = make('input', {
    type: 'text',
    id: 'recon-tpl-name',
    placeholder: 'Template name (optional)...',
    'aria-label': 'Template name',
  });
  const timestamp = make('dl', { class: 'facts', id: 'recon-ts-preview' });
  const preview = make('div', {
    class: 'table-wrap',
    tabindex: 0,
    role: 'region',
    'aria-label': 'Data Preview',
  });
  function drawPreviews(): void {
    timestamp.replaceChildren(...timestampPreview(mapping));
    preview.replaceChildren(previewTable(mapping));
    // Can change the mapping as well: once the dates turn out to be open, 'auto' goes back to ''.
    showDateOrder(dateOrder, mapping);
  }
  drawPreviews();

  /** Shows how the host reads the log's first time after a change. */
  function readAgain(): void {
    mapping.firstTime = 'Reading…';
    drawPreviews();
    const show = (change: Partial<Mapping>) => {
      Object.assign(mapping, change);
      drawPreviews();
    };
    void newestPreview.draw(
      context.api.reconSourceGetPreview(mapping.sourceId, candidateOf(mapping)),
      (answer) => {
        // A string in `firstTime` is shown as a sentence, so the reason appears where the time
        // would be.
        if (!answer.ok) return show({ firstTime: answer.reason });
        const { firstTime, dateOrderInference } = answer;
        // Only the reading of the time is taken over; the user's choices and the rows of the
        // preview stay.
        show({ firstTime, dateOrderInference });
      },
      (error) => show({ firstTime: hostMessageOf(error) }),
    );
  }

  /** The date order and the time zone must be chosen first. */
  const isReady = (message: string, missing: HTMLSelectElement, isMissing: boolean): boolean => {
    if (!isMissing) return true;
    showStatus(message, 'warning', 5000);
    missing.focus();
    return false;
  };
  // Worked out at each click, because the need for an order changes with the columns and the
  // choice.
  const hasDateOrder = (message: string) => isReady(message, dateOrder, needsDateOrder(mapping));
  const save = make(
    'button',
    { type: 'button', class: 'btn shows-busy', ...gateOf(reconChannels.reconTemplateSave) },
    'Save',
  );
  save.addEventListener('click', () => {
    const name = templateName.value.trim();
    // The typed name is forgotten only after a successful save, so a failed one still counts as
    // unsaved text.
    if (!name) templateName.focus();
    else if (hasDateOrder('Select the numeric date order before saving this template.'))
      void runOnce(save, async () => (await saveTemplate(name, mapping)) && forgetTyped(templateName));
  });
  const cancel = make('button', { type: 'button', class: 'btn btn-ghost' }, 'Cancel');
  cancel.addEventListener('click', closeDrawer);
  const confirm = make(
    'button',
    { type: 'button', class: 'btn btn-primary shows-busy', ...gateOf(reconChannels.reconParseSource) },
    'Confirm & Parse',
  );
  // The checks stop at the first missing choice, so the user gets one message and one focused list
  // at a time. `content` is declared further down, which works because this runs only on a click.
  confirm.addEventListener('click', () => {
    if (
      hasDateOrder('Select the numeric date order before parsing this source.') &&
      isReady('Select the time zone before parsing this source.', timeZone, needsTimeZone(mapping))
    )
      void runOnce(confirm, () => parseMapped(mapping, content));
  });

  const parts = [
    make(
      'p',
      { class: 'field-hint' },
      'Map each column to a standard QEL field. Events from all sources merge into a single timeline using these fields - so "Description" in one log and "Events" in another can both map to ',
      make('b', {}, 'Description / Message'),
      " and they'll appear identically in the feed.",
    ),
    timestamp,
    make(
      'div',
      { class: 'field' },
      make('label', { for: dateOrder.id }, 'Numeric date order'),
      dateOrder,
      make(
        'span',
        { class: 'field-hint' },
        'QEL preserves the source text and stores this choice with the source and saved template.',
      ),
    ),
    ...(mapping.timeZones.length ? [timeZoneField(mapping, timeZone)] : []),
    columnTable(mapping, readAgain),
    matchLegend(),
    ...dataPreview(mapping, preview),
    make('div', { class: 'line' }, templateName, save),
    make('div', { class: 'drawer-footer' }, cancel, confirm),
  ];
  const content: DrawerContent = {
    title: 'Column Mapping',
    isWide: true,
    // The parts are added only to an empty body; drawing again leaves the selects and the typed
    // name alone.
    draw: (body) => body.childElementCount || body.append(...parts),
    whyGone: () =>
      recon.sources.some(({ id }) => id === mapping.sourceId) ? '' : 'This log has been removed.',
  };
  void openDrawer(content);
}

function timeZoneField({ timeZones, readIn }: Mapping, select: HTMLElement): HTMLElement {
  // The first zone is this computer's, the rest come from other logs. With Europe/Berlin and UTC
  // and no earlier reading, the hint names UTC for the other logs and Europe/Berlin for this
  // computer.
  const [own, ...others] = timeZones;
  const known = readIn
    ? `This log was read in ${readIn} time.`
    : `Other logs of this reconstruction were read in ${others.join(' and ')} time, but this computer uses ${own}.`;
  return make(
    'div',
    { class: 'field' },
    make('label', { for: select.id }, 'Time zone'),
    select,
    make(
      'span',
      { class: 'field-hint' },
      `${known} Select where this log's clock stands. Times that name their own zone keep it.`,
    ),
  );
}

/**
 * An error puts a banner in place of the table, and a log without rows gets nothing. The table
 * passed in is the element that `drawPreviews` refills, so it must not be copied.
 */
function dataPreview({ preview, previewError }: Mapping, table: HTMLElement): readonly HTMLElement[] {
  if (previewError) {
    const message = make('span', {}, make('b', { class: 'block' }, 'Preview unavailable'), previewError);
    return [make('div', { class: 'banner tone-warning' }, icon('triangle-exclamation'), message)];
  }
  if (!preview.length) return [];
  return [make('h3', {}, 'Data Preview - raw values (first 5 rows)'), table];
}

async function parseMapped(mapping: Mapping, content: DrawerContent): Promise<void> {
  try {
    const isParsed = await parseSource(
      recon.session?.id ?? 0,
      mapping.sourceId,
      { refused: 'Could not parse the selected source.' },
      candidateOf(mapping),
    );
    // The user may have opened something else during the parse, and that must stay open.
    if (isParsed && isInDrawer(content)) closeDrawer();
  } catch (error) {
    context.showToast(formatActionError('Parsing the source', error), 'error', 7000);
    if (codeOf(error) !== 'QEL_CHANGED_MEANWHILE') return;
    // The reload has to come first: `expectShown` then notes the new stored state, and the user
    // can confirm the same mapping again. The other way round, the outdated state would be sent
    // once more.
    await reloadSource(mapping.sourceId);
    expectShown(mapping);
  }
}

/** Columns without a field belong to the template, which fits only logs with exactly its columns. */
async function saveTemplate(
  name: string,
  { sourceId, headers, fields, dateOrder }: Mapping,
): Promise<boolean> {
  const category = recon.sources.find(({ id }) => id === sourceId)?.category ?? 'access';
  // With the columns Time and Door, of which only Time is mapped, this gives Time its field and
  // Door ''.
  const mapped = Object.fromEntries(headers.map((header) => [header, fields[header] ?? '']));
  try {
    await context.api.reconTemplateSave(name, category, mapped, dateOrder || 'auto');
    showStatus(`Template "${name}" saved.`, 'success', 3000);
    return true;
  } catch (error) {
    context.showToast(formatActionError('Saving the template', error), 'error', 7000);
    // The error has been shown here, so the caller only needs to know that the name must be kept.
    return false;
  }
}
