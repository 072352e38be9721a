/** Where an output may be written: never inside the workspace, where it could overwrite case files. */
import { randomUUID } from 'node:crypto';
import { realpathSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { codeOf, QelError } from '../../shared/errors.ts';
import type { SaveDialog } from '../../shell/shell.ts';
import {
  assertFileIdentity,
  type FileIdentityRecord,
  inspectFileIdentity,
  isDescendantPath,
  isSamePath,
} from '../../utils/files/index.ts';
import type { Call } from '../access/call.ts';
import { type DialogShell, showFolderDialogForEvent, showSaveDialogForEvent } from './dialog-owner.ts';

/** The destination as the user approved it: absent, or the existing file that they agreed to replace. */
export interface DestinationApproval {
  readonly identity: FileIdentityRecord;
  readonly replaceExisting: boolean;
}

export interface ApprovedDestination {
  readonly filePath: string;
  readonly destinationApproval: DestinationApproval;
}

export interface DestinationContext {
  readonly shell: DialogShell;
  readonly dataDir: string;
  readonly settings: { getConfiguredEvidenceRoot(): string };
}

export function assertExportDestinationOutsideManagedRoot(candidatePath: string, rootPath: string): void {
  const [candidate, root] = [canonicalPath(resolve(candidatePath)), canonicalPath(resolve(rootPath))];
  if (isSamePath(root, candidate) || isDescendantPath(root, candidate)) {
    throw new Error(
      'Choose a destination outside the QEL-managed workspace. Retained case artifacts cannot be overwritten.',
    );
  }
}

/** Follows links, junctions and short names as far as the path exists. */
function canonicalPath(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    return path === dirname(path) ? path : join(canonicalPath(dirname(path)), basename(path));
  }
}

/** Asks for a destination and records what stands there. Returns null if the user cancels. */
export async function showApprovedExportSaveDialogForEvent(
  { shell, dataDir, settings }: DestinationContext,
  call: Call,
  options: SaveDialog,
): Promise<ApprovedDestination | null> {
  const chosen = await showSaveDialogForEvent(shell, call.request, options);
  if (chosen.canceled || !chosen.filePath) return null;
  if (!isAbsolute(chosen.filePath)) throw new Error('Choose an absolute export destination.');
  const filePath = resolve(chosen.filePath);
  const evidenceRoot = settings.getConfiguredEvidenceRoot();
  for (const root of [dataDir, evidenceRoot]) assertExportDestinationOutsideManagedRoot(filePath, root);
  // Taken before any await: a file that another program puts there later was not approved.
  const destinationApproval = { identity: inspectDestination(filePath), replaceExisting: true };
  await call.revalidate();
  call.assertCurrent();
  if (settings.getConfiguredEvidenceRoot() !== evidenceRoot) {
    throw new Error('The workspace changed while choosing the export destination. Try again.');
  }
  return { filePath, destinationApproval };
}

/** Asks for the folder in which an output will take a free name. Returns null if the user cancels. */
export async function showExportFolderDialogForEvent(
  { shell, dataDir, settings }: DestinationContext,
  call: Call,
  title: string,
): Promise<string | null> {
  const { canceled, filePaths } = await showFolderDialogForEvent(shell, call.request, title);
  if (canceled || !filePaths[0]) return null;
  const folder = resolve(filePaths[0]);
  await call.revalidate();
  for (const root of [dataDir, settings.getConfiguredEvidenceRoot()]) {
    assertExportDestinationOutsideManagedRoot(folder, root);
  }
  inspectDestination(join(folder, randomUUID())); // Refuses a linked folder before anything is built in it.
  return folder;
}

function inspectDestination(filePath: string): FileIdentityRecord {
  try {
    return inspectFileIdentity(filePath);
  } catch (cause) {
    const message = 'That destination is a link, lies in a linked folder or cannot be read. Choose another.';
    throw new QelError(codeOf(cause), message, { cause });
  }
}

/** Throws if a file appeared or changed at the destination since the dialog, or its folder is gone. */
export function assertDestinationUnchanged({ identity }: DestinationApproval): void {
  try {
    assertFileIdentity(identity);
  } catch (cause) {
    const message = 'The destination changed after it was chosen. Nothing was saved. Choose it again.';
    throw new QelError(codeOf(cause), message, { cause });
  }
}
