import { channel, ifGiven } from './define.ts';

interface FileDialog {
  readonly title?: string;
  readonly defaultPath?: string;
  readonly buttonLabel?: string;
  readonly filters?: readonly { readonly name: string; readonly extensions: readonly string[] }[];
}

interface OpenFileDialog extends FileDialog {
  readonly properties?: readonly string[];
  /** What the chosen files may be used for later. */
  readonly qelTrustPurpose?: string;
  readonly qelTrustForEvidenceImport?: boolean;
}

export const fileChannels = {
  pickDirectory: channel('dialog:pickDirectory', 'officer', (title?: string) => ({ title })),
  showSaveDialog: channel('dialog:showSave', 'officer', ifGiven<FileDialog>),
  showOpenDialog: channel('dialog:showOpen', 'officer', ifGiven<OpenFileDialog>),
  cancelFileJob: channel('fileJob:cancel', 'officer', (jobId: string) => ({ jobId })),
} as const;
