import { unpack, type UnpackLimits } from './unpack.ts'
import { eachElement } from './xml.ts'

/** The parts of an office document, by default those that hold its text. */
export interface OfficeParts {
  paths: readonly string[]
  get(path: string): Uint8Array<ArrayBuffer> | undefined
  /** What a part refers to, by the id of the reference. */
  targets(path: string): ReadonlyMap<string, OfficeTarget>
}

export interface OfficeTarget {
  /** In the document, or an address outside of it. */
  path: string
  /** The last word of `fullType`. */
  type: string
  fullType: string
  isExternal: boolean
}

const LIMITS = { maxFiles: 10_000, maxBytes: 128 * 1024 * 1024 }

export function openOfficeParts(
  bytes: Uint8Array,
  isWanted: (path: string) => boolean = (path) => /\.(xml|rels)$/.test(path),
  limits: UnpackLimits = LIMITS,
): OfficeParts {
  const parts = unpack(bytes, limits, isWanted)
  return {
    paths: [...parts.keys()],

    get: (path) => parts.get(path),

    targets: (path) => targetsIn(parts.get(referencesPath(path)), path),
  }
}

/** What a part refers to, as its references say. */
export function targetsIn(references: Uint8Array | undefined, path: string): Map<string, OfficeTarget> {
  const targets = new Map<string, OfficeTarget>()
  if (!references) return targets
  eachElement(references, ['Relationship'], ({ attributes }) => {
    const { Id = '', Target = '', Type = '', TargetMode = '' } = attributes
    const isExternal = TargetMode.toLowerCase() === 'external'
    const type = Type.slice(Type.lastIndexOf('/') + 1)
    targets.set(Id, {
      path: isExternal ? Target : resolvePath(folderOf(path), Target),
      type,
      fullType: Type,
      isExternal,
    })
  })
  return targets
}

/** Where the references of a part stand; an empty path stands for the whole document. */
export function referencesPath(path: string): string {
  return `${folderOf(path)}_rels/${path.slice(folderOf(path).length)}.rels`
}

function folderOf(path: string): string {
  return path.slice(0, path.lastIndexOf('/') + 1)
}

/** A target that begins with "/" is seen from the document's root. */
function resolvePath(folder: string, target: string): string {
  const parts: string[] = []
  for (const part of (target.startsWith('/') ? target : folder + target).split('/')) {
    if (part === '..') parts.pop()
    else if (part !== '' && part !== '.') parts.push(part)
  }
  return parts.join('/')
}
