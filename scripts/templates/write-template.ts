import { pack } from '@quillstead/office-package/pack'
import { escapeXml, tag } from '@quillstead/office-package/write-xml'
import { strToU8 } from 'fflate'
import { openEditableDeck } from '../../platform/office-engine/writing/editable-deck.ts'
import { COLOUR_MAP } from '../../platform/office-engine/writing/notes.ts'
import { type Design, designsOf, type Mark, PAGE_NUMBER, type Place, points, TITLE } from './layouts.ts'
import type { Look } from './looks.ts'
import { fill, frame, levels } from './markup.ts'
import { drawSamplePictures, SAMPLE_VISUALS } from './sample-visuals.ts'

const NAMESPACES = {
  'xmlns:a': 'http://schemas.openxmlformats.org/drawingml/2006/main',
  'xmlns:r': 'http://schemas.openxmlformats.org/officeDocument/2006/relationships',
  'xmlns:p': 'http://schemas.openxmlformats.org/presentationml/2006/main',
}
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006'
const FORMAT = 'application/vnd.openxmlformats-officedocument.'

/** Sizes and colours stand in layouts and theme, never in slides: so other ones there change every slide. */
export async function writeTemplate(look: Look): Promise<Uint8Array> {
  const deck = openEditableDeck(writeTexts(look), { pictures: await drawSamplePictures(look) })
  for (const { id, layout = '' } of deck.pages()) {
    const visual = SAMPLE_VISUALS[layout]
    if (visual) deck.set(id, visual)
  }
  return deck.save()
}

/** The template without its charts, tables and pictures, whose places are empty. */
function writeTexts(look: Look): Uint8Array {
  const designs = designsOf(look)
  const numbers = designs.map((_, index) => index + 1)
  const parts: Record<string, string> = {}
  const types: Record<string, string> = {}
  const add = (path: string, type: string, xml: string, targets?: Targets): void => {
    parts[path] = HEAD + xml
    types[path] = FORMAT + type
    if (targets) parts[path.replace(/[^/]+$/, '_rels/$&.rels')] = relations(targets)
  }

  add('ppt/presentation.xml', 'presentationml.presentation.main+xml', presentation(numbers), [
    ['slideMaster', 'slideMasters/slideMaster1.xml'],
    ['theme', 'theme/theme1.xml'],
    ['tableStyles', 'tableStyles.xml'],
    ...numbers.map((number) => ['slide', `slides/slide${number}.xml`] as const),
  ])
  add('ppt/tableStyles.xml', 'presentationml.tableStyles+xml', TABLE_STYLES)
  add('ppt/theme/theme1.xml', 'theme+xml', theme(look))
  add('ppt/slideMasters/slideMaster1.xml', 'presentationml.slideMaster+xml', master(numbers), [
    ['theme', '../theme/theme1.xml'],
    ...numbers.map((number) => ['slideLayout', `../slideLayouts/slideLayout${number}.xml`] as const),
  ])
  for (const [index, design] of designs.entries()) {
    const number = numbers[index]!
    add(`ppt/slideLayouts/slideLayout${number}.xml`, 'presentationml.slideLayout+xml', layout(design), [
      ['slideMaster', '../slideMasters/slideMaster1.xml'],
    ])
    add(`ppt/slides/slide${number}.xml`, 'presentationml.slide+xml', slide(design, number), [
      ['slideLayout', `../slideLayouts/slideLayout${number}.xml`],
    ])
  }
  const all = {
    '[Content_Types].xml': contentTypes(types),
    '_rels/.rels': relations([['officeDocument', 'ppt/presentation.xml']]),
    ...parts,
  }
  return pack(new Map(Object.entries(all).map(([path, part]) => [path, strToU8(part)])))
}

const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'

/** Their ids are "r1", "r2" and so on. */
type Targets = readonly (readonly [type: string, target: string])[]

function relations(targets: Targets): string {
  const entries = targets.map(([type, target], index) =>
    tag('Relationship', { Id: `r${index + 1}`, Type: `${NAMESPACES['xmlns:r']}/${type}`, Target: target }),
  )
  return HEAD + tag('Relationships', { xmlns: `${PACKAGE}/relationships` }, ...entries)
}

function contentTypes(types: Readonly<Record<string, string>>): string {
  const usual = {
    rels: 'application/vnd.openxmlformats-package.relationships+xml',
    xml: 'application/xml',
  }
  return (
    HEAD +
    tag(
      'Types',
      { xmlns: `${PACKAGE}/content-types` },
      ...Object.entries(usual).map(([Extension, ContentType]) => tag('Default', { Extension, ContentType })),
      ...Object.entries(types).map(([path, ContentType]) => tag('Override', { PartName: `/${path}`, ContentType })),
    )
  )
}

