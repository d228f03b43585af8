/*
 * Finds what is wrong with the look of slides: text that overflows, is too small or too pale,
 * things that overlap or leave the slide, charts that can't be read, and leftovers of the slide
 * one was made from. The slides in question are laid out and drawn, and each problem keeps the box
 * it belongs to. If there are any problems, template slides of a similar arrangement go through
 * the same steps, and what they show at the same place is dropped. Leftovers take a way of their
 * own, being compared by name and place with other slides.
 */
import { openEditableParts } from '@quillstead/office-package/editable-parts'
import { descendants, parseXml } from '@quillstead/office-package/xml'
import { createOriginsReader } from '../deck/inherited-looks.ts'
import type { ChartData } from '../deck/chart-data.ts'
import type { Setting } from '../deck/lay-paragraphs.ts'
import { brokenWordIn } from '../deck/lay-tables.ts'
import { openDeck } from '../deck/open-deck.ts'
import { drawSlides } from '../deck/slide-drawings.ts'
import type { MeasureText } from '../deck/text-width.ts'
import { AIR, liesOn, ornamentsOn, overlap, shapesBelow } from './boxes.ts'
import { type Ground, readGround } from './contrast.ts'
import { type LaidPlace, layPlace } from './laid-places.ts'
import { type Leftover, leftoversOn } from './leftovers.ts'
import type { Finding } from './page.ts'
import { areArrangedAlike } from './samples.ts'
import { openSlideList } from './slide-list.ts'
import { type Box, everyShape, type Place, placesOf, type SlidePlaces } from './slide-places.ts'
import { heightOfTable } from './table-frame.ts'
import { createInstalledMeasure } from './text-room.ts'
import type { VisualSetting } from './visual-setting.ts'
import { hasRoomForValues, readChartIn } from './visuals.ts'

/**
 * What people will not like about the slides, or about these of them. What the slides of the template do themselves is
 * its look, and no finding.
 */
export async function checkSlides(
  file: Uint8Array,
  pageIds?: readonly string[],
  template?: Uint8Array,
): Promise<Finding[]> {
  const measure = createInstalledMeasure()
  const checked = await checkAll(file, (id) => pageIds?.includes(id) ?? true, measure)
  const left = findLeftovers(file, checked, template)
  const found = checked.filter(({ problems }) => problems.length > 0)
  if (found.length === 0) return left
  // Drawing is needed for each slide that is checked, so only those template slides are taken that
  // are arranged like a slide with a problem.
  const isLikeFound = (_: string, places: SlidePlaces): boolean =>
    found.some((slide) => areArrangedAlike(slide.places, places))
  const samples = template ? await checkAll(template, isLikeFound, measure) : []
  const own = found.flatMap(({ id, places, problems }) => {
    const usual = samples.filter((sample) => areArrangedAlike(sample.places, places)).flatMap((one) => one.problems)
    // A problem is dropped only if a sample has the same code at about the same place. An overlap
    // in the template does not excuse poor contrast there.
    return problems
      .filter((problem) => !usual.some((other) => other.code === problem.code && isAbout(other.box, problem.box)))
      .map(({ code, message }) => ({ page_id: id, code, message }))
  })
  return [...own, ...left]
}

/** What a slide still has of the one that it was made of: one of the template, or else of the presentation itself. */
function findLeftovers(file: Uint8Array, checked: readonly CheckedSlide[], template?: Uint8Array): Finding[] {
  // Spares opening the file once more when there is nothing to compare.
  if (checked.every(({ leftovers }) => leftovers.length === 0)) return []
  const source = openEditableParts(template ?? file)
  const slides = openSlideList(source)
  const originsOf = createOriginsReader(source.parts)
  const samples = slides.ids().flatMap((id) => {
    const path = slides.pathOf(id)
    const part = path === undefined ? undefined : source.parts.get(path)
    // Without a template, a slide must not be its own proof, so the checked ones don't count as
    // samples. When the whole presentation is checked without a template, no samples remain and no
    // leftover is reported.
    const isOther = template !== undefined || !checked.some((slide) => slide.id === id)
    return part && isOther ? leftoversOn(parseXml(part), originsOf(path!)) : []
  })
  return checked.flatMap(({ id, leftovers }) =>
    leftovers
      .filter(({ name, box }) => samples.some((sample) => sample.name === name && isAbout(sample.box, box)))
      .map(({ name }) => ({
        page_id: id,
        code: 'leftover' as const,
        message: `${name} is left of the slide that this one was made of, and can’t be changed here. Take another layout, or tell the user.`,
      })),
  )
}

/**
 * The box serves to compare with the template, and is taken off before the findings are returned.
 */
interface Problem extends Pick<Finding, 'code' | 'message'> {
  /** Of the place. */
  box: Box
}

interface ChartOnSlide {
  data: ChartData
  box: Box
}

