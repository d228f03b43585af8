import { strToU8 } from 'fflate'
import { type OfficeTarget, referencesPath, targetsIn } from './office-parts.ts'
import { pack } from './pack.ts'
import { unpack, type UnpackLimits } from './unpack.ts'
import { elementsOf, parseXml, type XmlElement } from './xml.ts'
import { writeXml } from './write-xml.ts'

/** An office document of which a few parts change. All others keep their bytes. */
export interface EditableParts {
  /** As they are now, by their paths. */
  readonly parts: ReadonlyMap<string, Uint8Array>
  /** A new part needs the type of its content, unless its ending says it. */
  write(path: string, content: XmlElement | Uint8Array, contentType?: string): void
  contentType(path: string): string | undefined
  /** What a part refers to, by the ids of the references; an empty path stands for the whole document. */
  targets(path: string): ReadonlyMap<string, OfficeTarget>
  /** The new reference gets the first free id, or this one. */
  refer(path: string, target: NewTarget, id?: string): string
  forget(path: string, id: string): void
  /** Replaces the "#" by the first number that no part has. */
  freePath(pattern: string): string
  /** Leaves everything as it was when the change fails. */
  attempt<Result>(change: () => Result): Result
  /** As it is now. What changes in the one doesn't in the other. */
  copy(): EditableParts
  /** Parts to which nothing has ever referred stay as well, unless they are dropped. */
  dropLoose(): void
  /** Without the parts to which nothing refers any more. */
  save(): Uint8Array
}

export interface NewTarget {
  path: string
  /** Its last word is enough where the formats name it themselves. */
  type: string
  isExternal?: boolean
}

const MIB = 1024 * 1024
const LIMITS = { maxFiles: 10_000, maxBytes: 256 * MIB, maxFileBytes: 64 * MIB }
const TYPES = '[Content_Types].xml'
const REFERENCES = 'http://schemas.openxmlformats.org/package/2006/relationships'
const REFERENCE_TYPES = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/'

export function openEditableParts(file: Uint8Array, limits: UnpackLimits = LIMITS): EditableParts {
  return editParts(new Map(unpack(file, limits)))
}

function editParts(parts: Map<string, Uint8Array>): EditableParts {
  /** Nothing ever referred to them, so they are none of our business. */
  const alwaysLoose = new Set(looseParts(parts))

  function changeTypes(change: (types: XmlElement) => void): void {
    const types = parseXml(parts.get(TYPES) ?? EMPTY_TYPES)
    change(types)
    parts.set(TYPES, strToU8(writeXml(types)))
  }

  function contentType(path: string): string | undefined {
    const types = elementsOf(parseXml(parts.get(TYPES) ?? EMPTY_TYPES))
    const own = types.find(({ attributes }) => attributes.PartName === `/${path}`)
    const ending = path.slice(path.lastIndexOf('.') + 1).toLowerCase()
    const usual = types.find(({ attributes }) => attributes.Extension?.toLowerCase() === ending)
    return (own ?? usual)?.attributes.ContentType
  }

  function changeReferences(path: string, change: (references: XmlElement) => void): void {
    const place = referencesPath(path)
    const references = parseXml(parts.get(place) ?? `<Relationships xmlns="${REFERENCES}"/>`)
    change(references)
    parts.set(place, strToU8(writeXml(references)))
  }

  return {
    parts,
    contentType,

    write(path, content, type) {
      parts.set(path, content instanceof Uint8Array ? content : strToU8(writeXml(content)))
      if (type === undefined || contentType(path) === type) return
      changeTypes((types) => {
        const others = elementsOf(types).filter(({ attributes }) => attributes.PartName !== `/${path}`)
        const own = sibling(types, 'Override', { PartName: `/${path}`, ContentType: type })
        const Extension = path.slice(path.lastIndexOf('.') + 1)
        const usual = sibling(types, 'Default', { Extension, ContentType: type })
        // Pictures and the like are all of one type.
        const isFirst = Extension !== 'xml' && contentType(path) === undefined
        types.children = isFirst ? [usual, ...others] : [...others, own]
      })
    },

    targets: (path) => targetsIn(parts.get(referencesPath(path)), path),

    refer(path, { path: target, type, isExternal = false }, id) {
      const used = targetsIn(parts.get(referencesPath(path)), path)
      let free = id
      for (let number = used.size + 1; free === undefined || used.has(free); number += 1) free = `rId${number}`
      const attributes = {
        Id: free,
        Type: type.includes(':') ? type : REFERENCE_TYPES + type,
        Target: isExternal ? target : seenFrom(path, target),
        ...(isExternal && { TargetMode: 'External' }),
      }
      changeReferences(path, (references) => {
        references.children.push(sibling(references, 'Relationship', attributes))
      })
      return free
    },

    forget(path, id) {
      changeReferences(path, (references) => {
        references.children = elementsOf(references).filter(({ attributes }) => attributes.Id !== id)
      })
    },

    freePath(pattern) {
      for (let number = 1; ; number += 1) {
        const path = pattern.replace('#', String(number))
        if (!parts.has(path)) return path
      }
    },

    attempt(change) {
      const before = new Map(parts)
      try {
        return change()
      } catch (error) {
        parts.clear()
        for (const [path, part] of before) parts.set(path, part)
        throw error
      }
    },

    copy: () => editParts(new Map(parts)),

    dropLoose: () => alwaysLoose.clear(),

    save() {
      const loose = new Set(looseParts(parts).filter((path) => !alwaysLoose.has(path)))
      for (const path of loose) parts.delete(path)
      if (loose.size > 0) {
        changeTypes((types) => {
          types.children = elementsOf(types).filter(
            ({ attributes }) => !loose.has((attributes.PartName ?? '').slice(1)),
          )
        })
      }
      return pack(parts)
    },
  }
}

const EMPTY_TYPES = '<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"/>'

/** Those that no chain of references reaches, with their own references. */
function looseParts(parts: ReadonlyMap<string, Uint8Array>): string[] {
  const reached = new Set<string>([TYPES])
  const reach = (path: string): void => {
    if (reached.has(path)) return
    reached.add(path)
    reached.add(referencesPath(path))
    for (const target of targetsIn(parts.get(referencesPath(path)), path).values()) {
      if (!target.isExternal) reach(target.path)
    }
  }
  reach('')
  return [...parts.keys()].filter((path) => !reached.has(path))
}

function sibling({ prefix }: XmlElement, name: string, attributes: Record<string, string>): XmlElement {
  return { name, prefix, attributes, children: [] }
}

/** As most programs write it: from the folder of the part that refers to it. */
function seenFrom(path: string, target: string): string {
  const from = path.split('/').slice(0, -1)
  const to = target.split('/')
  let shared = 0
  while (shared < from.length && shared < to.length - 1 && from[shared] === to[shared]) shared += 1
  return [...from.slice(shared).map(() => '..'), ...to.slice(shared)].join('/')
}
