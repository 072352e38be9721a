import { accessByChannel, channelSet } from '../../shared/channels/index.ts';

/**
 * Lets a worker write to the case database for seconds. A host that waited for SQLite's write lock meanwhile could answer
 * nobody, so requests that may write wait here.
 */
export interface LongWrites {
  /** Runs a worker's write, after those that have already begun. */
  run<Result>(write: () => Promise<Result>): Promise<Result>;
  /** Returns undefined if the channel's request may go on, else a promise for when it may. */
  wait(channel: string): Promise<unknown> | undefined;
  isRunning(): boolean;
}

/** A viewer's channels only read, but for these. */
const WRITING = channelSet('case:setActive', 'evidence:logAccess', 'settings:userPrefsSet');

/** The other channels write, but for these. */
const ONLY_READING = channelSet(
  'branding:get',
  'case:getExportPlanPreview',
  'db:backupReadiness',
  'db:getMaintenanceStatus',
  'dialog:pickDirectory',
  'dialog:showOpen',
  'dialog:showSave',
  'exports:reveal',
  'fileJob:cancel',
  'logs:listSystem',
  'logs:listSystemFiltered',
  'recon:getDiagnostics',
);

function mayWrite(channel: string): boolean {
  const access = accessByChannel.get(channel);
  return access === 'viewer' || access === 'open' ? WRITING.has(channel) : !ONLY_READING.has(channel);
}

export function createLongWrites(): LongWrites {
  /** Ends with the last write that was asked for. */
  let running: Promise<unknown> | undefined;

  /** Another write may begin as soon as one ends. */
  async function noneRunning(): Promise<void> {
    while (running) await running;
  }

  return {
    run(write) {
      const result = Promise.resolve(running).then(write);
      const ended = Promise.allSettled([result]).then(() => {
        if (running === ended) running = undefined;
      });
      running = ended;
      return result;
    },
    wait: (channel) => (running && mayWrite(channel) ? noneRunning() : undefined),
    isRunning: () => running !== undefined,
  };
}
