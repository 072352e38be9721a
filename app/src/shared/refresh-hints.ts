/** A list of page areas, written as one line. */
const areas = (names: string): readonly string[] => names.split(' ');

const WHOLE_WORKSPACE = areas(
  'settings cases dashboard allCases activeCase caseWorkspace evidence intake workstream hero sidebarCounters timeline reports logs exportPreview maps',
);

/** What each kind of change touches on the page. A mutation result carries one of these lists. */
export const REFRESH_HINTS = Object.freeze({
  cases: areas('cases dashboard allCases'),
  activeCase: areas('activeCase caseWorkspace hero sidebarCounters timeline logs exportPreview maps'),
  notes: areas('activeCase caseWorkspace hero reports timeline sidebarCounters logs exportPreview maps'),
  workstream: areas(
    'activeCase caseWorkspace workstream hero sidebarCounters timeline logs dashboard allCases reports exportPreview maps',
  ),
  evidence: areas(
    'activeCase caseWorkspace evidence intake hero sidebarCounters timeline logs dashboard allCases reports exportPreview maps',
  ),
  maps: areas(
    'activeCase caseWorkspace hero sidebarCounters timeline logs dashboard allCases reports exportPreview maps',
  ),
  settings: areas('settings'),
  storageSettings: areas('settings exportPreview'),
  archive: areas(
    'cases dashboard allCases activeCase caseWorkspace hero sidebarCounters timeline reports exportPreview maps',
  ),
  export: areas(
    'activeCase caseWorkspace evidence hero sidebarCounters timeline logs reports exportPreview dashboard allCases maps',
  ),
  systemReset: WHOLE_WORKSPACE,
  systemRestore: WHOLE_WORKSPACE,
});
