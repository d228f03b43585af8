/*
 * Turns a named picture into a `p:pic` element that fills the box of a place. The picture is found
 * and measured before anything is written, so a refusal leaves the package as it was. Then its
 * bytes are stored or reused as a media part, a relationship from `path` is made, and the element
 * that embeds it is returned for the caller to put into the slide.
 */
import { parseXml, type XmlElement, childOf, elementsOf } from '@quillstead/office-package/xml'
import { tag } from '@quillstead/office-package/write-xml'
import { imageSize } from 'image-size'
import { EMU_PER_POINT } from '../deck/lay-paragraphs.ts'
import type { Place } from './slide-places.ts'
import type { VisualSetting } from './visual-setting.ts'
import { WritingError } from './writing-error.ts'

/** Those that every program can show, ours included. */
const FORMATS: Partial<Record<string, string>> = { png: 'image/png', jpg: 'image/jpeg', gif: 'image/gif' }
/** How far cameras say that a picture has to be turned, in degrees. */
const TURNS: Partial<Record<number, number>> = { 3: 180, 6: 90, 8: 270 }

/** Cropped to its frame, and never stretched. */
export function writePicture(
  name: string,
  { shape, box }: Place,
  description: string | undefined,
  setting: VisualSetting,
): XmlElement {
  const { parts, path } = setting
  const { bytes, type, width, height, turn } = readPicture(name, setting)
  const isLying = turn === 90 || turn === 270
  // `width` and `height` are those before the turn, so for a quarter turn the frame is laid on its
  // side too.
  const across = isLying ? { width: box.height, height: box.width } : { width: box.width, height: box.height }
  const wanted = across.width / across.height
  const is = width / height
  const cut = (part: number): number => Math.round(((1 - part) / 2) * 100_000)
  // A picture of 400 by 200 in a square frame has `is` 2 and `wanted` 1, so `cut(0.5)` takes
  // 25,000 of 100,000 from the left and as much from the right.
  const crop = is > wanted ? { l: cut(wanted / is), r: cut(wanted / is) } : { t: cut(is / wanted), b: cut(is / wanted) }

  // Equal bytes share one media part, whatever name they came under.
  const known = [...parts.parts].find(
    ([other, part]) => other.startsWith('ppt/media/') && Buffer.compare(part, bytes) === 0,
  )?.[0]
  const place = known ?? parts.freePath(`ppt/media/picture#.${type}`)
  if (known === undefined) parts.write(place, bytes, FORMATS[type])
  const reference = parts.refer(path, { path: place, type: 'image' })

  const [names] = elementsOf(shape)
  const placeholder = childOf(childOf(names, 'nvPr'), 'ph')
  const { id = '0' } = childOf(names, 'cNvPr')?.attributes ?? {}
  const emu = (length: number): number => Math.round(length * EMU_PER_POINT)
  // Shapes turn around their centre, so the unturned frame has to share that of the box: 100 by
  // 200 at 0, 0 becomes 200 by 100 at -50, 50.
  const [x, y] = [box.x + (box.width - across.width) / 2, box.y + (box.height - across.height) / 2]
  return parseXml(
    tag(
      'p:pic',
      {},
      tag(
        'p:nvPicPr',
        {},
        tag('p:cNvPr', { id, name: `Picture ${id}`, descr: description }),
        tag('p:cNvPicPr', {}, tag('a:picLocks', { noChangeAspect: 1 })),
        tag('p:nvPr', {}, placeholder?.attributes.type === 'pic' ? tag('p:ph', placeholder.attributes) : ''),
      ),
      tag(
        'p:blipFill',
        {},
        tag('a:blip', { 'r:embed': reference }),
        tag('a:srcRect', crop),
        tag('a:stretch', {}, tag('a:fillRect')),
      ),
      tag(
        'p:spPr',
        {},
        tag(
          'a:xfrm',
          { rot: turn === 0 ? undefined : turn * 60_000 },
          tag('a:off', { x: emu(x), y: emu(y) }),
          tag('a:ext', { cx: emu(across.width), cy: emu(across.height) }),
        ),
        tag('a:prstGeom', { prst: 'rect' }, tag('a:avLst')),
      ),
    ),
  )
}

/** One that was handed in, or that the presentation has already. */
function readPicture(name: string, { parts, pictures }: VisualSetting) {
  const bytes = pictures.get(name) ?? parts.parts.get(`ppt/media/${name}`)
  if (!bytes) {
    refuse(`There is no picture "${name}". Leave it out, or name a PNG, JPEG or GIF file that is there.`)
  }
  try {
    const { type = '', width, height, orientation = 1 } = imageSize(bytes)
    if (FORMATS[type] && width > 0 && height > 0) return { bytes, type, width, height, turn: TURNS[orientation] ?? 0 }
    return refuse(`The picture "${name}" is of the kind ${type}. Make it a PNG, JPEG or GIF.`)
  } catch (error) {
    // The refusal above is thrown inside this `try` and would otherwise be reported as a damaged
    // file.
    if (error instanceof WritingError) throw error
    return refuse(`The picture "${name}" is damaged, or none.`)
  }
}

function refuse(message: string): never {
  throw new WritingError('bad_picture', message)
}
