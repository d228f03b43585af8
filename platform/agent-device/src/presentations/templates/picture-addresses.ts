import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'

/**
 * Pictures that pages show by an address alone. It is open to everybody on this computer, so nobody can guess it: a
 * picture gets a random name when somebody is told of it, which holds as long as the device runs.
 */
export interface PictureAddresses {
  nameOf(file: string): string
  /** Null for a name that was never told, and for pictures that are gone. */
  fileOf(name: string): string | null
}

const BYTES = 16

export function createPictureAddresses(): PictureAddresses {
  const names = new Map<string, string>()
  const files = new Map<string, string>()
  return {
    nameOf(file) {
      const name = names.get(file) ?? randomBytes(BYTES).toString('hex')
      names.set(file, name)
      files.set(name, file)
      return name
    },
    fileOf(name) {
      const file = files.get(name)
      return file !== undefined && existsSync(file) ? file : null
    },
  }
}
