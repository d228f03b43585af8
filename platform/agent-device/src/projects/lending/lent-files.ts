import { constants } from 'node:fs'
import { lstat, open, readdir, realpath } from 'node:fs/promises'
import path from 'node:path'
import { DeviceResourceKind } from '@quillstead/agent-protocol/hosted_device_resource'
import {
  HostedDeviceResourceFailureCode as Failure,
  LentDirectoryEntryKind,
} from '@quillstead/agent-protocol/hosted_device_resource_transfer'
import { isProjectPath } from '@quillstead/project-codec/project-path'
import { HomeRefusal, REFUSAL } from '../contract.ts'

/** A file or folder that the user lends. The place is a real path: no part of it is a link. */
export interface LentPlace {
  place: string
  kind: DeviceResourceKind
}

export interface LentEntry {
  name: string
  kind: LentDirectoryEntryKind
  byteLength: bigint
}

/** In the order of the names, from the next one behind `after` on. */
export async function listLentDirectory(
  lent: LentPlace,
  relativePath: string,
  after: string,
  limit: number,
): Promise<LentEntry[]> {
  if (lent.kind !== DeviceResourceKind.DIRECTORY) throw new HomeRefusal(REFUSAL.invalid)
  const directory = await placeOf(lent, relativePath)
  const entries = await readdir(directory, { withFileTypes: true }).catch(refuse)
  const next = entries
    .filter(({ name }) => name > after)
    .sort((one, other) => (one.name < other.name ? -1 : 1))
    .slice(0, limit)
  return Promise.all(
    next.map(async (entry) => {
      const { name } = entry
      if (entry.isDirectory()) return { name, kind: LentDirectoryEntryKind.DIRECTORY, byteLength: 0n }
      // Links may lead out of what is lent, so nobody follows them.
      if (!entry.isFile()) return { name, kind: LentDirectoryEntryKind.UNSPECIFIED, byteLength: 0n }
      const size = await lstat(path.join(directory, name)).then(
        (found) => found.size,
        () => 0,
      )
      return { name, kind: LentDirectoryEntryKind.FILE, byteLength: BigInt(size) }
    }),
  )
}

export async function readLentFile(
  lent: LentPlace,
  relativePath: string,
  offset: number,
  maxBytes: number,
): Promise<Uint8Array> {
  const file = await open(await placeOf(lent, relativePath), FLAGS).catch(refuse)
  try {
    if (!(await file.stat()).isFile()) throw new HomeRefusal(REFUSAL.invalid)
    const { buffer, bytesRead } = await file.read(new Uint8Array(maxBytes), 0, maxBytes, offset)
    return buffer.subarray(0, bytesRead)
  } finally {
    await file.close()
  }
}

/** Neither through a link nor from a pipe. Other systems than Unix don't know these. */
const FLAGS = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0)

/** Fails when a link stands anywhere on the way, also in place of the resource itself. */
async function placeOf({ place, kind }: LentPlace, relativePath: string): Promise<string> {
  const isInside = relativePath === '' || (kind === DeviceResourceKind.DIRECTORY && isProjectPath(relativePath))
  if (!isInside) throw new HomeRefusal(REFUSAL.invalid)
  const wanted = path.join(place, relativePath)
  const real = await realpath(wanted).catch(refuse)
  if (real !== wanted) throw new HomeRefusal(Failure.DENIED)
  return wanted
}

function refuse(): never {
  throw new HomeRefusal(REFUSAL.notAvailable)
}
