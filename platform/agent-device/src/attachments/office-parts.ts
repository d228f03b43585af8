/*
 * Unpacks the XML and relationship parts of an office file once, within limits, and then answers
 * from memory what a part holds and which other parts it refers to.
 */
import { unpack } from '@quillstead/office-package/unpack'
import { eachElement } from '@quillstead/office-package/xml'

/** The parts of an office document that hold its text. */
export interface OfficeParts {
  get(path: string): Uint8Array | undefined
  /** What a part refers to, by the id of the reference. */
  targets(path: string): ReadonlyMap<string, { path: string; type: string }>
}

const LIMITS = { maxFiles: 10_000, maxBytes: 128 * 1024 * 1024 }

export function openOfficeParts(bytes: Uint8Array): OfficeParts {
  const parts = unpack(bytes, LIMITS, (path) => /\.(xml|rels)$/.test(path))
  return {
    get: (path) => parts.get(path),

    targets(path) {
      const targets = new Map<string, { path: string; type: string }>()
      // For `ppt/slides/slide2.xml` the folder is `ppt/slides/`, and the references are in
      // `ppt/slides/_rels/slide2.xml.rels`. A part without such a file has no targets.
      const folder = path.slice(0, path.lastIndexOf('/') + 1)
      const references = parts.get(`${folder}_rels/${path.slice(folder.length)}.rels`)
      if (!references) return targets
      eachElement(references, ['Relationship'], ({ attributes: { Id = '', Target = '', Type = '' } }) => {
        targets.set(Id, { path: resolvePath(folder, Target), type: Type.slice(Type.lastIndexOf('/') + 1) })
      })
      return targets
    },
  }
}

function resolvePath(folder: string, target: string): string {
  // From `ppt/slides/`, `../notesSlides/a.xml` gives `ppt/notesSlides/a.xml`; a target with a
  // leading slash counts from the root.
  return new URL(target, `part:/${folder}`).pathname.slice(1)
}