function chartsOn(places: SlidePlaces, setting: ChartSetting): ChartOnSlide[] {
  return places.visuals.flatMap(({ kind, place: { shape, box } }) => {
    const data = kind === 'chart' ? readChartIn(shape, setting) : undefined
    return data ? [{ data, box }] : []
  })
}

/** Charts whose values run into each other, or whose colours can't be told from the ground. */
function chartProblems({ data, box }: ChartOnSlide, ground: Ground, setting: Setting): Problem[] {
  const isRound = data.kind === 'pie' || data.kind === 'doughnut'
  // In a round chart each slice has its own colour and is called by its category; in the others
  // the series has both.
  const colours = data.series.flatMap(({ name, colour, pointColours }) =>
    isRound
      ? Array.from(pointColours, ([index, own]) => ({ name: data.categories[index] ?? name, colour: own }))
      : { name, colour },
  )
  // The first such colour is enough, as the advice is the same for the whole chart.
  const hidden = colours.find(({ colour }) => ground.isLike(colour, box))
  return [
    ...(hasRoomForValues(data, box, setting)
      ? []
      : [
          {
            code: 'overlap' as const,
            box,
            message: 'The values in the chart run into each other. Join the smallest ones, or show fewer.',
          },
        ]),
    ...(hidden
      ? [
          {
            code: 'contrast' as const,
            box,
            message: `${named(hidden.name)} has the colour of its ground in the chart. Take another layout, or show a table.`,
          },
        ]
      : []),
  ]
}

type ChartSetting = Pick<VisualSetting, 'parts' | 'path' | 'origins' | 'measure'>

interface CheckedSlide {
  id: string
  leftovers: Leftover[]
  places: SlidePlaces
  problems: Problem[]
}

/**
 * Reads, draws and examines the wanted slides. `isWanted` decides by id or by arrangement, after
 * the places are known but before anything is drawn.
 */
async function checkAll(
  file: Uint8Array,
  isWanted: (id: string, places: SlidePlaces) => boolean,
  measure: MeasureText,
): Promise<CheckedSlide[]> {
  const parts = openEditableParts(file)
  const slides = openSlideList(parts)
  const size = slides.size()
  const originsOf = createOriginsReader(parts.parts)
  const wanted = slides.ids().flatMap((id) => {
    const path = slides.pathOf(id)
    const part = path === undefined ? undefined : parts.parts.get(path)
    const slide = part && parseXml(part)
    const places = slide && placesOf(slide, originsOf(path!))
    if (places && isWanted(id, places)) {
      const origins = originsOf(path!)
      const charts = chartsOn(places, { parts, path: path!, origins, measure })
      return [
        {
          id,
          places,
          origins,
          shapes: [...shapesBelow(parts.parts, path!, originsOf), ...everyShape(slide, origins)],
          leftovers: leftoversOn(slide, origins),
          charts,
        },
      ]
    }
    // Changes only the opened parts, not the bytes handed in. What is saved below then holds just
    // the wanted slides in their order, which is why `drawings.slides[index]` belongs to the same
    // slide as `wanted[index]`. Keeping an unwanted slide would shift them against each other.
    slides.remove(id)
    return []
  })
  if (wanted.length === 0) return []
  const deck = openDeck(parts.save())
  const drawings = await drawSlides(deck, measure)
  const checked: CheckedSlide[] = []
  for (const [index, { id, places, shapes, origins, leftovers, charts }] of wanted.entries()) {
    // The ground is read from the finished drawing, so it includes whatever lies behind the text,
    // pictures as well.
    const ground = await readGround(drawings.slides[index]!.svg, deck.pictures, size.width)
    const setting = { origins, measure }
    const texts = [...(places.title ? [places.title] : []), ...places.others].flatMap(
      (place) => layPlace(place, setting) ?? [],
    )
    const problems = [
      ...problemsOf(texts, places, ground, size, setting),
      ...charts.flatMap((chart) => chartProblems(chart, ground, setting)),
      ...coveringProblems(places, shapes),
    ]
    checked.push({ id, places, leftovers, problems })
  }
  return checked
}

/** Tables and charts on what is no text, which has its own remark. */
function coveringProblems(places: SlidePlaces, shapes: readonly Place[]): Problem[] {
  const ornaments = ornamentsOn(shapes, places)
  return places.visuals.flatMap(({ kind, place: { box } }): Problem[] => {
    // Pictures may lie on ornaments.
    if (kind === 'picture' || !liesOn(box, ornaments)) return []
    const message = `The ${kind} lies on something else of the slide, such as an icon. Take another layout.`
    return [{ code: 'overlap', box, message }]
  })
}

const SMALLEST = 12
const MANY_LINES = 6

