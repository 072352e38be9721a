import { accessChannels } from './access.ts';
import { backupChannels } from './backup.ts';
import { caseChannels } from './cases.ts';
import { custodyChannels } from './custody.ts';
import type { Access, BridgeOf } from './define.ts';
import { evidenceChannels } from './evidence.ts';
import { fileChannels } from './files.ts';
import { graphChannels } from './graph.ts';
import { mapChannels } from './maps.ts';
import { outputChannels } from './outputs.ts';
import { packageChannels } from './packages.ts';
import { closedReconChannels, reconChannels } from './recon.ts';
import { reportChannels } from './reports.ts';
import { searchChannels } from './search.ts';
import { settingsChannels } from './settings.ts';
import { statementChannels } from './statements.ts';
import { workspaceChannels } from './workspace.ts';
import { workstreamChannels } from './workstream.ts';

/** Everything that the page can ask of the host, under the names of the bridge's members. */
export const channels = {
  ...accessChannels,
  ...workspaceChannels,
  ...caseChannels,
  ...evidenceChannels,
  ...fileChannels,
  ...custodyChannels,
  ...outputChannels,
  ...reportChannels,
  ...packageChannels,
  ...statementChannels,
  ...workstreamChannels,
  ...backupChannels,
  ...settingsChannels,
  ...mapChannels,
  ...reconChannels,
  ...graphChannels,
  ...searchChannels,
} as const;

export type QelBridge = BridgeOf<typeof channels>;

/** Who may call each channel that the host knows, by the channel's name. */
export const accessByChannel: ReadonlyMap<string, Access> = new Map(
  Object.values({ ...channels, ...closedReconChannels }).map(({ name, access }) => [name, access]),
);

type AnyChannel = (typeof channels & typeof closedReconChannels)[
  | keyof typeof channels
  | keyof typeof closedReconChannels];
export type ChannelName = AnyChannel['name'];

/** A set that can be asked about any string, but holds only real channels: a misspelt name doesn't compile. */
export const channelSet = (...names: readonly ChannelName[]): ReadonlySet<string> => new Set(names);

/** The name of every list in the payloads, at any depth. */
export type ListField = ListsIn<ReturnType<(typeof channels)[keyof typeof channels]['toPayload']>, never>;

type ListsIn<Value, Field> = Value extends readonly (infer Entry)[]
  ? Field | ListsIn<Entry, Field>
  : Value extends object
    ? { [Key in keyof Value]-?: ListsIn<Value[Key], Key> }[keyof Value]
    : never;
