/*
 * Builds sample visuals for slides as XML strings, and one PNG. chartFrame, tableFrame and
 * pictureShape give the element that stands in the slide; chart and picture also need a part of
 * their own, made by chartPart and picturePart. A table needs none, as its cells lie within the
 * frame. The XML names colours of the theme, whereas the picture takes the look's hex values,
 * since its pixels can't follow a theme.
 */
import { Resvg } from '@resvg/resvg-wasm'
import { openInstalledResvg } from '../../platform/office-engine/installed-resvg.ts'
import type { Box } from './layouts.ts'
import type { Colour, Look } from './looks.ts'
import { emu, escaped, fill, frame, tag } from './markup.ts'

const CHART = 'http://schemas.openxmlformats.org/drawingml/2006/chart'
const TABLE = 'http://schemas.openxmlformats.org/drawingml/2006/table'

/**
 * Holds a reference only: the slide around it must declare the prefix r and have the chart part as
 * its relationship "r2".
 */
export function chartFrame(id: number, idx: number | undefined, box: Box): string {
  const chart = tag('c:chart', { 'xmlns:c': CHART, 'r:id': 'r2' })
  return graphicFrame(id, 'Chart', tag('p:ph', { type: 'chart', idx }), box, CHART, chart)
}

/** Columns of one series, or a ring of shares. */
export function chartPart(isRing: boolean): string {
  const values = isRing ? { Most: 58, Some: 27, Few: 15 } : { Spring: 42, Summer: 57, Autumn: 51, Winter: 68 }
  // Cached points, numbered from 0 in the order of the keys. No workbook is linked in this part,
  // so these caches, not the Sheet1 formulas, carry the values.
  const points = (texts: readonly (string | number)[]): string =>
    tag('c:ptCount', { val: texts.length }) +
    texts.map((text, idx) => tag('c:pt', { idx }, tag('c:v', {}, String(text)))).join('')
  // The schema fixes the order: format, fill, text, position, then the show flags. The ring's
  // format adds a sign without multiplying, so 58 reads "58 %". Doughnut charts take no label
  // position, hence the empty string.
  const labels = [
    tag('c:numFmt', { formatCode: isRing ? '0" %"' : '#,##0.##', sourceLinked: 0 }),
    tag('c:spPr', {}, tag('a:noFill')),
    textLook(14, isRing ? 'bg1' : 'tx1', true),
    isRing ? '' : tag('c:dLblPos', { val: 'outEnd' }),
    ...['LegendKey', 'Val', 'CatName', 'SerName', 'Percent', 'BubbleSize'].map((part) =>
      tag(`c:show${part}`, { val: part === 'Val' ? 1 : 0 }),
    ),
  ]
  // The ring is a single series, so each share needs a point of its own to differ in colour: index
  // 0 takes accent1, index 2 accent3.
  const shares = Object.keys(values).map((_, idx) => {
    const look = tag('c:spPr', {}, themeFill(`accent${idx + 1}`), tag('a:ln', { w: emu(1.5) }, fill('bg1')))
    return tag('c:dPt', {}, tag('c:idx', { val: idx }), tag('c:bubble3D', { val: 0 }), look)
  })
  const series = tag(
    'c:ser',
    {},
    tag('c:idx', { val: 0 }),
    tag('c:order', { val: 0 }),
    tag('c:tx', {}, tag('c:strRef', {}, tag('c:f', {}, 'Sheet1!$B$1'), tag('c:strCache', {}, points(['Sample'])))),
    ...(isRing ? shares : [tag('c:spPr', {}, fill('accent1')), tag('c:invertIfNegative', { val: 0 })]),
    tag('c:dLbls', {}, ...labels),
    tag(
      'c:cat',
      {},
      tag('c:strRef', {}, tag('c:f', {}, 'Sheet1!$A$2:$A$5'), tag('c:strCache', {}, points(Object.keys(values)))),
    ),
    tag(
      'c:val',
      {},
      tag(
        'c:numRef',
        {},
        tag('c:f', {}, 'Sheet1!$B$2:$B$5'),
        tag('c:numCache', {}, tag('c:formatCode', {}, 'General'), points(Object.values(values))),
      ),
    ),
  )
  // Each axis names its own id and the one it crosses: categories are 1 crossing 2, values 2
  // crossing 1, and both ids must match those in the bar chart. The value axis is hidden, as
  // labels give the numbers, but must exist to be crossed.
  const axis = (name: string, val: number, crosses: number, position: string, ...rest: string[]): string =>
    tag(
      `c:${name}`,
      {},
      tag('c:axId', { val }),
      tag('c:scaling', {}, tag('c:orientation', { val: 'minMax' })),
      tag('c:delete', { val: name === 'valAx' ? 1 : 0 }),
      tag('c:axPos', { val: position }),
      tag('c:majorTickMark', { val: 'none' }),
      tag('c:minorTickMark', { val: 'none' }),
      tag('c:tickLblPos', { val: 'low' }),
      tag('c:spPr', {}, tag('a:ln', { w: 9525 }, fill('accent6'))),
      textLook(14, 'tx2'),
      tag('c:crossAx', { val: crosses }),
      tag('c:crosses', { val: 'autoZero' }),
      ...rest,
    )
  const plot = isRing
    ? tag(
        'c:doughnutChart',
        {},
        tag('c:varyColors', { val: 1 }),
        series,
        tag('c:firstSliceAng', { val: 0 }),
        tag('c:holeSize', { val: 58 }),
      )
    : tag(
        'c:barChart',
        {},
        tag('c:barDir', { val: 'col' }),
        tag('c:grouping', { val: 'clustered' }),
        tag('c:varyColors', { val: 0 }),
        series,
        tag('c:gapWidth', { val: 55 }),
        tag('c:axId', { val: 1 }),
        tag('c:axId', { val: 2 }),
      ) +
      axis('catAx', 1, 2, 'b') +
      axis('valAx', 2, 1, 'l', tag('c:crossBetween', { val: 'between' }))
  // Used by the ring only: its labels show values without names, while columns have their names
  // along the category axis.
  const legend = tag(
    'c:legend',
    {},
    tag('c:legendPos', { val: 'r' }),
    tag('c:overlay', { val: 0 }),
    textLook(14, 'tx2'),
  )
  return tag(
    'c:chartSpace',
    { 'xmlns:c': CHART, 'xmlns:a': 'http://schemas.openxmlformats.org/drawingml/2006/main' },
    tag('c:roundedCorners', { val: 0 }),
    tag(
      'c:chart',
      {},
      tag('c:autoTitleDeleted', { val: 1 }),
      tag('c:plotArea', {}, tag('c:layout'), plot),
      isRing ? legend : '',
      tag('c:plotVisOnly', { val: 1 }),
      tag('c:dispBlanksAs', { val: 'gap' }),
    ),
    tag('c:spPr', {}, tag('a:noFill'), tag('a:ln', {}, tag('a:noFill'))),
  )
}

