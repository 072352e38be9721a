export interface SettingsTab {
  readonly id: string;
  readonly label: string;
  /** Starts a new group of the navigation. */
  readonly section?: string;
  /** Roles below administrator may read a `managed` pane, and don't see an `admin-only` one. */
  readonly access: 'managed' | 'admin-only' | 'everyone';
  /** The warning for another role that asks for an `admin-only` pane. */
  readonly refusal?: string;
  /** A chip in the navigation entry, hidden until the pane's module shows it. */
  readonly badge?: { readonly id: string; readonly text: string };
}

/**
 * The tabs in navigation order. A tab is shown once a module has called `provideSettingsPane` for it; its markup is
 * `fragments/settings/<id>.html`, a `.stt-pane` with the id `stt-pane-<id>`.
 */
export const SETTINGS_TABS = [
  { id: 'case-numbering', label: 'Case Numbering', access: 'managed', section: 'Case Config' },
  { id: 'export-folders', label: 'Export Folders', access: 'managed' },
  { id: 'case-types', label: 'Case Types', access: 'managed' },
  { id: 'file-naming', label: 'File Naming', access: 'managed', section: 'File Intake' },
  { id: 'locations', label: 'Locations', access: 'managed' },
  { id: 'doc-types', label: 'Document Types', access: 'managed' },
  { id: 'priority-tags', label: 'Priority Tags', access: 'managed' },
  { id: 'classifications', label: 'Classifications', access: 'managed' },
  { id: 'storage', label: 'Storage & Export', access: 'managed' },
  { id: 'maps', label: 'Maps', access: 'managed', section: 'System' },
  { id: 'teams', label: 'Teams', access: 'managed' },
  { id: 'users', label: 'Users & Roles', access: 'managed' },
  { id: 'appearance', label: 'Appearance', access: 'everyone' },
  {
    id: 'branding',
    label: 'Branding',
    access: 'admin-only',
    refusal: 'Only administrators can manage PDF report branding.',
  },
  { id: 'updates', label: 'Updates', access: 'everyone', badge: { id: 'stt-updates-badge', text: 'New' } },
  { id: 'database', label: 'Database', access: 'admin-only' },
  { id: 'about', label: 'About', access: 'everyone' },
] as const satisfies readonly SettingsTab[];

export type SettingsTabId = (typeof SETTINGS_TABS)[number]['id'];
