/*
 * Loads the latest system log rows, filters and pages them without asking the host again, and
 * exports them. A load goes through `setRows`, which stores the rows and rebuilds the filter
 * choices, and then through `drawPage`, which filters anew at each call. The form fields are the
 * only store of the filters, so whatever changes a field has to lead to a draw. The export of the
 * current view names the matching rows by id, while the full export hands the filters to the host.
 */
import {
  SYSLOG_FETCH_DAYS,
  SYSLOG_FETCH_LIMIT,
  type SystemLogExport,
  type SystemLogFilters,
} from '../../../src/shared/workstream/system-log.ts';
import { isSavedOutput, savedOutputFeedback } from '../../outputs/saved-output-feedback.ts';
import { formatActionError } from '../../page/action-error.ts';
import type { PageContext } from '../../page/context.ts';
import { debounce } from '../../page/debounce.ts';
import { el, make } from '../../page/elements.ts';
import { hostMessageOf } from '../../page/host-message.ts';
import { onMarkup } from '../../page/markup.ts';
import { createNewestAnswer } from '../../page/newest-answer.ts';
import { onListWork } from '../../page/pending-edits.ts';
import { followSession, onSessionEnd } from '../../page/session.ts';
import { runOnce } from '../../page/shared-dialog.ts';
import { provideView } from '../../page/view-work.ts';
import { asChoice, setSelectWithBlank } from '../../settings/settings-options.ts';
import {
  buildSysLogViewModel,
  type ChoiceFilter,
  choiceKey,
  filterSysLogRows,
  type SysLogViewModel,
  uniqueSortedLogValues,
} from './log-filters.ts';
import { buildLogStream, pageCountOf, renderSysLogPager, SYSLOG_PAGE_SIZE } from './log-stream.ts';

const FILTER_DELAY_MS = 225;
const INCOMPLETE = 'System log CSV saved; completion is incomplete.';

let context: Pick<PageContext, 'api' | 'showToast' | 'reveal'>;
/** Newest first. Null until a load has succeeded. */
let sysLogs: readonly SysLogViewModel[] | null = null;
const newestRows = createNewestAnswer(followSession);
/** File activity doesn't list them. */
let exportsUnderWay = 0;

/**
 * Typing redraws after a pause of 225 ms. It goes back to page 1, since the old page number means
 * nothing for a new set of matches.
 */
const filterSysLogs = debounce(() => drawPage(1), FILTER_DELAY_MS);

/** System Logs: the latest log rows of the whole workspace, filtered in the page. */
export const qelSystemLogsUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    provideView('syslogs', {
      enter() {
        if (sysLogs) drawPage(1); // Until the newer rows have come.
        return loadSysLogs();
      },
    });
    onMarkup('data-qel-input', { 'syslogs-filter': () => filterSysLogs() });
    onMarkup('data-qel-action', {
      'syslogs-refresh-btn': loadSysLogs,
      'syslogs-export-btn': (button) => runOnce(button, exportSystemLogs),
      'syslogs-export-full-btn': (button) => runOnce(button, exportSystemLogsFull),
      'syslogs-clear': clearSysLogFilters,
      'syslogs-page': ({ dataset }) => drawPage(Number(dataset.page)),
    });
    // A count and not a flag, because the two export buttons can each have an export running at
    // once.
    onListWork(() => exportsUnderWay > 0 && 'the export of the system logs');
    onSessionEnd(() => {
      // The rows go first: clearing the filters draws the page, and would otherwise draw the rows
      // of the ended session.
      setRows(null);
      clearSysLogFilters();
    });
  },
});

const searchBox = () => el<HTMLInputElement>('syslogs-search');
const selectOf = (filter: ChoiceFilter) => el<HTMLSelectElement>(`sl-${filter}`);

const getCurrentSysLogFilters = (): SystemLogFilters => ({
  query: searchBox().value.trim(),
  category: selectOf('category').value,
  user: selectOf('user').value,
  level: selectOf('level').value,
});

const getFilteredSysLogs = () => filterSysLogRows(sysLogs ?? [], getCurrentSysLogFilters());

async function loadSysLogs(): Promise<void> {
  await newestRows.draw(
    context.api.logsListSystem({ limit: SYSLOG_FETCH_LIMIT }),
    (rows) => {
      // Must come before the draw, as rebuilding the choices can reset a filter that the draw
      // reads.
      setRows(rows.map(buildSysLogViewModel));
      drawPage(1);
    },
    (error) => {
      // Rows from an earlier load stay in place, since a failure doesn't touch `sysLogs`.
      el('sl-failure').hidden = false;
      el('sl-failure-text').textContent = formatActionError('Loading the system logs', error);
    },
  );
}

