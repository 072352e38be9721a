import { readdirSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { codeOf, QelError } from '../../../shared/errors.ts';
import { removeProbes } from '../capture/destination-names.ts';
import { isDescendantPath } from '../paths.ts';
import { removeEmptyFolderSync, removeFileSync } from '../rename-remove.ts';
import { flushNames, isNameTaken } from '../set-aside.ts';
import { BUILD_FOLDER_MARKER, type BuildFolderState, judgeBuildFolder } from './build-folders.ts';
import { findHiddenCopies, findLeftovers, type Leftover, removeLeftover } from './leftovers.ts';
import { isOperationId, OWNER_FILE, readOwner, stagingUnavailable } from './owner-record.ts';
import type { ProbeOwner } from './probe-owner.ts';
import { inspectIntegrityPublicationJournal, isIntake, JOURNAL_FILE } from './read-journal.ts';
import { Budget, removeEntries, removeWithinBudget } from './remove-tree.ts';
import type {
  BuildFolder,
  PublicationJournalRecord,
  StagingAnswer,
  StagingOwnerRecord,
  StagingSweepOptions,
  StagingSweepResult,
  SweepFailure,
} from './staging-types.ts';

/** How long an operation waits for the drive of its build folder to come back. */
const UNREACHABLE_FOR_MS = 30 * 24 * 60 * 60 * 1000;

/** A younger folder without an owner record may be one that another process is creating right now. */
const CREATION_GRACE_MS = 60_000;

/** `pending`: kept, because a file may have been published without a record. */
type Outcome = 'removed' | 'unfinished' | 'kept' | 'pending';

interface SweepTarget {
  readonly root: string;
  readonly probe: ProbeOwner;
  /** Whether the operation is still running in this process. */
  readonly isActive: (operationId: string) => boolean;
}

/** The state of one sweep. */
interface Pass extends SweepTarget, Pick<StagingSweepOptions, 'askDatabase'> {
  readonly budget: Budget;
  readonly failures: SweepFailure[];
}

/** Removes what is proven to belong to ended operations, and keeps and reports the rest. */
export function createStagingSweep(sweeping: SweepTarget) {
  /** Folders are visited in name order; each sweep resumes after this name. */
  let lastName = '';

  return async ({
    askDatabase,
    maxDirectories = 8,
    maxEntries = 1000,
    maxMs = 5000,
  }: StagingSweepOptions): Promise<StagingSweepResult> => {
    const budget = new Budget(maxEntries, maxMs);
    const failures: SweepFailure[] = [];
    const count = { removed: 0, unfinished: 0, kept: 0, pending: 0 };
    const names = readdirSync(sweeping.root).filter((name) => isOperationId(name) && name > lastName);
    let inspected = 0;
    for (const name of names.sort()) {
      if (inspected === maxDirectories || budget.isSpent) break;
      inspected++;
      const outcome = await sweepOne(name, { ...sweeping, askDatabase, budget, failures }).catch(
        (error): Outcome => {
          failures.push({ operationId: name, reason: codeOf(error) || 'cleanup_unresolved' });
          return 'kept';
        },
      );
      count[outcome]++;
      if (outcome === 'unfinished') break;
      lastName = name;
    }
    const more = inspected < names.length || count.unfinished > 0;
    if (!more) lastName = '';
    return {
      inspected,
      removed: count.removed,
      preserved: inspected - count.removed,
      pendingPublications: count.pending,
      bytesRemoved: budget.bytesRemoved,
      more,
      failures,
    };
  };
}

async function sweepOne(name: string, pass: Pass): Promise<Outcome> {
  const directory = join(pass.root, name);
  if (removeOwnerlessFolder(directory)) return 'removed';
  const owner = readOwner(directory);
  const keep = owner.publication ? 'pending' : 'kept';
  if (pass.isActive(name) || owner.state === 'published' || owner.state === 'registered') return keep;
  if (!['dead', 'reused'].includes(await pass.probe(owner))) return keep;

  const widestPlan = planRemoval(directory, owner, 'missing');
  if (!widestPlan) return (await removeSpentCopies(directory, owner, pass.budget)) ? keep : 'unfinished';
  const candidates = widestPlan.leftovers.flatMap(({ path, isOutput }) => (isOutput ? [] : [path]));
  const answer = await pass.askDatabase({ directory, candidates, journal: widestPlan.journal });
  if (answer.isReferenced) return 'kept';

  // No `await` from here to the first removal.
  if (!isDeepStrictEqual(readOwner(directory), owner)) {
    throw stagingUnavailable('Staging ownership changed during cleanup.');
  }
  if (!answer.isCurrent()) {
    throw new QelError('reference_check_stale', 'References changed before cleanup. The folder was kept.');
  }
  const plan = planRemoval(directory, owner, answer.registration);
  if (!plan) return keep;
  const lost = plan.buildFolders.flatMap(({ folder, state }) => failureOf(owner, folder, state));
  pass.failures.push(...lost);
  if (lost.some(({ reason }) => reason === 'workspace_unreachable')) return 'kept';
  return (await remove(directory, plan, pass.budget)) ? 'removed' : 'unfinished';
}

/**
 * Removes a folder that a crash left without an owner record: empty, or with only temporary files. Returns whether it
 * was such a folder.
 */
function removeOwnerlessFolder(directory: string): boolean {
  const names = readdirSync(directory);
  const isBeingMade = Date.now() - statSync(directory).mtimeMs < CREATION_GRACE_MS;
  if (isBeingMade || !names.every((name) => name.endsWith('.tmp'))) return false;
  for (const name of names) removeFileSync(join(directory, name));
  removeEmptyFolderSync(directory);
  return true;
}

/**
 * For an operation that stays because its output may be published: nobody resumes it, so every other readable copy of
 * the case goes. Returns false if the budget ran out.
 */
async function removeSpentCopies(
  directory: string,
  owner: StagingOwnerRecord,
  budget: Budget,
): Promise<boolean> {
  const journal = inspectIntegrityPublicationJournal(directory);
  if (!journal) return true;
  for (const folder of owner.workspaces ?? []) {
    const holdsCandidate = journal.entries.some(
      ({ candidatePath }) => isDescendantPath(folder.path, candidatePath) && isNameTaken(candidatePath),
    );
    if (holdsCandidate || judgeBuildFolder(folder, owner, journal) !== 'verified') continue;
    if (!(await removeWithinBudget(folder.path, [BUILD_FOLDER_MARKER], budget))) return false;
  }
  if (isIntake(journal)) return true; // Evidence that came from no file may have its only copy here.
  if (!(await removeEntries(directory, [JOURNAL_FILE, OWNER_FILE], budget))) return false;
  for (const copy of findHiddenCopies(journal)) budget.spend(removeLeftover(copy, { allowHardLinks: true }));
  return true;
}

interface Removal {
  readonly journal: PublicationJournalRecord | null;
  readonly buildFolders: readonly { readonly folder: BuildFolder; readonly state: BuildFolderState }[];
  readonly leftovers: readonly Leftover[];
}

/** What to remove with the folder. Returns null if the folder must stay. */
function planRemoval(
  directory: string,
  owner: StagingOwnerRecord,
  registration: StagingAnswer['registration'],
): Removal | null {
  const journal = inspectIntegrityPublicationJournal(directory);
  // Only an interrupted removal leaves the owner record alone in its folder, so finish that removal.
  const isAlmostRemoved = isDeepStrictEqual(readdirSync(directory), [OWNER_FILE]);
  if (owner.publication && !journal && !isAlmostRemoved) return null;
  const buildFolders = (owner.workspaces ?? []).map((folder) => ({
    folder,
    state: judgeBuildFolder(folder, owner, journal),
  }));
  const proven = buildFolders.flatMap(({ folder, state }) => (state === 'verified' ? [folder.path] : []));
  const leftovers = journal ? findLeftovers({ directory, journal, buildFolders: proven, registration }) : [];
  return leftovers && { journal, buildFolders, leftovers };
}

/** Returns false if the budget ran out. The staging folder goes last, since it lists everything else. */
async function remove(
  directory: string,
  { journal, buildFolders, leftovers }: Removal,
  budget: Budget,
): Promise<boolean> {
  for (const leftover of leftovers) {
    budget.spend(removeLeftover(leftover));
    await budget.yieldIfDue();
  }
  const outputs = journal?.entries.map(({ finalPath }) => finalPath) ?? [];
  for (const folder of new Set(outputs.map(dirname))) if (isNameTaken(folder)) removeProbes(folder);
  flushNames(outputs); // A power cut must not bring a file back after its journal is gone.
  for (const { folder, state } of buildFolders) {
    const isGone =
      state !== 'verified' || (await removeWithinBudget(folder.path, [BUILD_FOLDER_MARKER], budget));
    if (!isGone) return false;
  }
  return removeWithinBudget(directory, [JOURNAL_FILE, OWNER_FILE], budget);
}

/** The failure to report for a build folder that can't be removed. */
function failureOf(
  { id: operationId, createdAt }: StagingOwnerRecord,
  { path }: BuildFolder,
  state: BuildFolderState,
): SweepFailure[] {
  if (state === 'unverified') return [{ operationId, reason: 'workspace_unverified' }];
  if (state !== 'unreachable') return [];
  return Date.now() - Date.parse(createdAt) > UNREACHABLE_FOR_MS
    ? [{ operationId, reason: 'workspace_abandoned', path }]
    : [{ operationId, reason: 'workspace_unreachable' }];
}
