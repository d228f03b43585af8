import { isDeepStrictEqual } from 'node:util'
import { openEditableParts } from '@quillstead/office-package/editable-parts'
import { elementsOf, parseXml, type XmlElement } from '@quillstead/office-package/xml'
import { createOriginsReader } from '../deck/inherited-looks.ts'
import { type ChangeWorkbook, takeValues } from './chart-values.ts'
import { chooseSample, isSameLayout, type SampleChoice } from './choose-sample.ts'
import { createSlideCopier, forgetUnused, targetOf } from './copy-slides.ts'
import { readNotes, writeNotes } from './notes.ts'
import type { DeckOrigin, Layout, Page } from './page.ts'
import { readOrigin, writeOrigin } from './deck-origin.ts'
import { describeLayouts } from './describe-layouts.ts'
import { fitTexts, hasRoomFor } from './fit-texts.ts'
import { withoutForeignMarks } from './foreign-marks.ts'
import { refitTexts } from './refit-texts.ts'
import { areArrangedAlike, isCopyOf, nameOfLayout, readSamples, type Sample } from './samples.ts'
import { textsIn } from './plan-page.ts'
import { changeSlide, fillSlide, readTexts } from './slide-content.ts'
import { openSlideList } from './slide-list.ts'
import {
  areReadFromRight,
  everyShape,
  inReadingOrder,
  placesOf,
  type SlidePlaces,
  turnNumbers,
} from './slide-places.ts'
import { createInstalledMeasure } from './text-room.ts'
import type { VisualSetting } from './visual-setting.ts'
import { readVisuals, workbookOf } from './visuals.ts'
import { WritingError } from './writing-error.ts'

/** A presentation whose slides are changed one by one. What isn't touched keeps its bytes. */
export interface EditableDeck {
  /** Null in files that aren't ours. */
  readonly origin: DeckOrigin | null
  /** A slide's id is that of the presentation's own list, which survives other programs. */
  pages(): (Page & { id: string })[]
  layouts(): Layout[]
  /** Answers the new slide's id. */
  add(page: Page, at?: number): string
  set(id: string, changes: Partial<Page>): void
  move(id: string, to: number): void
  remove(id: string): void
  /** Carries changed values of charts into their workbooks, and brings back what follows from them. Comes before `save`. */
  calculate(): Promise<void>
  save(origin?: DeckOrigin): Uint8Array
}

export interface EditableDeckSources {
  /** A .pptx whose slides new ones are copied from; without one they are copied from the deck's own. */
  template?: Uint8Array
  /** The files that pages name as their pictures. */
  pictures?: ReadonlyMap<string, Uint8Array>
  /** Without it, a chart of which a value changes is written anew. */
  changeWorkbook?: ChangeWorkbook
}

