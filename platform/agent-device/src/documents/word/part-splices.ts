import { spliceXml, type XmlSplice } from '@quillstead/office-package/splice-xml'
import { elementXml } from '@quillstead/office-package/write-xml'
import type { XmlElement, XmlPlaces } from '@quillstead/office-package/xml'

/** Changes in parts of an office document whose other signs all stay. */
export interface PartSplices {
  /** None: the element goes. */
  replace(path: string, element: XmlElement, ...others: XmlElement[]): void
  put(path: string, where: 'before' | 'after', element: XmlElement, added: XmlElement): void
  /** The parts that differ, by their paths. `follow` tells what else has to change with them. */
  apply(follow: (xml: string, changes: readonly XmlSplice[]) => readonly XmlSplice[]): Map<string, string>
}

export function createPartSplices(sources: ReadonlyMap<string, string>, places: XmlPlaces): PartSplices {
  const splices = new Map<string, XmlSplice[]>()
  function splice(path: string, start: number, end: number, elements: readonly XmlElement[]): void {
    const known = splices.get(path) ?? []
    splices.set(path, known)
    known.push({ start, end, xml: elements.map(elementXml).join('') })
  }
  return {
    replace(path, element, ...others) {
      const { start, end } = places.get(element)!
      splice(path, start, end, others)
    },
    put(path, where, element, added) {
      const { start, end } = places.get(element)!
      const place = where === 'before' ? start : end
      splice(path, place, place, [added])
    },
    apply(follow) {
      return new Map(
        Array.from(splices, ([path, all]) => {
          const xml = sources.get(path)!
          return [path, spliceXml(xml, [...all, ...follow(xml, all)])]
        }),
      )
    },
  }
}