/**
 * Takes plain theme names such as "accent2", which Colour doesn't list and fill therefore doesn't
 * accept.
 */
function themeFill(name: string): string {
  return tag('a:solidFill', {}, tag('a:schemeClr', { val: name }))
}

function textLook(size: number, colour: Colour, isBold = false): string {
  const look = tag('a:defRPr', { sz: size * 100, b: isBold ? 1 : 0 }, fill(colour))
  return tag('c:txPr', {}, tag('a:bodyPr'), tag('a:lstStyle'), tag('a:p', {}, tag('a:pPr', {}, look)))
}

const ROWS = [
  ['Step', 'Who', 'Until', 'Cost'],
  ['What comes first', 'Mara', 'March', '1,200'],
  ['What comes next', 'Jonas', 'May', '800'],
  ['What ends it', 'Lin', 'July', '2,400'],
]
const ROW_HEIGHT = 54

/**
 * Splits the width 40/20/20/20: a box 840 points wide gives columns of 336, 168, 168 and 168. The
 * box's height gives way to that of the rows, 4 × 54 = 216 points, so the frame fits the table.
 */
export function tableFrame(id: number, idx: number | undefined, box: Box): string {
  const widths = [0.4, 0.2, 0.2, 0.2].map((part) => emu(box.width * part))
  const cell = (text: string, row: number, column: number): string => {
    const isHead = row === 0
    // A side without a line is still written, with width 0 and no fill, so that no border of a
    // table style shows there. Bottom lines are 1.25 points under the head and 0.75 under other
    // rows.
    const side = (name: string, ...line: string[]): string =>
      tag(
        `a:${name}`,
        { w: line.length > 0 ? emu(isHead ? 1.25 : 0.75) : 0 },
        ...(line.length > 0 ? line : [tag('a:noFill')]),
      )
    return tag(
      'a:tc',
      {},
      tag(
        'a:txBody',
        {},
        tag('a:bodyPr'),
        tag('a:lstStyle'),
        tag(
          'a:p',
          {},
          tag('a:pPr', { algn: column === 3 ? 'r' : 'l' }),
          tag(
            'a:r',
            {},
            tag('a:rPr', { lang: 'en-US', b: isHead ? 1 : 0 }, fill(isHead ? 'tx2' : 'tx1')),
            tag('a:t', {}, escaped(text)),
          ),
        ),
      ),
      tag(
        'a:tcPr',
        {
          marL: column === 0 ? 0 : emu(10),
          marR: column === 3 ? 0 : emu(10),
          marT: emu(5),
          marB: emu(5),
          anchor: 'ctr',
        },
        side('lnL'),
        side('lnR'),
        side('lnT'),
        side('lnB', fill(isHead ? 'tx1' : 'accent6')),
        tag('a:noFill'),
      ),
    )
  }
  const table = tag(
    'a:tbl',
    {},
    tag('a:tblPr', { firstRow: 1 }),
    tag('a:tblGrid', {}, ...widths.map((w) => tag('a:gridCol', { w }))),
    ...ROWS.map((texts, row) =>
      tag('a:tr', { h: emu(ROW_HEIGHT) }, ...texts.map((text, column) => cell(text, row, column))),
    ),
  )
  return graphicFrame(
    id,
    'Table',
    tag('p:ph', { type: 'tbl', idx }),
    { ...box, height: ROWS.length * ROW_HEIGHT },
    TABLE,
    table,
  )
}

