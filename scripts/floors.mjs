/** Checks the layers ("floors"): a file may import from its own layer and those below, never from above. */
import { readdir, readFile } from 'node:fs/promises';
import { dirname, join, relative, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';

/**
 * The folder above `scripts`. All paths in the tables below are relative to it and written with
 * forward slashes, so that they can be compared as plain text.
 */
const root = fileURLToPath(new URL('..', import.meta.url));

/**
 * The lowest layer: it may import only itself, and every entry of `FLOORS` may import it.
 */
const GROUND = ['app/src/shared'];
/**
 * `utils` and `shell` may import each other, as both are given this list. `brokenFileRules` also
 * takes it for the folders that may reach into `utils/files` directly, so a folder added here
 * gains that too.
 */
const DESK = [...GROUND, 'app/src/utils', 'app/src/shell'];
/**
 * For rooms that stand side by side: each may import the desk and itself, but not its neighbours.
 * `app/src/maps` so gets `shared`, `utils`, `shell` and `maps`, and an import from `app/src/media`
 * is reported.
 */
const beside = (room) => [...DESK, room];

/** What each folder may import. A file belongs to the first folder that contains it. */
const FLOORS = {
  'app/src/shared': GROUND,
  'app/src/utils': DESK,
  'app/src/shell': DESK,
  'app/src/db': [...GROUND, 'app/src/utils', 'app/src/db'],
  'app/src/media': beside('app/src/media'),
  'app/src/maps': beside('app/src/maps'),
  'app/src/security': beside('app/src/security'),
  'app/src/updates': [...beside('app/src/updates'), 'app/src/security'],
  'app/src/ipc': ['app/src'],
  'app/main.ts': ['app/src'],
  'app/computer-check': ['app/src', 'app/computer-check'],
  'app/renderer': [...GROUND, 'app/renderer'],
  'app/verifier': [...GROUND, 'app/verifier', 'app/renderer/page/elements.ts'],
  'app/page-side': [...GROUND, 'app/page-side'],
  'app/page-bridge.ts': [...GROUND, 'app/page-side'],
};
/** Folders whose code runs in the page, and so can't import Node's modules. */
const WITHOUT_NODE = [
  'app/src/shared',
  'app/renderer',
  'app/verifier',
  'app/page-side',
  'app/page-bridge.ts',
];

/** The areas of `ipc`, lowest first: each may import those before it. What it needs of a later one is passed in. */
const AREAS = [
  'workspace',
  'access',
  'files',
  'outputs',
  'reports',
  'maps',
  'evidence',
  'custody',
  'cases',
  'statements',
  'workstream',
  'recon',
  'graph',
  'search',
  'packages',
  'settings',
  'backup',
];
/** Returns undefined for the files beside the areas: those that join them, and what all of them share. */
const areaOf = (file) => /^app\/src\/ipc\/([^/]+)\//.exec(file)?.[1];

/**
 * `FLOORS` lets `ipc` import all of `app/src`, so the order among its areas needs this check of
 * its own.
 */
function isAgainstOrder(file, target) {
  const [from, to] = [areaOf(file), areaOf(target)];
  // The order binds only where both files lie in an area. `FLOORS` still applies to the imports
  // let through here.
  if (!from || !to || isTestHelper(file)) return false;
  // The slice holds the file's own area and those before it: for `files` it is `workspace`,
  // `access` and `files`, so an import from `maps` is against the order. For an area that isn't in
  // `AREAS`, `indexOf` gives -1 and the slice is empty, so even imports within it are reported
  // until it is listed.
  return !AREAS.slice(0, AREAS.indexOf(from) + 1).includes(to);
}

/** Above its own floor, the file layer is imported only through its entry module. */
const FILES = 'app/src/utils/files';
/**
 * Used only in the message. The check itself, `goesPastEntry`, spells out its own paths, so both
 * change together.
 */
const FILES_ENTRY = `${FILES}/index.ts`;

/** Only `rename-remove.ts` renames and removes; the log and the write probe must not wait, and retry in their own way. */
const MAY_RENAME = [
  `${FILES}/rename-remove.ts`,
  'app/src/utils/rolling-log.ts',
  'app/src/utils/workspace/shared-data-path.ts',
];
/**
 * Finds three forms: `renameSync` anywhere, a call such as `fs.rm(`, and a name taken from
 * `node:fs` or `node:fs/promises` in an import. A bare `rm(` is found through its import. The
 * excluded characters keep the third form within one import list, which may span lines. The whole
 * text is searched, so a comment with `rmSync` counts as well.
 */
const RENAME_OR_REMOVE =
  /\b(rename|rm|rmdir|unlink)Sync\b|\b(fs|promises)\.(rename|rm|rmdir|unlink)\(|\b(rename|rm|rmdir|unlink)\b[^;'/]*\} from 'node:fs/;

/** `QelDb.db` is there to be closed, copied and handed to `db/`; a statement run on it would bypass the audit log. */
const RUNS_SQL = /(\bdb|Db|\bdatabase)\s*\.(prepare|exec|transaction)\s*[<(]/;
/**
 * Goes by the file's name, such as `cases/test-data.ts`, not by a folder's. Such helpers are free
 * from the order of the areas, the SQL rule and `RESERVED`, but not from `FLOORS` or the rule on
 * renaming.
 */
const isTestHelper = (file) => /\/test-[^/]+$/.test(file);

/**
 * What only these files of a room may do, and what its other files do instead. With `uses`, a file may do it only in these
 * words, each once, so that a further use in the same file is found.
 */
const RESERVED = [
  {
    room: 'app',
    use: /\b(inner|outer)HTML(:| \+?=\s)|\b(insertAdjacentHTML|setHTML\w*|createContextualFragment|parseFromString|srcdoc|document\.write)\b/,
    files: ['app/renderer/cases/note-html.ts', 'app/renderer/add-views.ts'],
    instead: 'build elements with `make` (page/elements.ts), and parse notes with cases/note-html.ts',
  },
  {
    room: 'app/src/ipc',
    use: /\bshowSaveDialog/,
    files: [
      'app/src/ipc/files/file-handlers.ts',
      'app/src/ipc/outputs/dialog-owner.ts',
      'app/src/ipc/outputs/export-destination-policy.ts',
    ],
    instead: 'ask for the destination with `showApprovedExportSaveDialogForEvent`',
  },
  {
    room: 'app/src/ipc',
    use: /\b((writeFile|appendFile|copyFile|cp)(Sync)?|writeSync|createWriteStream)\(/,
    files: [
      'app/src/ipc/backup/backup-job-worker.ts',
      'app/src/ipc/backup/parts/recon-part.ts',
      'app/src/ipc/outputs/generated-export-publication.ts',
      'app/src/ipc/packages/full-export/payload.ts',
      'app/src/ipc/packages/required-artifacts.ts',
      'app/src/ipc/reports/pdf-printer.ts',
      'app/src/ipc/settings/evidence-root.ts',
      'app/src/ipc/statements/artifact-reservation.ts',
      'app/src/ipc/statements/finalize-statement.ts',
      'app/src/ipc/workspace/encryption/snapshot-files.ts',
      'app/src/ipc/workspace/recovery/corrupt-db-quarantine.ts',
    ],
    instead:
      'take in an original with `takeInOriginal`, save an output with `publishGeneratedExport`, and a record with `writeJsonAtomically`',
  },
  {
    room: 'app/src',
    use: /\bunaudited\(/,
    files: [
      'app/src/db/backup/rebuild/restored-originals.ts',
      'app/src/db/cases/case-lifecycle.ts',
      'app/src/db/cases/legacy-entities.ts',
      'app/src/db/cases/sweep-clock.ts',
      'app/src/db/custody/entity-photo-paths.ts',
      'app/src/db/custody/evidence-path-rewrite.ts',
      'app/src/db/custody/media-pointers.ts',
      'app/src/db/recon/recon-assets.ts',
      'app/src/db/recon/recon-changes.ts',
      'app/src/db/recon/recon-events.ts',
      'app/src/db/settings/shared-settings.ts',
      'app/src/db/statements/statement-repository.ts',
      'app/src/ipc/cases/case-handlers.ts',
    ],
    instead: 'change a case with `changeCase`, and anything else with `runTransaction` and `addLog`',
  },
  {
    room: 'app',
    use: /\bvouchChecked\b/,
    uses: {
      'app/src/utils/files/checked-path.ts': ['vouchChecked = (path: string)'],
      'app/src/utils/playback-cache.ts': ['vouchChecked(found.path)', 'vouchChecked(path)'],
      'app/src/ipc/maps/plan-source.ts': ['filePath: vouchChecked(filePath), sha256'],
      'app/src/ipc/packages/preview-images.ts': ['vouchChecked(item.path)'],
      'app/src/ipc/recon/clip-videos.ts': ['path: vouchChecked(path)'],
    },
    instead: 'give the page only a path that one of the functions behind `vouchChecked` returns',
  },
  {
    room: 'app',
    use: /\bvouchNotNamedByPage\b/,
    uses: {
      'app/src/utils/files/picked-path.ts': ['vouchNotNamedByPage = (path: string)'],
      'app/src/shell/dialogs/system-dialogs.ts': ['filePaths.map(vouchNotNamedByPage)'],
      'app/src/ipc/files/trusted-file-selection.ts': ['given.map(vouchNotNamedByPage)'],
      'app/src/maps/capture-map.ts': ['return vouchNotNamedByPage(path)'],
    },
    instead: 'take in only what a dialog or `consumeTrustedFileSelection` returns',
  },
  {
    room: 'app',
    // Also `as readonly CheckedPath[]` and the like, but no comment with "as a CheckedPath".
    use: /\b(as|is)\s+(readonly\s+|\w+<|[[({][^\])}]*?)*(Checked|Picked)Path\b|\b(Checked|Picked)Path as\b|(?<!\w)<(Checked|Picked)Path>/,
    uses: {
      'app/src/utils/files/checked-path.ts': ['path as CheckedPath'],
      'app/src/utils/files/picked-path.ts': ['path as PickedPath'],
    },
    instead: 'get the path from a function that has checked it',
  },
  {
    room: 'app/src',
    use: /\bopenPath\b(?!')/,
    files: ['app/src/shell/desktop.ts', 'app/src/shell/open-shell.ts', 'app/src/shell/shell.ts'],
    uses: {
      'app/src/ipc/files/shell-document-handlers.ts': ['shell.openPath(filePath)'],
      'app/src/ipc/settings/register.ts': ['openPath: (path) => context.shell.openPath(path)'],
      'app/src/ipc/statements/open-statement-file.ts': ['shell.openPath(copy)'],
      'app/src/updates/update-service.ts': ['openPath(path: string)', 'needs.openPath(filePath)'],
    },
    instead:
      'show a recorded file in its folder with `revealPath`: anybody can record a program, which would be started',
  },
  {
    room: 'app',
    use: /\b(trustedHtml|mapMarkup)\b/,
    files: ['app/src/shared/reports/html.ts'],
    uses: {
      'app/renderer/reports/report-document.ts': [
        'trustedHtml(REPORT_CLASSIFICATION_SLOT)',
        'trustedHtml(showHiddenControls(copy.outerHTML))',
      ],
      'app/src/ipc/graph/pdf/link-analysis-pdf.ts': ['trustedHtml(diagram)'],
      'app/src/ipc/maps/picture-document.ts': ['trustedHtml(CSS)'],
      'app/src/ipc/reports/export-style.ts': ['trustedHtml(fontFaces + getSharedExportCss() + css)'],
      'app/src/ipc/reports/print-text.ts': [
        'trustedHtml(showHiddenControls(sanitizeNoteHtmlForPdf(note)))',
        'mapMarkup(esc(value), (markup) =>\n    replaceInText(markup,',
        'mapMarkup(document, keepPrintTokensTogether)',
        'mapMarkup(content, (markup) =>\n    markup.search(LOOSE_SEPARATOR)',
      ],
      'app/src/ipc/statements/statement-pdf-builder.ts': [
        'mapMarkup(buildNoteHtml(bodyHtml), (markup) =>\n    markup.replace(',
      ],
      'app/src/maps/map-snapshot-runtime.ts': [
        "trustedHtml(JSON.stringify(data).replaceAll('<', '\\\\u003c'))",
      ],
    },
    instead: 'write markup with `html`, and a note with `buildNoteHtml`',
  },
  {
    room: 'app',
    use: /\bcatch( \([^)]*\))? \{\s*\}/,
    files: [],
    instead: 'handle the failure, or say in a comment between the braces why nothing is to be done',
  },
  {
    room: 'app/renderer',
    // The lint finds every other promise that nobody waits for, but can't tell that these calls return one.
    use: /^ *(if \(.*\) )?(\w+\.)?api\.(?!(on|off)[A-Z]|closeWindow|auth(Set|Clear)SessionToken)\w+\([^()]*(\([^()]*\)[^()]*)*\);/m,
    files: [],
    instead: 'await what the page asks of the host, and tell the user if it fails',
  },
];

/**
 * `room` may be a folder or a single file, like `app/main.ts`. The added slash keeps `app/src/db`
 * from also containing a folder such as `app/src/db-tools`.
 */
const isIn = (room, file) => file === room || file.startsWith(`${room}/`);

/** Returns a message for each forbidden import. */
export async function findBrokenFloors() {
  const entries = await readdir(join(root, 'app'), { recursive: true, withFileTypes: true });
  // Tests are left out, so they may import from any layer. On Windows the backslashes are
  // replaced, since the tables would match nothing otherwise.
  const files = entries
    .filter(({ name }) => name.endsWith('.ts') && !name.endsWith('.test.ts'))
    .map((entry) => relative(root, join(entry.parentPath, entry.name)).replaceAll('\\', '/'));
  // The files are read at the same time, but the messages keep the order of `files`. An empty list
  // means that all rules are kept, and one unreadable file makes the whole check fail.
  return (await Promise.all(files.map(brokenIn))).flat();
}

async function brokenIn(file) {
  const room = Object.keys(FLOORS).find((one) => isIn(one, file));
  // A file outside all entries of `FLOORS` gets no check at all, not even for `RESERVED`, so a new
  // folder needs an entry there.
  if (!room) return [];
  const text = await readFile(join(root, file), 'utf8');
  // Three forms, each with its own group: `from '...'`, a bare `import '...'`, and `import('...')`
  // anywhere in a line. The `}` at the start of a line catches the end of an import that spans
  // several lines. Type imports count like others. Only single quotes are recognised.
  const imports = [
    ...text.matchAll(/^(?:import|export|\}).*?from '([^']+)'|^import '([^']+)'|\bimport\('([^']+)'\)/gm),
  ];
  const wantedModules = imports.map((found) => found[1] ?? found[2] ?? found[3]);
  const goingUp = wantedModules
    .filter((wanted) => {
      // Packages are allowed everywhere, and modules with `node:` except in the rooms that run in
      // the page. `room` is a key of `FLOORS`, so the entries of `WITHOUT_NODE` must be spelled
      // exactly like those keys.
      if (!wanted.startsWith('.')) return wanted.startsWith('node:') && WITHOUT_NODE.includes(room);
      // From `app/src/maps/a.ts`, the import `../utils/b.ts` becomes `app/src/utils/b.ts`. The
      // extension stays, so a table can allow a single file, as `app/verifier` does with
      // `elements.ts`.
      const target = relative(root, resolve(root, dirname(file), wanted)).replaceAll('\\', '/');
      if (isAgainstOrder(file, target)) return true;
      // Targets outside `app` are not judged.
      return isIn('app', target) && !FLOORS[room].some((floor) => isIn(floor, target));
    })
    .map((wanted) => `${file} may not import ${wanted}`);
  return [...goingUp, ...brokenFileRules(file, text, wantedModules)];
}

function brokenFileRules(file, text, wantedModules) {
  // False for files in `shared`, `utils` and `shell`, true for `app/src/db` and the others.
  const isAbove = !DESK.some((room) => isIn(room, file));
  // Looks at the import as it is written: `../utils/files/rename-remove.ts` goes past the entry,
  // `../utils/files/index.ts` doesn't.
  const goesPastEntry = (wanted) => wanted.includes('/utils/files/') && !wanted.endsWith('/files/index.ts');
  const broken = [];
  // One message for the file, however many of its imports go past the entry.
  if (isAbove && wantedModules.some(goesPastEntry))
    broken.push(`${file} must import utils/files through ${FILES_ENTRY}`);
  // The patterns are used for one file after another, so they must not have the `g` flag: `test`
  // would then start the next text where it stopped in the last.
  if (RENAME_OR_REMOVE.test(text) && !MAY_RENAME.includes(file)) {
    broken.push(`${file} must rename and remove with the functions of ${FILES}/rename-remove.ts`);
  }
  // For example `caseDb.prepare(` is found. The rule holds for `ipc` alone.
  if (isIn('app/src/ipc', file) && !isTestHelper(file) && RUNS_SQL.test(text)) {
    broken.push(`${file} must leave SQL to a repository in app/src/db`);
  }
  return [...broken, ...reservedUses(file, text)];
}

/**
 * Gives at most one message for each rule, so a second forbidden use may appear only after the
 * first is gone.
 */
function reservedUses(file, text) {
  if (isTestHelper(file)) return [];
  return RESERVED.flatMap(({ room, use, files = [], uses, instead }) => {
    // A file in `files` may do it freely, while one in `uses` goes on to have its words compared.
    if (!isIn(room, file) || files.includes(file)) return [];
    const words = uses?.[file] ?? [];
    // Listed words must still be in the file, so that a permission doesn't outlive the code it was
    // given for. Spaces and line breaks count, so reformatting such a line can also bring up this
    // message.
    const gone = words.filter((known) => !text.includes(known));
    if (gone.length) return `${file} has no \`${gone[0]}\` any more: change scripts/floors.mjs with it`;
    // Takes the permitted words out and searches what is left. `replace` with a string removes
    // only the first match, so a second `vouchChecked(path)` stays and is found. Imports go first
    // where a rule has `uses`, because importing the name would itself look like a use.
    const rest = words.reduce((left, known) => left.replace(known, ''), uses ? withoutImports(text) : text);
    const [found] = rest.match(use) ?? [];
    // A match can span lines, as an empty `catch` may, and only its first line goes into the
    // message.
    return found ? `${file} may not use \`${found.trim().split('\n', 1)}\`: ${instead}` : [];
  });
}

/**
 * Removes from `import` at the start of a line to the next semicolon, across lines. An `export ...
 * from` stays, so passing a reserved name on to other files is still found.
 */
const withoutImports = (text) => text.replace(/^import\b[^;]*;/gm, '');
