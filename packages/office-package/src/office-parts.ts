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
  type: string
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

    targets(path) {
      const targets = new Map<string, OfficeTarget>()
      const folder = path.slice(0, path.lastIndexOf('/') + 1)
      const references = parts.get(`${folder}_rels/${path.slice(folder.length)}.rels`)
      if (!references) return targets
      eachElement(references, ['Relationship'], ({ attributes }) => {
        const { Id = '', Target = '', Type = '', TargetMode = '' } = attributes
        const isExternal = TargetMode.toLowerCase() === 'external'
        const type = Type.slice(Type.lastIndexOf('/') + 1)
        targets.set(Id, { path: isExternal ? Target : resolvePath(folder, Target), type, isExternal })
      })
      return targets
    },
  }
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
