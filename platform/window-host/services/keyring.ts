import { randomUUID } from 'node:crypto'
import { createRunNow, type RunNow } from './run-now.ts'

/** The system's safe place for small secrets. Both calls throw where there is none or the user keeps it locked. */
export interface Keyring {
  /** Answers a reference under which the secret is found again. */
  keep(secret: string): string
  recall(reference: string): string
}

/** Secrets reach the programs by their input, since everybody may read the arguments of a process. */
export function createSystemKeyring(platform: NodeJS.Platform, run = createRunNow({ timeoutMs: LIMIT_MS })): Keyring {
  if (platform === 'darwin') return macKeychain(run)
  if (platform === 'win32') return windowsDataProtection(run)
  return secretService(run)
}

/** A locked keyring asks the user, and nothing else moves meanwhile: hence the short limit. */
const LIMIT_MS = 10_000

const SERVICE = 'Quillstead'

function secretService(run: RunNow): Keyring {
  const attributes = (account: string) => ['service', SERVICE, 'account', account]
  return {
    keep(secret) {
      const account = randomUUID()
      run('secret-tool', ['store', '--label', `${SERVICE} storage key`, ...attributes(account)], secret)
      return account
    },
    recall: (account) => run('secret-tool', ['lookup', ...attributes(account)]),
  }
}

function macKeychain(run: RunNow): Keyring {
  return {
    keep(secret) {
      const account = randomUUID()
      run('security', ['-i'], `add-generic-password -s ${SERVICE} -a ${account} -w ${secret}\n`)
      return account
    },
    recall: (account) => run('security', ['find-generic-password', '-s', SERVICE, '-a', account, '-w']).trim(),
  }
}

/** Windows encrypts a secret for the user who is signed in; what comes out is the reference. */
function windowsDataProtection(run: RunNow): Keyring {
  const convert = (operation: 'Protect' | 'Unprotect', base64: string) =>
    run(
      'powershell.exe',
      [
        '-NoProfile',
        '-NonInteractive',
        '-Command',
        `Add-Type -AssemblyName System.Security
        $bytes = [Convert]::FromBase64String([Console]::In.ReadToEnd())
        $result = [Security.Cryptography.ProtectedData]::${operation}($bytes, $null, 'CurrentUser')
        [Console]::Out.Write([Convert]::ToBase64String($result))`,
      ],
      base64,
    )
  return {
    keep: (secret) => convert('Protect', secret),
    recall: (reference) => convert('Unprotect', reference),
  }
}
