/*
 * Declares the requests that open the host's file dialogs and cancel a running file job. Dialog
 * options are plain data, and the user's choice comes back as a `Chosen` value.
 */
import { answers, channel, ifGiven } from './define.ts';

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

/** What the user has chosen in a dialog. */
type Chosen<Choice> = { readonly canceled: true } | ({ readonly canceled: false } & Choice);

/**
 * Callers must test `canceled` first, since the path members exist only where it is false. Opening
 * answers with a list of paths, the other two dialogs with one.
 */
export const fileChannels = {
  pickDirectory: channel(
    'dialog:pickDirectory',
    'officer',
    (title?: string) => ({ title }),
    answers<Chosen<{ readonly filePath: string }>>(),
  ),
  showSaveDialog: channel(
    'dialog:showSave',
    'officer',
    ifGiven<FileDialog>,
    answers<Chosen<{ readonly filePath: string }>>(),
  ),
  showOpenDialog: channel(
    'dialog:showOpen',
    'officer',
    ifGiven<OpenFileDialog>,
    answers<Chosen<{ readonly filePaths: readonly string[] }>>(),
  ),
  cancelFileJob: channel(
    'fileJob:cancel',
    'officer',
    (jobId: string) => ({ jobId }),
    answers<{ readonly ok: boolean }>(),
  ),
} as const;