function presentation(numbers: readonly number[]): string {
  return tag(
    'p:presentation',
    NAMESPACES,
    tag('p:sldMasterIdLst', {}, tag('p:sldMasterId', { id: FIRST_LAYOUT_ID - 1, 'r:id': 'r1' })),
    tag('p:sldIdLst', {}, ...numbers.map((number) => tag('p:sldId', { id: 255 + number, 'r:id': `r${number + 3}` }))),
    tag('p:sldSz', { cx: 12_192_000, cy: 6_858_000 }),
    tag('p:notesSz', { cx: 6_858_000, cy: 9_144_000 }),
  )
}

const FIRST_LAYOUT_ID = 2_147_483_649

const TABLE_STYLES = tag('a:tblStyleLst', {
  'xmlns:a': NAMESPACES['xmlns:a'],
  def: '{2D5ABB26-0587-4C30-8999-92F81FD0307C}',
})

function theme({ name, colours, headings }: Look): string {
  const fonts = (kind: string, typeface: string): string =>
    tag(
      `a:${kind}Font`,
      {},
      tag('a:latin', { typeface }),
      tag('a:ea', { typeface: '' }),
      tag('a:cs', { typeface: '' }),
      tag('a:font', { script: 'Hans', typeface: 'Microsoft YaHei' }),
    )
  // A theme has three of each, from subtle to strong. Ours are all alike: no shadows, no gradients.
  const plain = tag('a:solidFill', {}, tag('a:schemeClr', { val: 'phClr' }))
  const styles = { fill: plain, ln: tag('a:ln', { w: 9525 }, plain), bgFill: plain }
  const list = (kind: string, style: string): string => tag(`a:${kind}StyleLst`, {}, style.repeat(3))
  return tag(
    'a:theme',
    { 'xmlns:a': NAMESPACES['xmlns:a'], name },
    tag(
      'a:themeElements',
      {},
      tag(
        'a:clrScheme',
        { name },
        ...Object.entries(colours).map(([key, val]) => tag(`a:${key}`, {}, tag('a:srgbClr', { val }))),
      ),
      tag('a:fontScheme', { name }, fonts('major', headings), fonts('minor', 'Arial')),
      tag(
        'a:fmtScheme',
        { name },
        list('fill', styles.fill),
        list('ln', styles.ln),
        list('effect', tag('a:effectStyle', {}, tag('a:effectLst'))),
        list('bgFill', styles.bgFill),
      ),
    ),
  )
}

function master(numbers: readonly number[]): string {
  const title: Place = { kind: 'title', x: 60, y: 44, width: 840, height: 84, levels: [TITLE], sample: 'Title' }
  const body: Place = { kind: 'body', x: 60, y: 150, width: 840, height: 336, levels: points(24), sample: 'Text' }
  return tag(
    'p:sldMaster',
    NAMESPACES,
    tag(
      'p:cSld',
      {},
      ground('bg1'),
      tree([title, body].map((place, index) => placeholder(place, index, index + 2)).join('') + pageNumber(4, 900)),
    ),
    tag('p:clrMap', COLOUR_MAP),
    tag(
      'p:sldLayoutIdLst',
      {},
      ...numbers.map((number) => tag('p:sldLayoutId', { id: FIRST_LAYOUT_ID + number - 1, 'r:id': `r${number + 1}` })),
    ),
    tag(
      'p:txStyles',
      {},
      tag('p:titleStyle', {}, levels([TITLE])),
      tag('p:bodyStyle', {}, levels(points(24))),
      tag('p:otherStyle', {}, levels([{ size: 18, colour: 'tx1' }])),
    ),
  )
}

function layout({ name, ground: colour = 'bg1', marks = [], places, numberEnd }: Design): string {
  const shapes = [
    ...marks.map((mark, index) => markShape(mark, 100 + index)),
    ...places.map((place, index) => placeholder(place, index, index + 2)),
    numberEnd === undefined ? '' : pageNumber(99, numberEnd),
  ]
  return tag(
    'p:sldLayout',
    { ...NAMESPACES, preserve: 1, userDrawn: 1 },
    tag('p:cSld', { name }, ground(colour), tree(shapes.join(''))),
    KEEP_COLOURS,
  )
}

function slide({ places, numberEnd }: Design, number: number): string {
  const shapes = places.map((place, index) => {
    return textShape(index + 2, `${nameOf(place)} ${index + 2}`, reference(place, index), '', texts(place), SHRINKING)
  })
  const end = numberEnd === undefined ? '' : textShape(99, 'Number', NUMBER_REFERENCE, '', numberField(number))
  return tag('p:sld', NAMESPACES, tag('p:cSld', {}, tree([...shapes, end].join(''))), KEEP_COLOURS)
}

/** Some programs don't look for it in the layout. */
const SHRINKING = tag('a:bodyPr', {}, tag('a:normAutofit')) + tag('a:lstStyle')

const KEEP_COLOURS = tag('p:clrMapOvr', {}, tag('a:masterClrMapping'))

