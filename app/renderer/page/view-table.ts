/*
 * Describes each view of the page as plain data: its titles, sidebar item, access rule, loading
 * text and top bar buttons. Switching looks the wanted name up in the list of names, checks the
 * gate, then takes the titles, the sidebar item and the buttons from the view's entry; entering
 * the view reads the loading text for its cover. Buttons hold no handlers. They become markup with
 * an action name, and a module that answers this name does the work.
 */
import type { ChannelTable, Role } from '../../src/shared/channels/define.ts';
import { channels } from '../../src/shared/channels/index.ts';

/**
 * The names are also the ends of element ids: switching looks up `view-dashboard`, `view-case` and
 * so on for every name here, so a new name needs its element in the page.
 */
export const VIEW_NAMES = [
  'dashboard',
  'case',
  'intake',
  'library',
  'timeline',
  'maps',
  'workstream',
  'reports',
  'global-heatmap',
  'settings',
  'all-cases',
  'global-search',
  'syslogs',
  'export-preview',
  'graph',
  'recon',
] as const;

/**
 * Derived from the list, so that a name added there without an entry in `VIEWS` is a type error.
 */
export type ViewName = (typeof VIEW_NAMES)[number];

export interface TopbarButton {
  readonly label: string;
  readonly icon: string;
  /**
   * Becomes the element's id, and also its action name if `action` is left out:
   * `maps-fit-items-topbar` serves as both, while `ghm-fit-topbar` is only the id beside the
   * action `global-heat-fit`.
   */
  readonly id?: string;
  /** The name in `data-qel-action`; the id, where this is left out. Until a module answers it, the button isn't shown. */
  readonly action?: string;
  /**
   * Written to `data-view`; it names the target of a `switch-view` button.
   */
  readonly view?: ViewName;
  /**
   * Adds the class `btn-primary` or `btn-ghost`; without it the button keeps the plain `btn
   * btn-sm` look.
   */
  readonly look?: 'primary' | 'ghost';
  /** The channel that the button calls; only roles allowed to call it see the button. */
  readonly channel?: ChannelTable[string];
  readonly title?: string;
}

export interface View {
  /**
   * Used in the top bar, the window title and the view's accessible name. It also begins the
   * failure message, as in "Case Workspace could not load", so it must read well there.
   */
  readonly title: string;
  /** The page label, where it differs from the title. */
  readonly label?: string;
  /**
   * The id of the sidebar element to mark as active. It can't be built from the view's name:
   * `library` marks `nav-evidence` and `workstream` marks `nav-findings`. If no item has this id,
   * none is marked.
   */
  readonly navItem: string;
  /** The minimum role for the view, and the action named in the refusal. */
  readonly gate?: { readonly minimum: Role; readonly action: string };
  /** The top bar names the open case beside the title. */
  readonly showsCaseNumber?: true;
  /** The text shown while the view loads. */
  readonly loading?: string;
  /**
   * Shown in this order, less those that no module answers yet. An empty list leaves the bar
   * empty.
   */
  readonly buttons: readonly TopbarButton[];
}

/**
 * Shared by the dashboard and the list of all cases, so a change here shows in both.
 */
const NEW_CASE: TopbarButton = {
  label: 'New Case',
  icon: 'plus',
  action: 'open-new-case-wizard',
  look: 'primary',
  channel: channels.caseCreate,
};
const VERIFY_ZIP: TopbarButton = {
  label: 'Verify ZIP',
  icon: 'file-shield',
  action: 'open-verify-zip-modal',
  look: 'ghost',
  channel: channels.packageOpenAndVerifyZip,
  title: 'Open a ZIP export package and verify all file hashes against the embedded manifest',
};
/**
 * The channel gives the button the role needed for the preview's data, although its action is the
 * general `switch-view`. The file intake spreads this object to add its own look, which leaves the
 * button of the case view as it is.
 */
const EXPORT_PREVIEW: TopbarButton = {
  label: 'Export Preview',
  icon: 'box-archive',
  action: 'switch-view',
  view: 'export-preview',
  channel: channels.caseGetExportPlanPreview,
};

/**
 * The optional fields decide how a view opens. Only `syslogs` has a gate: a user below `officer`
 * is refused before the current view is left. A view without a `loading` text, such as `maps`,
 * gets no cover while it loads.
 */
