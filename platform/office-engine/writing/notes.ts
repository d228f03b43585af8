/*
 * Reads and writes the speaker's notes of a slide, which stand in a part of their own that the
 * slide refers to. Reading joins the paragraphs of the body placeholder with line breaks, and
 * writing turns each line back into a paragraph. A slide without notes first gets an empty notes
 * part, and the presentation a notes master if it has none. `content` draws the same two shapes
 * for both kinds of parts.
 */
import type { EditableParts } from '@quillstead/office-package/editable-parts'
import { childOf, elementsOf, parseXml, textOf, type XmlElement } from '@quillstead/office-package/xml'
import { tag } from '@quillstead/office-package/write-xml'
import { placeholderOf } from '../deck/inherited-looks.ts'
import { targetOf } from './copy-slides.ts'
import { drawn } from './place-text.ts'
import { relationAttribute } from './slide-list.ts'

/** What the speaker sees beside a slide. */
export function readNotes(parts: EditableParts, slide: string): string | undefined {
  const body = bodyIn(parts, targetOf(parts, slide, 'notesSlide'))
  // Blank lines at either end are trimmed, and notes with nothing else count as none.
  const text = body && paragraphsIn(body).map(textOf).join('\n').trim()
  return text === '' ? undefined : text
}

export function writeNotes(parts: EditableParts, slide: string, text: string): void {
  const known = [...parts.targets(slide)].find(([, { type }]) => type === 'notesSlide')
  // Blank text takes the notes away from the slide, and a slide that had none doesn't get an empty
  // part.
  if (text.trim() === '') {
    if (known) parts.forget(slide, known[0])
    return
  }
  const path = known?.[1].path ?? addNotes(parts, slide)
  const notes = parseXml(parts.parts.get(path)!)
  const body = bodyOf(notes)
  if (!body) return
  // Line breaks of all three kinds count once: "a\r\n\r\nb" gives three paragraphs, the middle one
  // without a run.
  const paragraphs = text.split(/\r\n?|\n/).map((line) => {
    const content =
      line.trim() === '' ? [] : [drawn('r', {}, [drawn('rPr', { lang: 'en-US' }), drawn('t', {}, [line])])]
    return drawn('p', {}, content)
  })
  // What else the body holds, such as `bodyPr` and `lstStyle`, is kept and must come before the
  // paragraphs.
  body.children = [...elementsOf(body).filter(({ name }) => name !== 'p'), ...paragraphs]
  parts.write(path, notes)
}

function paragraphsIn(body: XmlElement): XmlElement[] {
  return elementsOf(body).filter(({ name }) => name === 'p')
}

function bodyIn(parts: EditableParts, path: string | undefined): XmlElement | undefined {
  const part = path === undefined ? undefined : parts.parts.get(path)
  return part && bodyOf(parseXml(part))
}

function bodyOf(notes: XmlElement): XmlElement | undefined {
  const tree = childOf(childOf(notes, 'cSld'), 'spTree')
  // Looks at the shapes directly in the tree, not at those inside groups. The picture of the slide
  // is a placeholder too, so the type decides.
  const shape = tree && elementsOf(tree).find((one) => placeholderOf(one)?.attributes.type === 'body')
  return childOf(shape, 'txBody')
}

const NAMESPACES = {
  'xmlns:a': 'http://schemas.openxmlformats.org/drawingml/2006/main',
  'xmlns:r': 'http://schemas.openxmlformats.org/officeDocument/2006/relationships',
  'xmlns:p': 'http://schemas.openxmlformats.org/presentationml/2006/main',
}
const FORMAT = 'application/vnd.openxmlformats-officedocument.presentationml'
/**
 * In English Metric Units, 914,400 to an inch: 7.5 by 10 inches, upright.
 */
const PAGE = { width: 6_858_000, height: 9_144_000 }

function addNotes(parts: EditableParts, slide: string): string {
  const path = parts.freePath('ppt/notesSlides/notesSlide#.xml')
  // May change the presentation itself, when this is its first slide with notes.
  const master = notesMasterOf(parts)
  const colours = tag('p:clrMapOvr', {}, tag('a:masterClrMapping'))
  parts.write(path, parseXml(tag('p:notes', NAMESPACES, content(false), colours)), `${FORMAT}.notesSlide+xml`)
  parts.refer(path, { path: master, type: 'notesMaster' })
  // Slide and notes refer to each other: `readNotes` follows the relation from the slide, and this
  // one leads back.
  parts.refer(path, { path: slide, type: 'slide' })
  parts.refer(slide, { path, type: 'notesSlide' })
  return path
}

