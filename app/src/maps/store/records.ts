import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { isSha256 } from '../../shared/values/hash.ts';
import { isNameTaken, writeJsonAtomicallyAsync } from '../../utils/files/index.ts';
import { offlineMapError } from '../offline-map-error.ts';
import { beforePublishing, readStoreRecord } from './record-files.ts';

/** The package that is in use. */
export interface MapStoreState {
  /** Decides between offline and online maps only until the selection has a record of its own. */
  readonly enabled: boolean;
  readonly digest: string | null;
  readonly installationId: string | null;
  readonly generation: number;
  /** Stays on disk for whoever still reads from it. */
  readonly previousInstallationId?: string | null;
}

/** The highest generation that this workstation has accepted. It never falls. */
export interface AcceptedFloor {
  readonly generation: number;
  readonly digest: string | null;
}

export interface MapRecords {
  /** Writes the first state of a new workstation. Without one, a package or a floor counts as damage. */
  prepare(): Promise<void>;
  readState(): MapStoreState;
  accepted(): AcceptedFloor;
  writeState(state: MapStoreState): Promise<void>;
  /** Publishes the state, after the floor that it needs. */
  writeStateAndFloor(state: MapStoreState, floor: AcceptedFloor): Promise<void>;
}

export const STATE_FILE = 'state.json';
const ACCEPTED = 'accepted.json';
const EMPTY_STATE: MapStoreState = { enabled: false, digest: null, installationId: null, generation: 0 };

/** The name of a folder that holds a package. */
export const isInstallationId = (value: unknown): value is string =>
  typeof value === 'string' && /^[a-f0-9-]{36}$/.test(value);

const isGeneration = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;

const invalidState = (detail: string) => offlineMapError('map_state_invalid', { detail });
const unavailableHistory = (detail: string, cause?: unknown) =>
  offlineMapError('map_acceptance_unavailable', { detail, cause });
const NO_HISTORY = 'Map acceptance history is unavailable. Recovery cannot safely reset its generation.';

export function createMapRecords(root: string): MapRecords {
  const stateFile = join(root, STATE_FILE);
  const readStateFile = () =>
    readStoreRecord(stateFile, 'map_state_invalid', 'Offline map settings are invalid.');
  const isNew = () =>
    !existsSync(root) || !readdirSync(root).some((name) => name === ACCEPTED || isInstallationId(name));

  function readState(): MapStoreState {
    const state = readStateFile();
    if (!state) {
      if (!isNew()) throw invalidState('Offline map settings are missing.');
      return EMPTY_STATE;
    }
    const { enabled, digest, installationId, generation } = state;
    const isValid =
      typeof enabled === 'boolean' &&
      isGeneration(generation) &&
      (digest === null || (isSha256(digest) && isInstallationId(installationId)));
    if (!isValid) throw invalidState('Offline map settings are invalid.');
    return state as unknown as MapStoreState;
  }

  function readAccepted(): AcceptedFloor | null {
    const record = readStoreRecord(join(root, ACCEPTED), 'map_acceptance_unavailable', NO_HISTORY);
    if (!record) return null;
    const { generation, digest } = record;
    if (!isGeneration(generation) || (generation === 0 ? digest !== null : !isSha256(digest))) {
      throw unavailableHistory(NO_HISTORY);
    }
    return { generation, digest: digest as string | null };
  }

  /** The state counts too: a crash or an earlier version may have left it ahead of the floor. */
  function accepted(): AcceptedFloor {
    const floor = readAccepted();
    let state: MapStoreState;
    try {
      state = readState();
    } catch (error) {
      if (floor) return floor;
      throw unavailableHistory(NO_HISTORY, error);
    }
    if (floor && state.generation <= floor.generation) return floor;
    const { generation, digest } = state;
    if (generation > 0 && !digest) throw unavailableHistory('Map acceptance history is incomplete.');
    return { generation, digest };
  }

  const write = async (name: string, value: object) =>
    writeJsonAtomicallyAsync(join(root, name), value, await beforePublishing(root));

  return {
    async prepare() {
      if (!isNameTaken(stateFile) && isNew()) await write(STATE_FILE, EMPTY_STATE);
    },
    readState,
    accepted,
    writeState: (state) => write(STATE_FILE, state),
    async writeStateAndFloor(state, floor) {
      const { generation, digest } = state.generation > floor.generation ? state : floor;
      await write(ACCEPTED, { generation, digest });
      await write(STATE_FILE, state);
    },
  };
}
