/** A file or package that a purge has left where it is. */
export interface LeftFile {
  readonly targetPath: string;
  readonly reason: string;
  /** Begins with "not removed". */
  readonly note: string;
  /** Who has exported the package: it may lie where only they can remove it. */
  readonly exportedBy?: string | undefined;
}

/** How System Logs and File activity name the file. */
export const describeLeftFile = ({ targetPath, note, exportedBy }: LeftFile): string =>
  `${targetPath}${exportedBy ? ` (exported by ${exportedBy})` : ''} was ${note}.`;