/** Which colours of the theme are text and ground: the usual ones. */
export const COLOUR_MAP = {
  bg1: 'lt1',
  tx1: 'dk1',
  bg2: 'lt2',
  tx2: 'dk2',
  hlink: 'hlink',
  folHlink: 'folHlink',
  ...Object.fromEntries([1, 2, 3, 4, 5, 6].map((number) => [`accent${number}`, `accent${number}`])),
}

/** Each presentation with notes needs one, with a theme of its own. */
function notesMasterOf(parts: EditableParts): string {
  const main = targetOf(parts, '', 'officeDocument')!
  const known = targetOf(parts, main, 'notesMaster')
  // One master serves the notes of all slides, so a known one is used again.
  if (known !== undefined) return known
  const path = parts.freePath('ppt/notesMasters/notesMaster#.xml')
  const colours = tag('p:clrMap', COLOUR_MAP)
  parts.write(path, parseXml(tag('p:notesMaster', NAMESPACES, content(true), colours)), `${FORMAT}.notesMaster+xml`)
  // The copy is taken from the theme of a slide master, or from the presentation's own when there
  // is no such master.
  const theme = targetOf(parts, targetOf(parts, main, 'slideMaster') ?? main, 'theme')
  if (theme !== undefined) {
    const copy = parts.freePath('ppt/theme/theme#.xml')
    parts.write(copy, parts.parts.get(theme)!, parts.contentType(theme))
    parts.refer(path, { path: copy, type: 'theme' })
  }
  const presentation = parseXml(parts.parts.get(main)!)
  const { prefix } = presentation
  const attributes = { [relationAttribute(presentation)]: parts.refer(main, { path, type: 'notesMaster' }) }
  const list = {
    name: 'notesMasterIdLst',
    prefix,
    attributes: {},
    children: [{ name: 'notesMasterId', prefix, attributes, children: [] }],
  }
  // Strict programs want it there.
  const masters = presentation.children.findIndex(
    (child) => typeof child !== 'string' && child.name === 'sldMasterIdLst',
  )
  // When there is no list of slide masters, `findIndex` gives -1 and the new list comes first.
  presentation.children.splice(masters + 1, 0, list)
  parts.write(main, presentation)
  return path
}

/** A picture of the slide, and the text below it. Only the master says where. */
function content(isMaster: boolean): string {
  // `top` and `height` are shares of the page. The picture reaches from 10 to 45 % of its height
  // and the text from 50 to 90 %, both with a tenth of the width free on either side.
  const shape = (id: number, type: string, top: number, height: number, text: string): string => {
    const place = tag(
      'a:xfrm',
      {},
      tag('a:off', { x: PAGE.width * 0.1, y: PAGE.height * top }),
      tag('a:ext', { cx: PAGE.width * 0.8, cy: PAGE.height * height }),
    )
    // On a notes page the frame stays empty, so that the place comes from the master's placeholder
    // of the same type.
    const frame = isMaster ? [place, tag('a:prstGeom', { prst: 'rect' }, tag('a:avLst'))] : []
    return tag(
      'p:sp',
      {},
      tag(
        'p:nvSpPr',
        {},
        tag('p:cNvPr', { id, name: type === 'body' ? 'Notes' : 'Slide' }),
        tag('p:cNvSpPr', {}, tag('a:spLocks', { noGrp: 1, noRot: type === 'body' ? undefined : 1 })),
        tag('p:nvPr', {}, tag('p:ph', { type, idx: type === 'body' ? 1 : undefined })),
      ),
      tag('p:spPr', {}, ...frame),
      text,
    )
  }
  // A text body needs at least one paragraph, even when it is empty. `writeNotes` replaces this
  // one.
  const text = tag('p:txBody', {}, tag('a:bodyPr'), tag('a:lstStyle'), tag('a:p'))
  const tree = [
    tag('p:nvGrpSpPr', {}, tag('p:cNvPr', { id: 1, name: '' }), tag('p:cNvGrpSpPr'), tag('p:nvPr')),
    tag('p:grpSpPr'),
    shape(2, 'sldImg', 0.1, 0.35, ''),
    shape(3, 'body', 0.5, 0.4, text),
  ]
  return tag('p:cSld', {}, tag('p:spTree', {}, ...tree))
}
