import type { EditableParts } from '@quillstead/office-package/editable-parts'
import { childOf, descendants, elementsOf, parseXml, type XmlElement } from '@quillstead/office-package/xml'
import { EMU_PER_POINT } from '../deck/lay-paragraphs.ts'
import { DeckError } from '../deck/open-deck.ts'

/** The slides of a presentation in their order, by ids that other programs keep. */
export interface SlideList {
  ids(): string[]
  /** The part of a slide; nothing for ids that aren't in the list. */
  pathOf(id: string): string | undefined
  /** Answers the id of the slide that this part is from now on. */
  add(path: string, at?: number): string
  move(id: string, to: number): void
  remove(id: string): void
  /** Of all slides, in points. */
  size(): { width: number; height: number }
}

export function openSlideList(parts: EditableParts): SlideList {
  const main = [...parts.targets('').values()].find(({ type }) => type === 'officeDocument')?.path ?? ''
  if (!parts.parts.has(main)) throw new DeckError('no_slides', 'This is no presentation')
  // Others write in it too.
  const read = (): XmlElement => parseXml(parts.parts.get(main)!)
  const entriesIn = (presentation: XmlElement): XmlElement[] =>
    elementsOf(listIn(presentation)).filter(({ name }) => name === 'sldId')
  const repaired = read()
  if (giveIds(entriesIn(repaired))) parts.write(main, repaired)

  function change(
    reorder: (order: XmlElement[], presentation: XmlElement) => readonly XmlElement[],
    moved?: string,
  ): void {
    const presentation = read()
    const order = reorder(entriesIn(presentation), presentation)
    listIn(presentation).children = [...order]
    const ids = order.map(({ attributes }) => attributes.id!)
    arrangeSections(presentation, ids, moved)
    parts.write(main, presentation)
  }

  return {
    ids: () => entriesIn(read()).map(({ attributes }) => attributes.id!),

    pathOf(id) {
      const presentation = read()
      const entry = entriesIn(presentation).find(({ attributes }) => attributes.id === id)
      return entry && parts.targets(main).get(entry.attributes[relationAttribute(presentation)] ?? '')?.path
    },

    add(path, at) {
      let id = String(FIRST_ID)
      change((order, presentation) => {
        id = String(Math.max(FIRST_ID - 1, ...order.map(({ attributes }) => Number(attributes.id))) + 1)
        const attributes = { id, [relationAttribute(presentation)]: parts.refer(main, { path, type: 'slide' }) }
        const entry = { name: 'sldId', prefix: presentation.prefix, attributes, children: [] }
        return order.toSpliced(at ?? order.length, 0, entry)
      })
      return id
    },

    size() {
      const { cx, cy } = childOf(read(), 'sldSz')?.attributes ?? {}
      return { width: Number(cx ?? USUAL_SIZE[0]) / EMU_PER_POINT, height: Number(cy ?? USUAL_SIZE[1]) / EMU_PER_POINT }
    },

    move(id, to) {
      change((order) => {
        const [moved, others] = take(order, id)
        return others.toSpliced(to, 0, ...moved)
      }, id)
    },

    remove(id) {
      change((order, presentation) => {
        const [removed, others] = take(order, id)
        const references = removed.map(({ attributes }) => attributes[relationAttribute(presentation)] ?? '')
        for (const reference of references) parts.forget(main, reference)
        // Shows of a few slides name them as well.
        for (const show of descendants(presentation, 'sldLst')) {
          const kept = elementsOf(show).filter(({ attributes }) => !Object.values(attributes).some(isIn(references)))
          show.children = kept
        }
        return others
      })
    },
  }
}

function take(order: readonly XmlElement[], id: string): [XmlElement[], XmlElement[]] {
  const isWanted = ({ attributes }: XmlElement): boolean => attributes.id === id
  return [order.filter(isWanted), order.filter((entry) => !isWanted(entry))]
}

function isIn(list: readonly string[]): (value: string) => boolean {
  return (value) => list.includes(value)
}

const FIRST_ID = 256
const USUAL_SIZE = [9_144_000, 6_858_000] as const
const RELATIONS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'

/** The full name of the attribute by which elements refer to other parts. */
export function relationAttribute({ attributes }: XmlElement): string {
  const prefix = Object.entries(attributes).find(([name, value]) => name.startsWith('xmlns:') && value === RELATIONS)
  return `${prefix?.[0].slice('xmlns:'.length) ?? 'r'}:id`
}

/** Strict programs want it after the masters. */
function listIn(presentation: XmlElement): XmlElement {
  const known = childOf(presentation, 'sldIdLst')
  if (known) return known
  const list: XmlElement = { name: 'sldIdLst', prefix: presentation.prefix, attributes: {}, children: [] }
  const after = elementsOf(presentation).findLast(({ name }) => name.endsWith('MasterIdLst'))
  presentation.children.splice(after ? presentation.children.indexOf(after) + 1 : 0, 0, list)
  return list
}

/** Each slide needs an id of its own, which some programs don't know. Answers whether ids were missing. */
function giveIds(entries: readonly XmlElement[]): boolean {
  const used = new Set(entries.map(({ attributes }) => attributes.id))
  if (used.size === entries.length && !used.has(undefined)) return false
  for (const [index, entry] of entries.entries()) {
    entry.attributes = { ...entry.attributes, id: String(FIRST_ID + index) }
  }
  return true
}

/** Sections list their slides once more. One that is new or moved belongs to the section of the slide before it. */
function arrangeSections(presentation: XmlElement, ids: readonly string[], moved: string | undefined): void {
  const sections = [...descendants(presentation, 'section')].flatMap((section) => childOf(section, 'sldIdLst') ?? [])
  const [first] = sections
  if (!first) return
  const sectionOf = new Map(
    sections.flatMap((list) => elementsOf(list).map(({ attributes }) => [attributes.id ?? '', list])),
  )
  const kept = new Map<XmlElement, string[]>(sections.map((list) => [list, []]))
  let current = first
  for (const id of ids) {
    if (id !== moved) current = sectionOf.get(id) ?? current
    kept.get(current)!.push(id)
  }
  for (const [list, slides] of kept) {
    list.children = slides.map((id) => ({ name: 'sldId', prefix: list.prefix, attributes: { id }, children: [] }))
  }
}