export function openEditableDeck(
  file: Uint8Array,
  { template, pictures = new Map(), changeWorkbook }: EditableDeckSources = {},
): EditableDeck {
  const parts = openEditableParts(file)
  const slides = openSlideList(parts)
  const originsOf = createOriginsReader(parts.parts)
  const measure = createInstalledMeasure()
  const source = template ? openEditableParts(template) : parts.copy()
  const copier = createSlideCopier(source, parts)
  let samples: Sample[] | undefined
  const allSamples = (): Sample[] => (samples ??= readSamples(source))

  const read = (path: string): XmlElement => parseXml(parts.parts.get(path)!)
  const changedCharts: VisualSetting['changedCharts'] = changeWorkbook && new Map()
  const common = { pictures, measure, size: slides.size(), changedCharts }
  const settingOf = (path: string): VisualSetting => ({ ...common, parts, path, origins: originsOf(path) })
  const originsOfSample = createOriginsReader(source.parts)

  function pathOf(id: string): string {
    const path = slides.pathOf(id)
    if (path !== undefined) return path
    throw new WritingError('unknown_page', `There is no page "${id}". The pages are: ${slides.ids().join(', ')}.`)
  }

  /** The sample that a slide is a copy of. Other programs rename layouts, and places may have gone. */
  function sampleOf(path: string, slide: XmlElement, places: SlidePlaces): Sample | undefined {
    const name = nameOfLayout(parts, targetOf(parts, path, 'slideLayout') ?? '')
    const known = allSamples()
    const inOrder = [...known.filter(({ layout }) => layout === name), ...known.filter(({ layout }) => layout !== name)]
    const shapes = everyShape(slide, originsOf(path))
    return (
      inOrder.find((sample) => areArrangedAlike(sample.places, places)) ??
      inOrder.find((sample) => isCopyOf(shapes, sample))
    )
  }

  function readPage(path: string): Page {
    const setting = settingOf(path)
    const slide = read(path)
    const places = placesOf(slide, setting.origins)
    const notes = readNotes(parts, path)
    const layout = sampleOf(path, slide, places)?.layout
    return {
      ...(layout !== undefined && { layout }),
      ...readTexts(places, setting.origins),
      ...readVisuals(places, setting),
      ...(notes !== undefined && { notes }),
    }
  }

  /** Makes the slide at this path a copy of the sample that suits the page, with the page's content. */
  function compose(page: Page, path: string, place: Pick<SampleChoice, 'usual' | 'isFirst'>): void {
    const fits: SampleChoice['fits'] = (text, { shape }, { path: samplePath }) =>
      hasRoomFor(text, shape, originsOfSample(samplePath), measure)
    const sample = chooseSample(page, allSamples(), { ...place, fits })
    for (const [reference, { type }] of parts.targets(path)) {
      if (type !== 'notesSlide') parts.forget(path, reference)
    }
    copier.copy(sample.slide, sample.path, path)
    const slide = read(path)
    // What moved on it may be gone.
    slide.children = elementsOf(slide).filter(({ name }) => name !== 'timing')
    // Templates hide slides that explain them.
    const { show: _, ...attributes } = slide.attributes
    slide.attributes = attributes
    const setting = settingOf(path)
    const places = placesOf(slide, setting.origins)
    if (!setting.origins.countsSteps && areReadFromRight(textsIn(page))) {
      places.others = inReadingOrder(places.others, true)
      turnNumbers(everyShape(slide, setting.origins))
    }
    fillSlide(places, page, setting)
    fitTexts(places, setting.origins, measure)
    writeSlide(path, slide)
  }

  function writeSlide(path: string, slide: XmlElement): void {
    forgetUnused(parts, path, slide)
    parts.write(path, slide)
  }

  function change(id: string, changes: Partial<Page>): void {
    const path = pathOf(id)
    if ('notes' in changes) writeNotes(parts, path, changes.notes ?? '')
    if (Object.keys(changes).every((field) => field === 'notes')) return
    const slide = read(path)
    const setting = settingOf(path)
    const places = placesOf(slide, setting.origins)
    const usual = sampleOf(path, slide, places)
    const keepsLayout = changes.layout === undefined || isSameLayout(changes.layout, usual?.layout ?? '')
    // What people have put onto a slide would be lost if it were made anew.
    const isKept =
      changes.layout === undefined && (!template || !usual || !isCopyOf(everyShape(slide, setting.origins), usual))
    const texts = [...(places.title ? [places.title] : []), ...places.others]
    const before = texts.map((place) => [place, structuredClone(place.shape)] as const)
    if (keepsLayout && changeSlide(places, changes, usual?.places, setting, isKept)) {
      const former = new Map(before.filter(([{ shape }, known]) => !isDeepStrictEqual(shape, known)))
      const edit = { former, usual: usual?.places, isArrangedAsUsual: !isKept }
      refitTexts(places, edit, setting.origins, measure)
      writeSlide(path, slide)
      return
    }
    if (isKept) {
      throw new WritingError(
        'no_place',
        `Somebody has worked on this page, so it keeps its arrangement, which has ${places.others.length} places for texts. Change their texts, or add a page.`,
      )
    }
    const { layout: _, text, items, ...page } = readPage(path)
    // A text takes the place of items, and they that of a text.
    const others = 'text' in changes || 'items' in changes ? {} : { text, items }
    compose({ ...page, ...others, ...changes }, path, { usual: usual?.layout })
  }

  /** Leaves everything as it was when the change fails. */
  function attempt<Result>(apply: () => Result): Result {
    const before = [...(changedCharts ?? [])]
    try {
      return parts.attempt(apply)
    } catch (error) {
      changedCharts?.clear()
      for (const [path, cells] of before) changedCharts?.set(path, cells)
      throw error
    }
  }

  return {
    origin: readOrigin(parts),
    pages: () => slides.ids().map((id) => ({ id, ...readPage(pathOf(id)) })),
    layouts: () =>
      describeLayouts(allSamples(), (path) => ({ ...common, parts: source, path, origins: originsOfSample(path) })),
    add: (given, at) =>
      attempt(() => {
        const page = withoutForeignMarks(given)
        const path = parts.freePath('ppt/slides/slide#.xml')
        compose(page, path, { isFirst: at === 0 || slides.ids().length === 0 })
        if (page.notes) writeNotes(parts, path, page.notes)
        return slides.add(path, at)
      }),
    set: (id, changes) => attempt(() => change(id, withoutForeignMarks(changes))),
    move: (id, to) => parts.attempt(() => (pathOf(id), slides.move(id, to))),
    remove: (id) => parts.attempt(() => (pathOf(id), slides.remove(id))),
    async calculate() {
      for (const [path, cells] of changedCharts ?? []) {
        const workbook = workbookOf(parts, path)?.[1].path
        if (workbook === undefined) continue
        const { bytes, calculated } = await changeWorkbook!(parts.parts.get(workbook)!, cells)
        const chart = read(path)
        takeValues(chart, calculated)
        parts.write(workbook, bytes)
        parts.write(path, chart)
      }
      changedCharts?.clear()
    },
    save(origin) {
      if (changedCharts && changedCharts.size > 0) throw new Error('The workbooks of some charts have old values')
      if (origin) writeOrigin(parts, origin)
      return parts.save()
    },
  }
}