/**
 * The uri has to be the namespace of the content, as programs tell by it what the frame holds.
 * Graphic frames have their position in p:xfrm, not in the a:xfrm of ordinary shapes.
 */
function graphicFrame(id: number, name: string, place: string, box: Box, uri: string, content: string): string {
  return tag(
    'p:graphicFrame',
    {},
    tag(
      'p:nvGraphicFramePr',
      {},
      tag('p:cNvPr', { id, name }),
      tag('p:cNvGraphicFramePr', {}, tag('a:graphicFrameLocks', { noGrp: 1 })),
      tag('p:nvPr', {}, place),
    ),
    frame(box, 'p:xfrm'),
    tag('a:graphic', {}, tag('a:graphicData', { uri }, content)),
  )
}

/**
 * Here the slide's relationship "r2" must lead to the image. The image is stretched to fill the
 * box, so it keeps its proportions only in a box of 420 to 540.
 */
export function pictureShape(id: number, idx: number | undefined, box: Box): string {
  return tag(
    'p:pic',
    {},
    tag(
      'p:nvPicPr',
      {},
      tag('p:cNvPr', { id, name: 'Picture', descr: 'Hills below a sun' }),
      tag('p:cNvPicPr', {}, tag('a:picLocks', { noGrp: 1, noChangeAspect: 1 })),
      tag('p:nvPr', {}, tag('p:ph', { type: 'pic', idx })),
    ),
    tag('p:blipFill', {}, tag('a:blip', { 'r:embed': 'r2' }), tag('a:stretch', {}, tag('a:fillRect'))),
    tag('p:spPr', {}, frame(box), tag('a:prstGeom', { prst: 'rect' }, tag('a:avLst'))),
  )
}

/** Hills below a sun, in the template's own colours. */
export async function picturePart({ colours }: Look): Promise<Uint8Array> {
  await openInstalledResvg()
  const shape = (name: string, colour: string, attributes: Record<string, string | number>): string =>
    tag(name, { fill: `#${colours[colour]}`, ...attributes })
  const svg = tag(
    'svg',
    { xmlns: 'http://www.w3.org/2000/svg', viewBox: '0 0 420 540' },
    shape('rect', 'lt2', { width: 420, height: 540 }),
    shape('circle', 'accent3', { cx: 285, cy: 170, r: 52 }),
    shape('path', 'accent6', { d: 'M0 330 Q130 210 260 300 T420 290 V540 H0Z' }),
    shape('path', 'accent1', { d: 'M0 420 Q90 330 230 400 T420 370 V540 H0Z' }),
    shape('path', 'accent1', { d: 'M0 470 Q160 400 420 480 V540 H0Z' }),
  )
  // A width of 840 doubles the 420 of the drawing, and the height follows to 1080 pixels.
  return new Resvg(svg, { fitTo: { mode: 'width', value: 840 } }).render().asPng()
}