export const VIEWS: Readonly<Record<ViewName, View>> = {
  dashboard: {
    title: 'Dashboard',
    navItem: 'nav-dashboard',
    showsCaseNumber: true,
    buttons: [
      { label: 'All Cases', icon: 'folder-open', action: 'switch-view', view: 'all-cases' },
      NEW_CASE,
    ],
  },
  case: {
    title: 'Case Workspace',
    navItem: 'nav-case',
    showsCaseNumber: true,
    loading: 'Loading case workspace...',
    buttons: [
      VERIFY_ZIP,
      EXPORT_PREVIEW,
      {
        label: 'Add Files',
        icon: 'plus',
        action: 'case-add-files',
        look: 'primary',
        channel: channels.evidenceAdd,
      },
    ],
  },
  intake: {
    title: 'File Intake',
    navItem: 'nav-intake',
    showsCaseNumber: true,
    buttons: [{ ...EXPORT_PREVIEW, look: 'primary' }],
  },
  library: {
    title: 'Evidence Library',
    navItem: 'nav-evidence',
    loading: 'Loading evidence library...',
    buttons: [],
  },
  timeline: {
    title: 'Audit Timeline',
    label: 'Timeline',
    navItem: 'nav-timeline',
    showsCaseNumber: true,
    loading: 'Loading audit timeline...',
    buttons: [
      {
        label: 'Export full timeline PDF',
        icon: 'file-pdf',
        action: 'print-timeline-pdf',
        channel: channels.timelineExportPdf,
        title: 'Exports the full case audit timeline, not only the selected window',
      },
    ],
  },
  maps: {
    title: 'Incident Map',
    navItem: 'nav-maps',
    showsCaseNumber: true,
    buttons: [
      {
        label: 'Export PDF',
        icon: 'file-pdf',
        id: 'maps-export-report-pdf-topbar',
        channel: channels.incidentMapExportPdf,
      },
      { label: 'Center Map', icon: 'crosshairs', id: 'maps-fit-items-topbar' },
    ],
  },
  workstream: { title: 'Workstream', navItem: 'nav-findings', showsCaseNumber: true, buttons: [] },
  reports: {
    title: 'Reports & Analytics',
    label: 'Reports',
    navItem: 'nav-reports',
    buttons: [
      { label: 'Export PDF', icon: 'file-pdf', id: 'rpt-export-pdf', channel: channels.reportsExportPdf },
      { label: 'Export CSV', icon: 'file-csv', id: 'rpt-export-csv', channel: channels.reportsExportCsv },
    ],
  },
  'global-heatmap': {
    title: 'Global Heat Map',
    navItem: 'nav-global-heatmap',
    buttons: [
      {
        label: 'Export PDF',
        icon: 'file-pdf',
        id: 'ghm-export-pdf-topbar',
        action: 'global-heat-export-pdf',
        channel: channels.globalHeatMapExportPdf,
      },
      { label: 'Center Heat Map', icon: 'crosshairs', id: 'ghm-fit-topbar', action: 'global-heat-fit' },
      { label: 'Refresh', icon: 'rotate', id: 'ghm-refresh-topbar', action: 'global-heat-refresh' },
    ],
  },
  settings: { title: 'Settings', navItem: 'nav-settings', buttons: [] },
  'all-cases': { title: 'All Cases', navItem: 'nav-cases', buttons: [NEW_CASE] },
  'global-search': { title: 'Search', navItem: 'nav-global-search', buttons: [] },
  syslogs: {
    title: 'System Logs',
    navItem: 'nav-syslogs',
    gate: { minimum: 'officer', action: 'view system logs' },
    loading: 'Loading system logs...',
    buttons: [
      { label: 'Refresh', icon: 'rotate', id: 'syslogs-refresh-btn' },
      {
        label: 'Export View CSV',
        icon: 'file-csv',
        id: 'syslogs-export-btn',
        channel: channels.logsExportSystem,
      },
      {
        label: 'Export Full Results',
        icon: 'file-csv',
        id: 'syslogs-export-full-btn',
        channel: channels.logsExportSystemFiltered,
      },
    ],
  },
  'export-preview': {
    title: 'Export Preview',
    navItem: 'nav-export-preview',
    showsCaseNumber: true,
    loading: 'Preparing export preview...',
    buttons: [
      VERIFY_ZIP,
      {
        label: 'Export Package',
        icon: 'box-archive',
        action: 'case-export-package',
        look: 'primary',
        channel: channels.caseExportFull,
      },
    ],
  },
  graph: {
    title: 'Link Analysis',
    navItem: 'nav-graph',
    showsCaseNumber: true,
    loading: 'Building link analysis...',
    buttons: [],
  },
  recon: {
    title: 'Timeline Reconstruction',
    navItem: 'nav-recon',
    showsCaseNumber: true,
    buttons: [
      {
        label: 'New Session',
        icon: 'plus',
        action: 'recon-new-session',
        look: 'primary',
        channel: channels.reconSessionCreate,
      },
    ],
  },
};