function problemsOf(
  texts: readonly LaidPlace[],
  { visuals }: SlidePlaces,
  ground: Ground,
  size: { width: number; height: number },
  setting: Setting,
): Problem[] {
  const problems = [
    ...texts.flatMap((laid) => ownProblems(laid, ground)),
    ...visuals.flatMap(({ kind, place: { shape, box } }): Problem[] => {
      const [table] = kind === 'table' ? descendants(shape, 'tbl') : []
      const word = table && brokenWordIn(table, setting)
      return word === undefined ? [] : [{ code: 'overflow', box, message: tellBrokenWord(word) }]
    }),
  ]
  // `box` is the room that something really takes, and `place` the one it was given. Overlaps are
  // measured with the first, and problems are reported with the second, which stays comparable
  // with the template however long the text is.
  const shown = [
    ...texts.map(({ box, text, place }) => ({ box, name: named(text), place: place.box, isPicture: false })),
    ...visuals.map(({ kind, place: { box, shape } }) => ({
      box: kind === 'table' ? { ...box, height: Math.max(box.height, heightOfTable(shape, setting)) } : box,
      name: `The ${kind}`,
      place: box,
      isPicture: kind === 'picture',
    })),
  ]
  // Each one is compared only with those after it, so a pair is told once, at the place of the
  // earlier one. Of several overlaps the first is reported.
  for (const [index, one] of shown.entries()) {
    const { box, name, place, isPicture } = one
    // `AIR` is the tolerance on all four sides, so a box that barely crosses the edge passes.
    const isOutside =
      box.x < -AIR || box.y < -AIR || box.x + box.width > size.width + AIR || box.y + box.height > size.height + AIR
    if (isOutside && !isPicture) {
      problems.push({
        code: 'outside',
        box: place,
        message: `${name} stands beyond the edge of the slide. Make it shorter.`,
      })
    }
    // A text on a picture is meant to be there.
    const other = shown.slice(index + 1).find((next) => !next.isPicture && !isPicture && overlap(next.box, box))
    if (other) {
      problems.push({
        code: 'overlap',
        box: place,
        message: `${name} and ${lowered(other.name)} overlap. Shorten one of them.`,
      })
    }
  }
  return problems
}

function ownProblems({ text, lines, part, place, brokenFigure, brokenWord }: LaidPlace, ground: Ground): Problem[] {
  const name = named(text)
  const problem = (code: Finding['code'], message: string): Problem => ({ code, message, box: place.box })
  // The smallest line decides. Without lines this is Infinity, which is not too small.
  const smallest = Math.min(...lines.map(({ size }) => size))
  const contrast = ground.contrastOf({ lines })
  // From here on the first overflow ends the search: size and contrast are not reported for a text
  // that has to be rewritten anyway.
  if (brokenFigure !== undefined) {
    return [problem('overflow', `${named(brokenFigure)} is too long for a figure. Write it shorter, such as “1.4 M”.`)]
  }
  if (part !== undefined) {
    // Lines are easier to cut than letters once there are more than six of them.
    const [length, unit] = lines.length > MANY_LINES ? [lines.length, 'lines'] : [text.length, 'letters']
    // `part` is the share that may stay. With 10 lines and 0.8 about 2 have to go, and with 200
    // letters in few lines and 0.75 about 50. At least 1 is asked for, as a cut of 0 would be no
    // advice.
    const cut = Math.max(1, Math.ceil(length * (1 - part)))
    return [problem('overflow', `${name} is too long for its place. Cut about ${cut} of its ${length} ${unit}.`)]
  }
  if (brokenWord !== undefined) return [problem('overflow', tellBrokenWord(brokenWord))]
  // Both can be true of one text, and then both are told. The 0.1 lets through sizes that scaling
  // has brought just below 12 pt.
  return [
    ...(smallest < SMALLEST - 0.1
      ? [
          problem(
            'small',
            `${name} has letters of ${Math.round(smallest)} pt, which nobody can read from afar. Shorten it.`,
          ),
        ]
      : []),
    ...(contrast && contrast.is < contrast.needed
      ? [
          problem(
            'contrast',
            `${name} can hardly be read on its ground (contrast ${contrast.is.toFixed(1)}, not ${contrast.needed}). Take another layout.`,
          ),
        ]
      : []),
  ]
}

function tellBrokenWord(word: string): string {
  return `${named(word)} is longer than a line of its place, and breaks in its middle. Take a shorter word, or part it by a hyphen.`
}

/**
 * Compares the upper left corners alone, since a longer text may change the size. Places at 100
 * and 105 are the same, at 100 and 106 no longer.
 */
function isAbout(one: Box, other: Box): boolean {
  return Math.abs(one.x - other.x) < 6 && Math.abs(one.y - other.y) < 6
}

function named(text: string): string {
  // At most 30 characters are quoted, without a space before the ellipsis.
  return `“${text.length > 30 ? `${text.slice(0, 30).trimEnd()}…` : text}”`
}

function lowered(name: string): string {
  // For the middle of a sentence: “The table” becomes “the table”. Quoted slide text begins with
  // its quotation mark, so it keeps its capital.
  return name.replace(/^The/, 'the')
}
