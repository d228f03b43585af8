/*
 * Enters a master in the presentation's list of masters and gives it and its layouts new numbers.
 * The master's part must already be among the parts, while its relation from the presentation is
 * made here.
 */
import type { EditableParts } from '@quillstead/office-package/editable-parts'
import { childOf, elementsOf, parseXml, type XmlElement } from '@quillstead/office-package/xml'
import { relationAttribute } from './slide-list.ts'

/** Makes a part that was copied into a presentation one of its masters. */
export function addMaster(parts: EditableParts, path: string): void {
  const targets = [...parts.targets('').values()]
  const main = targets.find(({ type }) => type === 'officeDocument')!.path
  const presentation = parseXml(parts.parts.get(main)!)
  const list = childOf(presentation, 'sldMasterIdLst')
  // Without a list nothing has been written yet, so the presentation stays as it was.
  if (!list) return
  const masters = [...parts.targets(main).values()].filter(({ type }) => type === 'slideMaster')
  // The new master has no relation from the presentation yet, so its own old numbers don't count.
  const used = [list, ...masters.flatMap((master) => layoutsIn(parseXml(parts.parts.get(master.path)!)) ?? [])]
  // All masters and layouts share one row of numbers.
  let id = Math.max(FIRST_ID, ...used.flatMap(elementsOf).map(({ attributes }) => Number(attributes.id)))
  const master = parseXml(parts.parts.get(path)!)
  const layouts = layoutsIn(master)
  for (const layout of layouts ? elementsOf(layouts) : []) {
    // If 2147483650 is the highest number in use, two layouts get 2147483651 and 2147483652, and
    // the master 2147483653.
    layout.attributes = { ...layout.attributes, id: String((id += 1)) }
  }
  parts.write(path, master)
  const attributes = {
    id: String(id + 1),
    [relationAttribute(presentation)]: parts.refer(main, { path, type: 'slideMaster' }),
  }
  list.children.push({ name: 'sldMasterId', prefix: list.prefix, attributes, children: [] })
  parts.write(main, presentation)
}

const FIRST_ID = 2_147_483_648

function layoutsIn(master: XmlElement): XmlElement | undefined {
  return childOf(master, 'sldLayoutIdLst')
}
