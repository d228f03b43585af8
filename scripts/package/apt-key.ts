import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { runQuietly } from '../setup/processes.mjs'

/** An OpenPGP key, which apt wants. */
export interface AptKey {
  /** The public half, as text. */
  publicKey: string
  /** Writes the signed text of a file into another one. */
  sign(source: string, signed: string): Promise<void>
}

export async function readAptKey(file: string): Promise<AptKey> {
  const publicKey = await withKeyring(file, async (gpg, folder) => {
    const target = path.join(folder, 'public.asc')
    await gpg('--armor', '--output', target, '--export')
    return readFile(target, 'utf8')
  })
  return {
    publicKey,
    sign: (source, signed) => withKeyring(file, (gpg) => gpg('--output', signed, '--clearsign', source)),
  }
}

/** The builder's own keyring stays as it is. */
async function withKeyring<Answer>(
  keyFile: string,
  use: (gpg: (...args: string[]) => Promise<void>, folder: string) => Promise<Answer>,
): Promise<Answer> {
  const folder = await mkdtemp(path.join(tmpdir(), 'quillstead-keyring-'))
  const gpg = (...args: string[]) => runQuietly('Signing', 'gpg', ['--homedir', folder, '--batch', '--yes', ...args])
  try {
    await gpg('--import', keyFile)
    return await use(gpg, folder)
  } finally {
    await runQuietly('Ending the key agent', 'gpgconf', ['--homedir', folder, '--kill', 'all'])
    await rm(folder, { recursive: true, force: true })
  }
}
