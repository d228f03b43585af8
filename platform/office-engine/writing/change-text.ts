/*
 * Puts a new text into a shape and keeps as much as it can of the formatting there. changeText
 * first has the whole text written into a clone, which yields fresh paragraphs, then compares old
 * and new lines and exchanges only the stretch that differs. If that stretch has as many
 * paragraphs as before, withOtherWords tries to change letters within the old runs, and the fresh
 * paragraph steps in where it can't. samePartsOf serves both levels: lines of a text and letters
 * of a line.
 */
import { withFirmBlanks } from '@quillstead/office-package/figures'
import { runsFromRight } from '@quillstead/office-package/text-direction'
import { childOf, elementsOf, type XmlElement } from '@quillstead/office-package/xml'
import type { Origins } from '../deck/inherited-looks.ts'
import {
  hasMark,
  languageOf,
  lettersIn,
  paragraphsOf,
  readLines,
  readRuns,
  splitLines,
  writeText,
} from './place-text.ts'

/** Writes the lines that say something else now, and leaves all others as somebody may have formatted them. */
export function changeText(shape: XmlElement, text: string, sample: readonly XmlElement[], origins: Origins): void {
  const [known, before, after] = [paragraphsOf(shape), readLines(shape, origins), splitLines(text)]
  const rewritten = structuredClone(shape)
  writeText(rewritten, text, sample, origins)
  const fresh = paragraphsOf(rewritten)
  const body = childOf(shape, 'txBody')
  // The steps below count on one fresh paragraph for each line. Where that doesn't hold, or there
  // is nothing to keep, the clone's content is taken whole.
  if (!body || known.length === 0 || fresh.length !== after.length) {
    shape.children = rewritten.children
    return
  }
  // Lines a, b, c that become a, x, c share 1 at the start and 1 at the end, so only the second
  // paragraph is exchanged.
  const { start, end } = samePartsOf(before, after)
  const former = known.slice(start, known.length - end)
  const written = fresh.slice(start, fresh.length - end)
  // Empty lines between them stay where they are.
  if (former.length === written.length) {
    const changed = written.map((paragraph, index) => {
      return withOtherWords(former[index]!, before[start + index]!, after[start + index]!) ?? paragraph
    })
    // For any other child indexOf gives -1, where `changed` has nothing, so the child stays.
    body.children = body.children.map((child) => changed[former.indexOf(child as XmlElement)] ?? child)
  } else {
    const next = known[start]
    // When a, c becomes a, b, c, nothing is former and b goes in before c. Lines added at the end
    // go in after the last paragraph.
    const place = next ? body.children.indexOf(next) : body.children.indexOf(known.at(-1)!) + 1
    // The place was counted with the former paragraphs still there, so they are taken out only
    // after the insertion.
    body.children = body.children
      .toSpliced(place, 0, ...written)
      .filter((child) => !former.includes(child as XmlElement))
  }
}

/**
 * The paragraph with other words in it, while all that stay look as before. Nothing when its marks change, or what has
 * changed doesn't stand there letter by letter.
 */
function withOtherWords(paragraph: XmlElement, before: string, after: string): XmlElement | undefined {
  const words = readRuns(paragraph)
  const mark = before.slice(0, before.length - words.length)
  const isOtherKind = !after.startsWith(mark) || (hasMark(after) && !hasMark(before))
  if (isOtherKind || runsFromRight(before) !== runsFromRight(after)) return undefined
  const wanted = after.slice(mark.length).trim()
  // The ** are no letters of the runs and would spoil the search below. If they have changed, the
  // comparison at the end notices.
  const [is, shall] = [words, wanted].map((line) => line.replaceAll('**', '')) as [string, string]

  const parts = elementsOf(paragraph).filter(({ name }) => /^(r|fld|br)$/.test(name))
  const whole = parts.map(lettersIn).join('')
  // Each blank is replaced by exactly one, so the offset also holds for `whole`.
  const offset = whole.replace(/\s/g, ' ').indexOf(is)
  if (offset === -1) return undefined
  const same = samePartsOf(is, shall)
  const [start, end] = [offset + same.start, offset + is.length - same.end]

  const changed = new Map<XmlElement | string, XmlElement>()
  let place = 0
  // Only the letters that differ. The positions are those of `shall`, so withFirmBlanks must not
  // change its length.
  let rest = withFirmBlanks(shall).slice(same.start, shall.length - same.end)
  for (const part of parts) {
    const text = lettersIn(part)
    const [from, to] = [start - place, end - place]
    place += text.length
    // In runs “old ” and “car”, turning car into bus gives start 4 and end 7: the first run stays
    // and the second takes “bus”. When letters are only added, start equals end, and they join the
    // run that ends there and share its look.
    const isHere = start === end ? start <= place : start < place
    const letters = text.slice(0, Math.max(0, from)) + (isHere ? rest : '') + text.slice(Math.max(0, to))
    if (isHere) rest = ''
    if (letters === text) continue
    const { lang = 'en-US' } = childOf(part, 'rPr')?.attributes ?? {}
    // A field or a break can't take other letters, and a run whose language would change needs new
    // properties. Both are left to the fresh paragraph.
    if (part.name !== 'r' || languageOf(letters, lang) !== lang) return undefined
    const children = part.children.map((child) =>
      typeof child !== 'string' && child.name === 't' ? { ...child, children: [letters] } : child,
    )
    changed.set(part, { ...part, children })
  }
  const mended = { ...paragraph, children: paragraph.children.map((child) => changed.get(child) ?? child) }
  // Reads the result back, so a paragraph that doesn't say exactly what is wanted is not used.
  return readRuns(mended) === wanted ? mended : undefined
}

/** How much is the same at the beginning and at the end. */
function samePartsOf(one: ArrayLike<string>, other: ArrayLike<string>): { start: number; end: number } {
  const shorter = Math.min(one.length, other.length)
  let start = 0
  while (start < shorter && one[start] === other[start]) start += 1
  let end = 0
  // The bound keeps both parts from overlapping: “aa” and “aaa” share 2 at the start and then 0 at
  // the end, not 2 again.
  while (end < shorter - start && one[one.length - 1 - end] === other[other.length - 1 - end]) end += 1
  return { start, end }
}
