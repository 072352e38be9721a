import { type RunProgram, runPowerShell, runProgram } from './run-program.ts';

/** Keeps secrets so that only the same user of this computer can read them. */
export interface SecretStore {
  readonly availability: SecretStoreAvailability;
  protect(secret: string): Promise<Buffer>;
  /** Rejects for bytes that another user or computer protected. */
  unprotect(secret: Uint8Array): Promise<string>;
}

export interface SecretStoreAvailability {
  readonly available: boolean;
  readonly reason: 'safe_storage_unavailable' | 'basic_text_backend' | null;
  /** The store's own name. */
  readonly backend: string | null;
}

/** Windows' data protection for the signed-in user. Other systems have no store that every desktop offers. */
export function openSecretStore({
  platform = process.platform,
  run = runProgram,
}: {
  readonly platform?: NodeJS.Platform;
  readonly run?: RunProgram;
} = {}): SecretStore {
  const available = platform === 'win32';

  async function transform(task: keyof typeof FAILURES, data: Uint8Array): Promise<Buffer> {
    if (!available) throw new Error('This system has no secret store.');
    const input = `${task} ${Buffer.from(data).toString('base64')}\n`;
    const signal = AbortSignal.timeout(LONGEST_WAIT_MS); // A sign-in waits for the answer.
    const { code, output } = await runPowerShell(run, DATA_PROTECTION_SCRIPT, { input, signal }).catch(
      (cause) => {
        throw new Error(FAILURES[task], { cause });
      },
    );
    if (code !== 0) throw new Error(FAILURES[task]);
    return Buffer.from(output.trim(), 'base64');
  }

  return {
    availability: available
      ? { available, reason: null, backend: 'dpapi' }
      : { available, reason: 'safe_storage_unavailable', backend: null },
    protect: (secret) => transform('protect', Buffer.from(secret)),
    unprotect: async (secret) => (await transform('unprotect', secret)).toString(),
  };
}

const LONGEST_WAIT_MS = 30_000;

const FAILURES = {
  protect: 'Windows could not protect the secret.',
  unprotect: 'Windows could not read the protected secret.',
} as const;

/** The secret goes through standard input and output: other programs can read arguments and the environment. */
const DATA_PROTECTION_SCRIPT = `
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName System.Security
$task, $data = (-join @($input)).Trim() -split ' '
$bytes = [Convert]::FromBase64String($data)
if ($task -eq 'protect') { $bytes = [Security.Cryptography.ProtectedData]::Protect($bytes, $null, 'CurrentUser') }
else { $bytes = [Security.Cryptography.ProtectedData]::Unprotect($bytes, $null, 'CurrentUser') }
[Console]::Out.Write([Convert]::ToBase64String($bytes))
`;
