/** The shell runs the bridge script with these constants in scope; the page's other scripts don't see them. */
declare global {
  const hostMeta: unknown;
  const hostSizes: { readonly minimumWidth: number; readonly minimumHeight: number };
  /** Takes a `PageMessage` as JSON. */
  const hostBinding: (message: string) => void;
  /** The object on which the shell calls the page. */
  const hostPort: HostPort;
}

interface HostPort {
  /** Takes the next part of a `ShellMessage`: a long one arrives faster in parts. */
  take?(part: string, isLast: boolean): void;
  fileOf?(id: number): unknown;
  /** How many requests wait for their answer. Only a debugger can reach this; the tests' `settled` does. */
  countOpenRequests?(): number;
}

export {};