function ground(colour: Parameters<typeof fill>[0]): string {
  return tag('p:bg', {}, tag('p:bgPr', {}, fill(colour), tag('a:effectLst')))
}

function tree(shapes: string): string {
  const properties = tag('p:nvGrpSpPr', {}, tag('p:cNvPr', { id: 1, name: '' }), tag('p:cNvGrpSpPr'), tag('p:nvPr'))
  return tag('p:spTree', {}, properties, tag('p:grpSpPr'), shapes)
}

/** The place itself, as layouts have it. */
function placeholder(place: Place, index: number, id: number): string {
  const body = tag('a:bodyPr', { ...NO_INSETS, anchor: place.isLow ? 'b' : 't' }, tag('a:normAutofit'))
  const style = tag('a:lstStyle', {}, levels(place.levels))
  const shape = frame(place) + RECTANGLE
  return textShape(id, `${nameOf(place)} ${id}`, reference(place, index), shape, texts(place), body + style)
}

const NO_INSETS = { lIns: 0, tIns: 0, rIns: 0, bIns: 0 }
const RECTANGLE = tag('a:prstGeom', { prst: 'rect' }, tag('a:avLst'))

function pageNumber(id: number, end: number): string {
  const body = tag('a:bodyPr', { ...NO_INSETS, anchor: 'ctr' })
  const style = tag('a:lstStyle', {}, levels([PAGE_NUMBER], 'r'))
  const shape = frame({ x: end - 60, y: 504, width: 60, height: 16 }) + RECTANGLE
  return textShape(id, 'Number', NUMBER_REFERENCE, shape, numberField('‹#›'), body + style)
}

const NUMBER_REFERENCE = tag('p:ph', { type: 'sldNum', sz: 'quarter', idx: 4 })

function numberField(text: number | string): string {
  const field = { id: '{B6F15528-21DE-4FAA-801E-634DDDAF4B2B}', type: 'slidenum' }
  return tag('a:p', {}, tag('a:fld', field, ENGLISH, tag('a:t', {}, String(text))))
}

const ENGLISH = tag('a:rPr', { lang: 'en-US' })

function textShape(
  id: number,
  name: string,
  place: string,
  shape: string,
  paragraphs: string,
  body = tag('a:bodyPr') + tag('a:lstStyle'),
): string {
  return tag(
    'p:sp',
    {},
    tag(
      'p:nvSpPr',
      {},
      tag('p:cNvPr', { id, name }),
      tag('p:cNvSpPr', {}, tag('a:spLocks', { noGrp: 1 })),
      tag('p:nvPr', {}, place),
    ),
    tag('p:spPr', {}, shape),
    tag('p:txBody', {}, body, paragraphs),
  )
}

function nameOf({ kind }: Place): string {
  return {
    title: 'Title',
    ctrTitle: 'Title',
    subTitle: 'Subtitle',
    body: 'Text',
    chart: 'Chart',
    tbl: 'Table',
    pic: 'Picture',
  }[kind]
}

function indexOf({ kind }: Place, index: number): number | undefined {
  return kind === 'title' || kind === 'ctrTitle' ? undefined : 10 + index
}

function reference(place: Place, index: number): string {
  return tag('p:ph', { type: place.kind, idx: indexOf(place, index) })
}

function texts({ levels: styles, sample }: Place): string {
  const hasHeading = styles.length > 1 && styles[0]!.bullet === undefined
  return sample
    .split('\n')
    .map((line, index) => {
      const level = hasHeading && index > 0 ? [tag('a:pPr', { lvl: 1 })] : []
      return tag('a:p', {}, ...level, tag('a:r', {}, ENGLISH, tag('a:t', {}, escapeXml(line))))
    })
    .join('')
}

function markShape(mark: Mark, id: number): string {
  const { colour, disc } = mark
  const geometry = tag('a:prstGeom', { prst: disc === undefined ? 'rect' : 'ellipse' }, tag('a:avLst'))
  const style = tag('a:lstStyle', {}, levels([{ size: 18, colour: 'bg1', isBold: true }], 'ctr'))
  const paragraph = disc ? tag('a:r', {}, ENGLISH, tag('a:t', {}, disc)) : tag('a:endParaRPr', { lang: 'en-US' })
  return tag(
    'p:sp',
    {},
    tag(
      'p:nvSpPr',
      {},
      tag('p:cNvPr', { id, name: `Mark ${id - 99}` }),
      tag('p:cNvSpPr'),
      tag('p:nvPr', { userDrawn: 1 }),
    ),
    tag('p:spPr', {}, frame(mark), geometry, fill(colour), tag('a:ln', {}, tag('a:noFill'))),
    tag('p:txBody', {}, tag('a:bodyPr', { ...NO_INSETS, anchor: 'ctr' }), style, tag('a:p', {}, paragraph)),
  )
}
