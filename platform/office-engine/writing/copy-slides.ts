import type { EditableParts } from '@quillstead/office-package/editable-parts'
import type { OfficeTarget } from '@quillstead/office-package/office-parts'
import { elementsOf, type XmlElement } from '@quillstead/office-package/xml'
import { addMaster } from './masters.ts'

/** Brings slides of one presentation into another, with what they need and nothing else. */
export interface SlideCopier {
  /** `slide` stands in the part `from`. Its copy gets the path `to`, which refers to nothing yet. */
  copy(slide: XmlElement, from: string, to: string): void
}

export const SLIDE_TYPE = 'application/vnd.openxmlformats-officedocument.presentationml.slide+xml'

/** Notes, comments, embedded objects and links to other slides stay behind. */
const NEEDED = /^(slideLayout|image|hyperlink|chart\w*|themeOverride|diagram\w+)$/

export function createSlideCopier(source: EditableParts, into: EditableParts): SlideCopier {
  /** Where pictures and layouts of the source lie by now. */
  const shared = new Map<string, string>()

  /** With all it refers to. What belongs to a slide, such as a chart, is copied anew for each. */
  function bring(path: string, brought: Map<string, string>): string {
    const known = shared.get(path) ?? brought.get(path)
    // A change that failed was taken back.
    if (known !== undefined && into.parts.has(known)) return known
    const part = source.parts.get(path) ?? new Uint8Array()
    const isPicture = path.includes('/media/')
    const isThere = isPicture && Buffer.compare(into.parts.get(path) ?? new Uint8Array(), part) === 0
    const place = isThere ? path : into.freePath(path.replace(/\d*(\.\w+)$/, '#$1'))
    const map = isPicture ? shared : brought
    map.set(path, place)
    if (isThere) return place
    into.write(place, part, source.contentType(path))
    for (const [id, target] of source.targets(path)) refer(place, target, id, brought)
    return place
  }

  function refer(from: string, target: OfficeTarget, id: string, brought: Map<string, string>): void {
    const { path, fullType, isExternal } = target
    into.refer(from, { path: isExternal ? path : bring(path, brought), type: fullType, isExternal }, id)
  }

  /** One of the same look, or that of the source with its master. */
  function layoutFor(path: string): string {
    const known = shared.get(path)
    if (known !== undefined && into.parts.has(known)) return known
    const look = lookOfLayout(source, path)
    const candidates = [path, ...[...into.parts.keys()].filter((other) => LAYOUT.test(other))]
    const found = candidates.find((other) => into.parts.has(other) && lookOfLayout(into, other) === look)
    if (found !== undefined) return found
    const master = targetOf(source, path, 'slideMaster') ?? path
    const brought = new Map<string, string>()
    addMaster(into, bring(master, brought))
    return bring(path, brought)
  }

  return {
    copy(slide, from, to) {
      const targets = [...source.targets(from)]
      const left = targets.filter(([, { type }]) => !NEEDED.test(type)).map(([id]) => id)
      into.write(to, withoutReferences(slide, new Set(left)), SLIDE_TYPE)
      const brought = new Map<string, string>()
      for (const [id, target] of targets) {
        if (left.includes(id)) continue
        if (target.type === 'slideLayout') {
          shared.set(target.path, layoutFor(target.path))
        }
        refer(to, target, id, brought)
      }
    },
  }
}

export function targetOf(parts: EditableParts, path: string, wanted: string): string | undefined {
  return [...parts.targets(path).values()].find(({ type }) => type === wanted)?.path
}

/** Programs offer to repair slides that refer to what isn't there. */
export function withoutReferences(root: XmlElement, ids: ReadonlySet<string>): XmlElement {
  const isLeft = (element: XmlElement): boolean =>
    Object.entries(element.attributes).some(([name, value]) => name.startsWith('r:') && ids.has(value))
  return withoutElements(root, (child) =>
    WHOLE.test(child.name) ? [...everyElement(child)].some(isLeft) : isLeft(child),
  )
}

/** Pictures and charts that a slide shows no longer would else stay in the file, for others to find. */
export function forgetUnused(parts: EditableParts, path: string, slide: XmlElement): void {
  const used = new Set([...everyElement(slide)].flatMap(({ attributes }) => Object.values(attributes)))
  for (const [id, { type }] of parts.targets(path)) {
    if (/^(image|chart|chartEx|hyperlink)$/.test(type) && !used.has(id)) parts.forget(path, id)
  }
}

export function withoutElements(root: XmlElement, isGone: (element: XmlElement) => boolean): XmlElement {
  return {
    ...root,
    children: root.children.flatMap((child): (XmlElement | string)[] => {
      if (typeof child === 'string') return [child]
      return isGone(child) ? [] : [withoutElements(child, isGone)]
    }),
  }
}

/** They are nothing without what they refer to. */
const WHOLE = /^(graphicFrame|AlternateContent|transition|timing|control)$/

function* everyElement(element: XmlElement): Generator<XmlElement> {
  yield element
  for (const child of elementsOf(element)) yield* everyElement(child)
}

const LAYOUT = /\/slideLayouts\/[^/]+\.xml$/

/** Its own part, and what its master draws. Files with many masters have equal layouts below each. */
function lookOfLayout(parts: EditableParts, path: string): string {
  const master = parts.parts.get(targetOf(parts, path, 'slideMaster') ?? '')
  const [drawn = ''] = /<p:cSld[^]*<\/p:cSld>/.exec(decode(master)) ?? []
  return decode(parts.parts.get(path)) + drawn
}

function decode(part: Uint8Array | undefined): string {
  return new TextDecoder().decode(part)
}
