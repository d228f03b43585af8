import { isDeepStrictEqual } from 'node:util'
import { childOf, type XmlElement } from '@quillstead/office-package/xml'
import type { Origins } from '../deck/inherited-looks.ts'
import { fittingLines, heightOf, roomIn } from '../deck/lay-body.ts'
import { textFrameOf } from '../deck/lay-texts.ts'
import type { MeasureText } from '../deck/text-width.ts'
import { figureOf, type Fitting, fitRow, type FitSetting, rowsIn, SAFE_PART, STEP, TOLERANCE } from './fit-texts.ts'
import { paragraphsOf } from './place-text.ts'
import type { Place, SlidePlaces } from './slide-places.ts'
import { fittingOf, isShrunk, runsIn, writeSize } from './text-sizes.ts'

/** What somebody has written into a slide that was there before. */
export interface Edit {
  /** The changed shapes as they were. */
  former: ReadonlyMap<Place, XmlElement>
  /** The places of the slide's sample. */
  usual: SlidePlaces | undefined
  /** Whether the slide is still arranged as that. On others, texts that nobody has changed keep their sizes. */
  isArrangedAsUsual: boolean
}

/** Fits what had room until the edit and has none now, and gives back what was taken for a longer text. */
export function refitTexts(places: SlidePlaces, edit: Edit, origins: Origins, measure: MeasureText): void {
  const { former, usual, isArrangedAsUsual } = edit
  const setting = { origins, measure }
  for (const row of rowsIn(places).filter((some) => some.some((place) => former.has(place)))) {
    const isTitle = row[0] === places.title
    const before = row.map((place) => former.get(place) ?? place.shape)
    if (before.some(hasOurSizes)) {
      const samples = row.map((place) => (isTitle ? usual?.title : usual?.others[places.others.indexOf(place)]))
      const [was, is] = [before, row.map(({ shape }) => shape)].map((shapes) => {
        const fitted = shapes.map((shape, index) => withUsualSizes(shape, samples[index]))
        return { fitted, fitting: fitRow(fitted, isTitle, setting) }
      }) as [FittedRow, FittedRow]
      if (isDeepStrictEqual(was.fitting, is.fitting)) continue
      for (const [index, { shape }] of row.entries()) shape.children = is.fitted[index]!.children
    } else {
      const tight = row.filter((place) => {
        const known = former.get(place)
        return known && hasRoom(known, setting) && !hasRoom(place.shape, setting)
      })
      const shrinking = tight.length > 0 && isArrangedAsUsual ? row : tight
      if (shrinking.length > 0) {
        fitRow(
          shrinking.map(({ shape }) => shape),
          isTitle,
          setting,
        )
      }
    }
  }
}

interface FittedRow {
  fitted: XmlElement[]
  fitting: Fitting
}

/** In the size that it has. */
function hasRoom(shape: XmlElement, { origins, measure }: FitSetting): boolean {
  const [body, given] = [childOf(shape, 'txBody'), textFrameOf(shape, origins)]
  if (!body || !given) return true
  const { width, height } = roomIn(given.frame, given.size)
  const room = { origins, measure, shape, width: width * SAFE_PART }
  const lines = fittingLines(body, childOf(given.frame, 'normAutofit'), Infinity, room)
  const grows = childOf(given.frame, 'spAutoFit') !== undefined
  const isWhole = lines.every((line) => line.brokenWord() === undefined)
  const isBrokenFigure = (figureOf(shape, origins, measure)?.lines ?? 1) > 1
  return isWhole && !isBrokenFigure && (grows || heightOf(lines) <= height + TOLERANCE)
}

function hasOurSizes(shape: XmlElement): boolean {
  const { fontScale, lnSpcReduction } = fittingOf(shape)?.attributes ?? {}
  const isOurScale =
    fontScale !== undefined && lnSpcReduction === undefined && Number(fontScale) % (STEP * 100_000) === 0
  return isOurScale || paragraphsOf(shape).some((paragraph) => runsIn(paragraph).some(isShrunk))
}

/** A copy in which texts that we have made smaller are as large as those of the sample. */
function withUsualSizes(shape: XmlElement, sample: Place | undefined): XmlElement {
  const copy = structuredClone(shape)
  const usual = sample ? paragraphsOf(sample.shape) : []
  if (usual.length === 0) return copy
  for (const [index, paragraph] of paragraphsOf(copy).entries()) {
    const [usualRun] = runsIn(usual[index] ?? usual.at(-1)!)
    for (const run of runsIn(paragraph)) if (isShrunk(run)) writeSize(run, childOf(usualRun, 'rPr')?.attributes.sz)
  }
  return copy
}
