/** How a package's manifest is found and read. The host and the standalone verification page share these rules. */
import { messageOf } from '../errors.ts';
import { readRecord, readText } from '../values/read.ts';
import { MANIFEST_JSON_PATH, MANIFEST_LISTS, MANIFEST_PDFS } from './manifest.ts';

/** A manifest from outside: none of its fields can be trusted to have its type. */
export type ParsedManifest = Readonly<Record<string, unknown>>;

const TYPE_OF_GROUP = {
  files: 'digital',
  physicalFiles: 'physical',
  cocFiles: 'coc_pdf',
  mapFiles: 'map_file',
  reconFiles: 'recon_file',
  statementFiles: 'statement_file',
  auxiliaryFiles: 'auxiliary',
  reportPdf: 'report_pdf',
  timelinePdf: 'timeline_pdf',
  linkAnalysisPdf: 'link_analysis_pdf',
  manifestPdf: 'manifest_pdf',
} as const;

export type DeclarationType = (typeof TYPE_OF_GROUP)[keyof typeof TYPE_OF_GROUP] | 'reference_photo';

/** In the order in which results are shown. */
export const SECTION_TITLES: Readonly<Record<DeclarationType, string>> = {
  digital: 'Digital Evidence',
  reference_photo: 'Reference Photos',
  physical: 'Custody Photos and Attachments',
  coc_pdf: 'Chain of Custody PDFs',
  statement_file: 'Statements',
  report_pdf: 'Incident Report',
  timeline_pdf: 'Audit Timeline',
  link_analysis_pdf: 'Link Analysis',
  map_file: 'Incident Map',
  recon_file: 'Timeline Reconstruction',
  manifest_pdf: 'File Manifest',
  auxiliary: 'Package Verification Files',
};

export const MANIFEST_TOO_LARGE = 'manifest.json exceeds the supported size limit.';

/** Uses single forward slashes and drops a leading one. */
export const normalizePath = (value: string | null | undefined): string =>
  (value ?? '').replace(/[\\/]+/g, '/').replace(/^\//, '');

/**
 * Paths in a package are compared without regard to letter case, or to how an accented letter is stored: programs on Macs
 * take it apart into the letter and its accent.
 */
export const packagePathKey = (path: string): string => normalizePath(path).normalize('NFC').toLowerCase();

const endsWithPath = (name: string, ending: string): boolean =>
  `/${packagePathKey(name)}`.endsWith(`/${ending.toLowerCase()}`);

/** Prefers the shallowest `Manifest/manifest.json`, because evidence may be named `manifest.json` too. */
export function findManifestPath(names: readonly string[]): string | null {
  const depthOf = (name: string) => normalizePath(name).split('/').length;
  const candidates = names.filter((name) => endsWithPath(name, 'manifest.json'));
  const [shallowest] = candidates
    .filter((name) => endsWithPath(name, MANIFEST_JSON_PATH))
    .sort((one, other) => depthOf(one) - depthOf(other));
  return shallowest ?? candidates[0] ?? null;
}

/** The package root, to which declared paths are relative: '' or a path that ends with "/". */
export const getManifestPrefix = (manifestPath: string): string =>
  /^(|.*?\/)(manifest\/)?manifest\.json$/is.exec(normalizePath(manifestPath))?.[1] ?? '';

/** Valid JSON that is not an object declares nothing. */
export function parseManifest(text: string): ParsedManifest {
  try {
    return readRecord(JSON.parse(text));
  } catch (error) {
    throw new Error(`manifest.json is not valid JSON: ${messageOf(error)}`);
  }
}

/** The name that a file had when it was taken in, or '' where the package has it under that name. */
export function findOriginalName(file: {
  readonly filename?: unknown;
  readonly originalName?: unknown;
}): string {
  const original = readText(file.originalName);
  return original.normalize('NFC') === readText(file.filename).normalize('NFC') ? '' : original;
}

const LEFT_BY_FILE_MANAGERS: ReadonlySet<string> = new Set(['.DS_Store', 'Thumbs.db', 'desktop.ini']);

/**
 * Whether file managers leave files of this name in the folders that they show. One that the manifest doesn't list is
 * named, but changes no verdict.
 */
export const isLeftByFileManager = (path: string): boolean =>
  LEFT_BY_FILE_MANAGERS.has(normalizePath(path).split('/').at(-1) ?? '');

/** Photos of the case's people and things are among the manifest's files, but are no evidence. */
export const isReferencePhoto = (declaration: unknown): boolean =>
  readText(readRecord(declaration).type).startsWith('case_media');

/** Lists the manifest's entries, unchecked. `index` counts within the entry's group. */
export function listDeclarations(
  manifest: ParsedManifest,
): { readonly type: DeclarationType; readonly index: number; readonly declaration: unknown }[] {
  const lists = MANIFEST_LISTS.flatMap((group) => {
    const list = manifest[group] || [];
    if (!Array.isArray(list)) throw new Error(`manifest.json field ${group} is not a list.`);
    return list.map((declaration, index) => {
      const type =
        group === 'files' && isReferencePhoto(declaration) ? 'reference_photo' : TYPE_OF_GROUP[group];
      return { type, index, declaration } as const;
    });
  });
  const pdfs = MANIFEST_PDFS.filter((group) => manifest[group]).map((group) => ({
    type: TYPE_OF_GROUP[group],
    index: 0,
    declaration: manifest[group],
  }));
  return [...lists, ...pdfs];
}
