import { existsSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'

/** Folders for temporary files, one on each volume that has some, the usual first. Nothing can be renamed across. */
export function temporaryVolumes(): string[] {
  const folders = [tmpdir(), '/dev/shm', '/var/tmp'].filter((folder) => existsSync(folder))
  const volumes = folders.map((folder) => statSync(folder).dev)
  return folders.filter((_folder, index) => volumes.indexOf(volumes[index]!) === index)
}
