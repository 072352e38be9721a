/** The shell runs the bridge script with these constants in scope; the page's other scripts can't see them. */
declare global {
  const hostMeta: unknown;
  const hostWindow: {
    readonly minimumWidth: number;
    readonly minimumHeight: number;
    /** True only when the application was started with `--devtools`. */
    readonly allowsDevtools: boolean;
  };
  /** Sends a `PageMessage`, as JSON, to the shell. */
  const hostBinding: (message: string) => void;
  /** The object whose methods the shell calls to reach the page. */
  const hostPort: HostPort;
}

interface HostPort {
  /** Receives the next part of a `ShellMessage`: a long message arrives faster in parts. */
  receive?(part: string, isLast: boolean): void;
  fileOf?(id: number): unknown;
  /** How many requests wait for their answer. Only a debugger can reach this; the tests' `settled` does. */
  countOpenRequests?(): number;
}

export {};
