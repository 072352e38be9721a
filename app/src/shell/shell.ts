import type { PushEvents } from '../shared/channels/events.ts';
import type { HostMeta } from '../shared/host-meta.ts';
import type { OfferedFile } from '../shared/page-messages.ts';

/** One request of a page, as the door sees it: who asks, and from which document. */
export interface PageRequest {
  readonly window: ShellWindow;
  /** The asking frame; it stays the same while its window lives. */
  readonly frame: string;
  /** The address of the document that asked. */
  readonly url: string;
}

export type Answerer = (request: PageRequest, payload: unknown) => unknown;

/** Where request channels get their answers; the shell refuses a channel that has none. */
export interface ChannelHost {
  handle(channel: string, answer: Answerer): void;
}

export type Unsubscribe = () => void;

/** What a window tells its owner. */
export interface WindowNotices {
  /** Another exit code than 0 tells that the window's process has crashed. */
  closed: { readonly exitCode: number | null };
  /** The page's process has ended; the shell has loaded the page again. */
  crashed: { readonly reason: string; readonly exitCode: number | null };
  unresponsive: undefined;
  responsive: undefined;
  console: {
    readonly level: number;
    readonly message: string;
    readonly line: number | null;
    readonly source: string | null;
  };
  /** The page has begun to load another document, or its own again. */
  navigating: { readonly url: string };
  loadFailed: { readonly url: string; readonly reason: string };
  bridgeFailed: { readonly message: string; readonly stack: string | null };
  /** The page has written a file for the user to keep. */
  fileOffered: OfferedFile;
  /** The page wanted to go somewhere or to open a window, and was not let. */
  denied: { readonly kind: 'new-window' | 'navigation'; readonly url: string };
}

export interface ShellWindow {
  readonly isClosed: boolean;
  readonly url: string;
  on<Notice extends keyof WindowNotices>(
    notice: Notice,
    listener: (detail: WindowNotices[Notice]) => void,
  ): Unsubscribe;
  /** Sends a notice to the page; one for a closed window is dropped. */
  send<Event extends keyof PushEvents>(event: Event, data: PushEvents[Event]): void;
  /** Lets the page show this file as a picture, a sound or a film. */
  grantFile(path: string): void;
  /** Restores the window if it is minimised and brings it to the front. */
  focus(): Promise<void>;
  /** Waits for the browser's word on the document, and rejects if a policy of the computer forbids it. */
  assertAllowed(): Promise<void>;
  reload(): Promise<void>;
  /** Waits until the window has gone. */
  close(): Promise<void>;
}

export interface WindowOptions {
  /** The one document that the window shows; the files beside it are the page's. */
  readonly documentPath: string;
  /** Read anew for each document that the window loads. */
  readonly readMeta: () => HostMeta;
}

export interface PrintSettings {
  readonly landscape: boolean;
  /** HTML that is repeated on every page; '' for none. */
  readonly headerTemplate: string;
  readonly footerTemplate: string;
  readonly isTagged: boolean;
  /** In inches. */
  readonly margins: { readonly top: number; readonly bottom: number; readonly sides: number };
}

/** A hidden window that runs no script and loads nothing but its document. */
export interface PrintWindow {
  /** Also true after a crash. */
  readonly isClosed: boolean;
  /** Prints an HTML file to an A4 PDF. One print at a time; close the window after a failure. */
  print(htmlPath: string, settings: PrintSettings): Promise<Buffer>;
  close(): Promise<void>;
}

export interface MessageBox {
  readonly type: 'info' | 'warning' | 'error' | 'question';
  readonly title: string;
  readonly message: string;
  readonly detail?: string;
  readonly buttons: readonly string[];
  /** The button that Enter presses. */
  readonly defaultId: number;
  /** The button that Escape and the close mark press. */
  readonly cancelId: number;
}

export interface FileFilter {
  readonly name: string;
  /** Without dots; '*' stands for every file. */
  readonly extensions: readonly string[];
}

export interface OpenDialog {
  readonly title?: string;
  readonly defaultPath?: string;
  readonly filters?: readonly FileFilter[];
  readonly choose: 'file' | 'files' | 'folder';
}

export interface SaveDialog {
  readonly title?: string;
  readonly defaultPath?: string;
  readonly filters?: readonly FileFilter[];
}

/** The system's own dialogs. One that the user closes answers as cancelled; one that can't open rejects. */
export interface SystemDialogs {
  /** Answers the index of the pressed button. */
  showMessageBox(box: MessageBox, owner?: ShellWindow): Promise<number>;
  showErrorBox(title: string, text: string): Promise<void>;
  showOpenDialog(
    dialog: OpenDialog,
    owner?: ShellWindow,
  ): Promise<{ canceled: boolean; filePaths: string[] }>;
  showSaveDialog(dialog: SaveDialog, owner?: ShellWindow): Promise<{ canceled: boolean; filePath: string }>;
}

/**
 * The desktop as the host sees it. Nothing above this room knows how a window comes to be, nor that a browser
 * draws it.
 */
export interface Shell {
  readonly channels: ChannelHost;
  readonly dialogs: SystemDialogs;
  readonly windows: readonly ShellWindow[];
  readonly focusedWindow: ShellWindow | undefined;
  createWindow(options: WindowOptions): Promise<ShellWindow>;
  openPrintWindow(): Promise<PrintWindow>;
  /** Opens a file with the program that its kind belongs to. */
  openPath(path: string): Promise<void>;
  /** Shows a file selected in the file manager. */
  revealPath(path: string): Promise<void>;
  /** Tells when the workstation locks its screen or goes to sleep. */
  onWorkstationLocked(listener: () => void): Unsubscribe;
  /** Starts the application again as soon as this process has ended. */
  relaunchAtExit(): void;
  /** Closes every window and ends every process of the shell. */
  close(): Promise<void>;
}