/** Also rebuilds the filters' choices. A chosen value that no row has any more falls back to "All". */
function setRows(rows: typeof sysLogs): void {
  sysLogs = rows;
  el('sl-failure').hidden = true;
  for (const filter of ['category', 'user', 'level'] as const) {
    const select = selectOf(filter);
    const values = uniqueSortedLogValues(rows ?? [], filter);
    // Read before the select is rebuilt. Compared by key, a chosen "Error" survives when the
    // newest row spells it "error", and takes on that spelling. User names must match exactly.
    const chosen = values.find((value) => choiceKey(filter, value) === choiceKey(filter, select.value));
    // The blank choice keeps the text that it already has in the page.
    setSelectWithBlank(select, values.map(asChoice), chosen ?? '', select.options[0]?.text);
  }
}

function clearSysLogFilters(): void {
  for (const field of [searchBox(), selectOf('category'), selectOf('user'), selectOf('level')])
    field.value = '';
  // Setting a value from a script fires no input event, so the draw has to be started here.
  drawPage(1);
}

function drawPage(wanted: number): void {
  const matching = getFilteredSysLogs();
  const pageCount = pageCountOf(matching.length);
  // Asking for page 5 of 2 gives page 2, and page 0 gives page 1.
  const page = Math.min(Math.max(wanted, 1), pageCount);
  // Page 2 takes the rows at index 1000 to 1999, or fewer if the matches end sooner.
  const rows = matching.slice((page - 1) * SYSLOG_PAGE_SIZE, page * SYSLOG_PAGE_SIZE);
  const stream = el('syslogs-stream');
  stream.scrollTop = 0;
  // Before the first load the stream is left blank, because a notice about missing entries would
  // claim something not yet known.
  stream.replaceChildren(sysLogs && !rows.length ? emptyNotice() : buildLogStream(rows));
  renderSysLogPager(matching.length, page);
  el('sl-count').textContent = sysLogs ? `${matching.length} matched / ${sysLogs.length} loaded` : '—';
  el('sl-status').textContent =
    `Latest ${SYSLOG_FETCH_DAYS} days - up to ${SYSLOG_FETCH_LIMIT.toLocaleString()} rows - page ${page} of ${pageCount}`;
}

function emptyNotice(): HTMLElement {
  // Any filled filter selects the first text, which points to the full export as the way to older
  // rows.
  const text = Object.values(getCurrentSysLogFilters()).some(Boolean)
    ? `No log entries of the latest ${SYSLOG_FETCH_DAYS} days match the current filters. “Export Full Results” also finds older ones.`
    : 'No log entries to display.';
  return make('div', { class: 'empty' }, make('p', {}, text));
}

async function exportSystemLogs(): Promise<void> {
  // Carries out a redraw that is still waiting, so that the screen shows the same filters as the
  // export uses.
  filterSysLogs.flush();
  // The ids of all matching rows on all pages, not just of the page on screen.
  const ids = getFilteredSysLogs().map(({ raw }) => raw.id);
  if (!ids.length) return context.showToast('No log entries to export', 'error');
  const opts = { filters: getCurrentSysLogFilters(), ids, limit: SYSLOG_FETCH_LIMIT };
  await reportExport(
    context.api.logsExportSystem({ opts }),
    'Exported current view',
    'System log export failed',
  );
}

/**
 * Unlike the export of the current view, this one doesn't stop when nothing matches here, since
 * older rows that aren't loaded may match.
 */
function exportSystemLogsFull(): Promise<void> {
  filterSysLogs.flush();
  const request = context.api.logsExportSystemFiltered({
    filters: getCurrentSysLogFilters(),
    allHistory: true,
  });
  return reportExport(request, 'Exported full results', 'Full system log export failed');
}

async function reportExport(
  request: Promise<SystemLogExport>,
  exported: string,
  failed: string,
): Promise<void> {
  exportsUnderWay += 1;
  // A rejected request becomes an ordinary answer with an `error`, so the count above is lowered
  // again in either case.
  const answer = await request.catch((error) => ({ error: hostMessageOf(error) }));
  exportsUnderWay -= 1;
  // An answer that is neither a saved output nor an error shows no message.
  if (isSavedOutput(answer)) {
    const saved = `${exported} (${answer.count} system log ${answer.count === 1 ? 'entry' : 'entries'})`;
    const { tone, message } = savedOutputFeedback(answer, {
      saved,
      unverified: INCOMPLETE,
      incomplete: INCOMPLETE,
    });
    const action = context.reveal.folderButtonFor(answer.savedTo);
    // Anything but a full success stays up for 10 seconds instead of 7.
    context.showToast(message, tone, tone === 'success' ? 7000 : 10_000, action);
  } else if ('error' in answer) {
    context.showToast(`${failed}: ${answer.error || 'Export failed'}`, 'error', 7000);
  }
}
