import { readFileSync } from 'node:fs'
import path from 'node:path'

/** What the application reads in the `package.json` of its own folder. */
export interface ApplicationManifest {
  version: string
  /** Only an installed application has it. */
  quillsteadBuild?: PackagedBuild
}

/** Written by `npm run package`. */
export interface PackagedBuild {
  /** The folder of the releases on the web. Empty: this build gets no updates. */
  desktopUpdateBaseUrl: string
  /** The public half of the key that signs updates, in PEM format. */
  updateKey?: string
  /** The system's package manager brings new versions: the application never replaces itself. */
  keptBy?: 'apt'
}

export function readApplicationManifest(appRoot: string): ApplicationManifest {
  return JSON.parse(readFileSync(path.join(appRoot, 'package.json'), 'utf8')) as ApplicationManifest
}
