import type { PushEvents } from '../shared/channels/events.ts';
import type { HostMeta } from '../shared/host-meta.ts';
import type { OfferedFile } from '../shared/page-messages.ts';
import type { CheckedPath } from '../utils/files/checked-path.ts';
import type { PickedPath } from '../utils/files/picked-path.ts';

/** The origin of a request, which the door checks. */
export interface PageRequest {
  readonly window: ShellWindow;
  /** The requesting frame; constant for the life of its window. */
  readonly frame: string;
  /** The URL of the requesting document. */
  readonly url: string;
}

export type Answerer = (request: PageRequest, payload: unknown) => unknown;

/** Registers the handlers of request channels. The shell refuses a channel that has none. */
export interface ChannelHost {
  handle(channel: string, answer: Answerer): void;
}

export type Unsubscribe = () => void;

/** The events of a window. */
export interface WindowNotices {
  /** An exit code other than 0 means that the browser crashed. */
  closed: { readonly exitCode: number | null };
  /** The page's process has crashed; the shell reloads the page. */
  crashed: { readonly reason: string; readonly exitCode: number | null };
  unresponsive: undefined;
  responsive: undefined;
  console: {
    readonly level: number;
    readonly message: string;
    readonly line: number | null;
    readonly source: string | null;
  };
  /** The page has started to load or reload. */
  navigating: { readonly url: string };
  loadFailed: { readonly url: string; readonly reason: string };
  bridgeFailed: { readonly message: string; readonly stack: string | null };
  /** The page offers a text for the user to save. */
  fileOffered: OfferedFile;
  /** The page tried to navigate or to open a window, and was blocked. */
  denied: { readonly kind: 'new-window' | 'navigation'; readonly url: string };
}

export interface ShellWindow {
  readonly isClosed: boolean;
  readonly url: string;
  on<Notice extends keyof WindowNotices>(
    notice: Notice,
    listener: (detail: WindowNotices[Notice]) => void,
  ): Unsubscribe;
  /** Sends an event to the page. Does nothing if the window is closed. */
  send<Event extends keyof PushEvents>(event: Event, data: PushEvents[Event]): void;
  /** Lets the current document load this file as an image, audio or video. */
  grantFile(path: CheckedPath): void;
  /** Empties the page's players, so that their files are closed within a second. Even a paused one keeps its file open. */
  releaseMedia(): Promise<void>;
  /** Restores the window if it is minimised and brings it to the front. */
  focus(): Promise<void>;
  /** Waits for the document's navigation, and rejects if a policy of the computer blocks it. */
  assertAllowed(): Promise<void>;
  reload(): Promise<void>;
  /** Resolves once the window has closed. */
  close(): Promise<void>;
}

/** Answers a page's request. If it rejects, the request fails in the page, too. */
export type RequestHandler = (request: Request) => Promise<Response>;

export interface WindowOptions {
  /** The only document that the window shows. The page may load the files in its folder. */
  readonly documentPath: string;
  /** Called for each document that the window loads. */
  readonly readMeta: () => HostMeta;
  /** Answers the page's requests for `qel-map:` addresses. */
  readonly answerMapRequest: RequestHandler;
}

export interface PrintSettings {
  readonly landscape: boolean;
  /** HTML that is repeated on every page; '' for none. */
  readonly headerTemplate: string;
  readonly footerTemplate: string;
  readonly isTagged: boolean;
  /** The path of the only image file that the document may show. Images that it holds itself need none. */
  readonly picture: string | undefined;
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

export interface PicturePageOptions {
  /** In layout pixels. */
  readonly width: number;
  readonly height: number;
  /** Device pixels for each layout pixel; 1 unless given. */
  readonly scale?: number;
  /** Answers each request of the page, that for its document, `https://map.invalid/`, included. */
  readonly answerRequest: RequestHandler;
}

/** In layout pixels. */
export interface PictureArea {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** A hidden page that runs its scripts, and reaches nothing but what the host answers. */
export interface PicturePage {
  /** Runs an expression in the page and returns its value, which must be JSON. Waits for a promise. */
  evaluate(expression: string): Promise<unknown>;
  /** The bytes of a picture. A large one keeps the host busy as it arrives: take it in strips. */
  takePicture(area: PictureArea, format?: 'png' | 'jpeg', jpegQuality?: number): Promise<Buffer>;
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

/** A text of any length, in a box that scrolls. */
export interface TextBox {
  readonly title: string;
  readonly text: string;
}

export interface FileFilter {
  readonly name: string;
  /** Without dots; '*' stands for every file. */
  readonly extensions: readonly string[];
}

export interface OpenDialog extends SaveDialog {
  readonly choose: 'file' | 'files' | 'folder';
}

export interface SaveDialog {
  readonly title?: string;
  /** For the button that accepts. The file dialogs of zenity and Windows Forms can't show it and keep their own label. */
  readonly buttonLabel?: string;
  readonly defaultPath?: string;
  readonly filters?: readonly FileFilter[];
}

/** The operating system's dialogs. A dialog that the user closes counts as cancelled; one that can't open rejects. */
export interface SystemDialogs {
  /** Returns the index of the pressed button. Closes as cancelled when `withdrawn` is aborted. */
  showMessageBox(box: MessageBox, owner?: ShellWindow, withdrawn?: AbortSignal): Promise<number>;
  showErrorBox(title: string, text: string): Promise<void>;
  showTextBox(box: TextBox, owner?: ShellWindow): Promise<void>;
  showOpenDialog(
    dialog: OpenDialog,
    owner?: ShellWindow,
  ): Promise<{ canceled: boolean; filePaths: PickedPath[] }>;
  /** Closes as cancelled when `withdrawn` is aborted. */
  showSaveDialog(
    dialog: SaveDialog,
    owner?: ShellWindow,
    withdrawn?: AbortSignal,
  ): Promise<{ canceled: boolean; filePath: string }>;
}

/** The desktop as the host sees it. No code outside this folder knows that a browser draws the window. */
export interface Shell {
  readonly channels: ChannelHost;
  readonly dialogs: SystemDialogs;
  readonly windows: readonly ShellWindow[];
  readonly focusedWindow: ShellWindow | undefined;
  createWindow(options: WindowOptions): Promise<ShellWindow>;
  openPrintWindow(): Promise<PrintWindow>;
  /** Resolves once the document and what it refers to have loaded. */
  openPicturePage(options: PicturePageOptions): Promise<PicturePage>;
  /** Starts in the background what the first print or picture would have to wait for. */
  preparePrinting(): void;
  /** Opens a file with its default program. */
  openPath(path: string): Promise<void>;
  /** Shows a file selected in the file manager. */
  revealPath(path: string): Promise<void>;
  /** Calls the listener when the workstation locks its screen or goes to sleep. */
  onWorkstationLocked(listener: () => void): Unsubscribe;
  /** Restarts the application after this process has exited. */
  relaunchAtExit(): void;
  /** Closes every window and ends every process of the shell. */
  close(): Promise<void>;
}
