import { createPrivateKey, createPublicKey, type KeyObject } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { desktopUpdateBuildMetadata } from '../../shell/owners/update-feed.ts'
import { SetupError } from '../setup/processes.mjs'
import { readAptKey, type AptKey } from './apt-key.ts'

/** Where releases will lie on the web, and who signs them. */
export interface ReleaseFeed {
  address: string
  /** Signs the archive's updates. */
  updateKey: KeyObject
  /** The public half, in PEM format. */
  publicKey: string
  /** Signs the package list of the .deb. */
  aptKey: AptKey
}

/** Files with the private halves. They never lie in the repository. */
const UPDATE_KEY = 'QUILLSTEAD_UPDATE_SIGNING_KEY'
const APT_KEY = 'QUILLSTEAD_APT_SIGNING_KEY'

/**
 * Reads from the environment where this build looks for updates; null when it gets none. An address without keys is
 * refused: whoever answers there could replace the application.
 */
export async function readReleaseFeed(env: NodeJS.ProcessEnv): Promise<ReleaseFeed | null> {
  const { quillsteadBuild } = desktopUpdateBuildMetadata({ QUILLSTEAD_DESKTOP_UPDATE_PLATFORM: 'linux', ...env })
  const address = quillsteadBuild.desktopUpdateBaseUrl
  if (!address) return null
  const updateKey = createPrivateKey(readFileSync(keyFile(env, UPDATE_KEY, address)))
  if (updateKey.asymmetricKeyType !== 'ed25519') throw new SetupError(`${UPDATE_KEY} has to name an Ed25519 key.`)
  const publicKey = createPublicKey(updateKey).export({ type: 'spki', format: 'pem' }).toString()
  return { address, updateKey, publicKey, aptKey: await readAptKey(keyFile(env, APT_KEY, address)) }
}

function keyFile(env: NodeJS.ProcessEnv, name: string, address: string): string {
  const file = env[name]?.trim()
  if (!file) throw new SetupError(`Updates come from ${address}, so ${name} has to name the file of a private key.`)
  return file
}
