import { TarArchiveError } from './tar-format.ts'

/** The path below the root of the archive, without "." and empty parts. Empty for the root itself. */
export function normalizeArchivePath(path: string): string {
  return resolveParts([], path).join('/')
}

/** A link's target as links have it, seen from the folder in which the link lies. Both paths begin at the root. */
export function toLinkPath(linkPath: string, targetPath: string): string {
  const from = resolveParts([], linkPath).slice(0, -1)
  const to = resolveParts([], targetPath)
  if (to.length === 0) throw new TarArchiveError('a link leads to the root')
  const common = from.findIndex((part, index) => part !== to[index])
  const shared = common === -1 ? from.length : common
  return [...from.slice(shared).map(() => '..'), ...to.slice(shared)].join('/') || '.'
}

/** The target's path from the root. */
export function fromLinkPath(linkPath: string, target: string): string {
  const folder = linkPath.split('/').slice(0, -1)
  const parts = resolveParts(folder, target, { upwards: true })
  if (parts.length === 0) throw new TarArchiveError('a link leads to the root')
  return parts.join('/')
}

/** On some system or other each of these would lead out of the folder into which the archive is unpacked. */
function resolveParts(start: readonly string[], path: string, { upwards = false } = {}): string[] {
  if (/^\/|^[a-z]:|[\\\0]/i.test(path)) throw new TarArchiveError('a path leads elsewhere')
  const parts = [...start]
  for (const part of path.split('/')) {
    if (part === '' || part === '.') continue
    if (part !== '..') parts.push(part)
    else if (!upwards || parts.pop() === undefined) throw new TarArchiveError('a path leads elsewhere')
  }
  return parts
}
