/*
 * Builds small .pptx files in memory: `deck` writes the parts and relationships of a package
 * around the given slides and zips them. The other exported functions return XML for shapes,
 * animations, charts and diagrams, which a test joins into `shapes` and `timing` or passes as
 * `parts`. Measures are given in pixels and turned into EMU when they are written. The ids of
 * shapes and relationships are chosen by the caller and have to agree between shapes, effects,
 * relations and parts. Texts go into the XML unescaped, so an `&` or `<` must be escaped
 * beforehand.
 */
import { strToU8, zipSync } from 'fflate'

/** Small presentations as office programs write them. */

export interface TestSlide {
  /** What stands on it, as XML. */
  shapes: string
  /**
   * A whole `<p:timing>` element, as `timing` returns it. It is written after the slide's
   * `<p:cSld>`.
   */
  timing?: string
  /** Targets of its relationships by their ids, seen from the folder of the slides. */
  relations?: Record<string, string>
}

/**
 * These declarations go on the root element of a part, so that fragments such as those of
 * `textBox` can use the prefixes `a:`, `p:` and `r:` without declaring them.
 */
const A = 'xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"'
const P = 'xmlns:p="http://schemas.openxmlformats.org/presentationml/2006/main"'
const R = 'xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"'
const RELATION = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006'
const FORMAT = 'application/vnd.openxmlformats-officedocument'
/**
 * A shape tree begins with the properties of its own group. They take the id 1, so the shapes of a
 * slide should count from 2.
 */
const EMPTY_TREE = '<p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr/>'
/**
 * English Metric Units in one pixel: 914400 to the inch, at 96 pixels to the inch.
 */
const EMU = 9525

/** 1280 × 720 pixels. `parts` are pictures, charts and whatever else the slides name, by their paths. */
export function deck(slides: readonly TestSlide[], parts: Record<string, string | Uint8Array> = {}): Uint8Array {
  // Slides count from 1 in their paths and in the relationship ids `s1`, `s2` and so on. Their ids
  // in the presentation are 255 higher: the first is 256, the lowest that the format allows.
  const numbers = slides.map((_, index) => index + 1)
  // `parts` is spread last, so a part with the path of a default one, such as the theme, replaces
  // it. The slides are written afterwards and win over both.
  const files: Record<string, string | Uint8Array> = {
    '[Content_Types].xml': contentTypes(numbers, Object.keys(parts)),
    '_rels/.rels': relations({ r1: 'ppt/presentation.xml' }, () => 'officeDocument'),
    'ppt/presentation.xml':
      `<p:presentation ${A} ${P} ${R}><p:sldMasterIdLst><p:sldMasterId id="2147483648" r:id="m1"/></p:sldMasterIdLst>` +
      `<p:sldIdLst>${numbers.map((number) => `<p:sldId id="${255 + number}" r:id="s${number}"/>`).join('')}</p:sldIdLst>` +
      `<p:sldSz cx="${1280 * EMU}" cy="${720 * EMU}"/><p:notesSz cx="${720 * EMU}" cy="${1280 * EMU}"/></p:presentation>`,
    'ppt/_rels/presentation.xml.rels': relations({
      m1: 'slideMasters/slideMaster1.xml',
      t1: 'theme/theme1.xml',
      ...Object.fromEntries(numbers.map((number) => [`s${number}`, `slides/slide${number}.xml`])),
    }),
    'ppt/theme/theme1.xml': THEME,
    'ppt/slideMasters/slideMaster1.xml':
      `<p:sldMaster ${A} ${P} ${R}><p:cSld><p:bg><p:bgPr><a:solidFill><a:srgbClr val="FFFFFF"/></a:solidFill>` +
      `<a:effectLst/></p:bgPr></p:bg><p:spTree>${EMPTY_TREE}</p:spTree></p:cSld>` +
      '<p:clrMap bg1="lt1" tx1="dk1" bg2="lt2" tx2="dk2" accent1="accent1" accent2="accent2" accent3="accent3" ' +
      'accent4="accent4" accent5="accent5" accent6="accent6" hlink="hlink" folHlink="folHlink"/>' +
      '<p:sldLayoutIdLst><p:sldLayoutId id="2147483649" r:id="l1"/></p:sldLayoutIdLst></p:sldMaster>',
    'ppt/slideMasters/_rels/slideMaster1.xml.rels': relations({
      l1: '../slideLayouts/slideLayout1.xml',
      t1: '../theme/theme1.xml',
    }),
    'ppt/slideLayouts/slideLayout1.xml': `<p:sldLayout ${A} ${P} ${R}><p:cSld><p:spTree>${EMPTY_TREE}</p:spTree></p:cSld></p:sldLayout>`,
    'ppt/slideLayouts/_rels/slideLayout1.xml.rels': relations({ m1: '../slideMasters/slideMaster1.xml' }),
    ...parts,
  }
  slides.forEach(({ shapes, timing = '', relations: targets = {} }, index) => {
    const tree = `<p:cSld><p:spTree>${EMPTY_TREE}${shapes}</p:spTree></p:cSld>`
    files[`ppt/slides/slide${index + 1}.xml`] = `<p:sld ${A} ${P} ${R}>${tree}${timing}</p:sld>`
    // `l1` ties the slide to its layout, and through that to the master and the theme. A relation
    // of the test with the same id would replace it, so tests need other ids.
    files[`ppt/slides/_rels/slide${index + 1}.xml.rels`] = relations({
      l1: '../slideLayouts/slideLayout1.xml',
      ...targets,
    })
  })
  // fflate packs bytes, so texts are encoded as UTF-8 first, while pictures go in as they are.
  return zipSync(
    Object.fromEntries(
      Object.entries(files).map(([path, part]) => [path, typeof part === 'string' ? strToU8(part) : part]),
    ),
  )
}

/**
 * In pixels from the top left corner of the slide. `id` is the shape's id, by which a `TestEffect`
 * finds it.
 */
export interface Box {
  id: number
  x: number
  y: number
  width: number
  height: number
}

/** A box with a text in it. `run` holds attributes of the text, `font` names one. */
export function textBox(box: Box, text: string, { run = 'sz="3200"', font = '', fill = '' } = {}): string {
  // Without a name no typeface is written, and the text inherits its font. `run` replaces its
  // default as a whole: whoever passes only `b="1"` also loses the size of 3200, which is 32
  // points.
  const typeface = font && `<a:latin typeface="${font}"/>`
  const colour = fill ? `<a:solidFill><a:srgbClr val="${fill}"/></a:solidFill>` : '<a:noFill/>'
  return (
    `<p:sp><p:nvSpPr><p:cNvPr id="${box.id}" name="Box ${box.id}"/><p:cNvSpPr txBox="1"/><p:nvPr/></p:nvSpPr>` +
    `<p:spPr>${frame('a:xfrm', box)}<a:prstGeom prst="rect"><a:avLst/></a:prstGeom>${colour}</p:spPr>` +
    `<p:txBody><a:bodyPr wrap="square"/><a:p><a:r><a:rPr lang="en-US" ${run}>${typeface}</a:rPr><a:t>${text}</a:t></a:r></a:p>` +
    '</p:txBody></p:sp>'
  )
}

/**
 * `relation` has to be among the slide's `relations` and lead to a picture. Its path should end in
 * png, emf or jpeg, the picture types that `contentTypes` declares.
 */
export function picture(box: Box, relation: string): string {
  return (
    `<p:pic><p:nvPicPr><p:cNvPr id="${box.id}" name="Picture"/><p:cNvPicPr/><p:nvPr/></p:nvPicPr>` +
    `<p:blipFill><a:blip r:embed="${relation}"/><a:stretch><a:fillRect/></a:stretch></p:blipFill>` +
    `<p:spPr>${frame('a:xfrm', box)}<a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr></p:pic>`
  )
}

/** Its rows have no height of their own, as some generators write them. */
export function table(box: Box, rows: readonly (readonly string[])[]): string {
  const cell = (text: string) =>
    `<a:tc><a:txBody><a:bodyPr/><a:p><a:r><a:rPr sz="1800"/><a:t>${text}</a:t></a:r></a:p></a:txBody><a:tcPr/></a:tc>`
  // The first row decides the number of columns, so there must be one, and the others should be as
  // long. The width is shared equally: 300 pixels over three columns give 952500 EMU each.
  // Rounding keeps the numbers whole, as the format wants them.
  const columns = rows[0]!.map(() => `<a:gridCol w="${Math.round((box.width / rows[0]!.length) * EMU)}"/>`)
  return graphicFrame(
    box,
    'http://schemas.openxmlformats.org/drawingml/2006/table',
    `<a:tbl><a:tblPr/><a:tblGrid>${columns.join('')}</a:tblGrid>` +
      `${rows.map((cells) => `<a:tr h="0">${cells.map(cell).join('')}</a:tr>`).join('')}</a:tbl>`,
  )
}

/** Shows `chartPart` when that is among the parts and the slide's relationships. */
export function chart(box: Box, relation: string): string {
  // `createChartPlaces` recognises a chart's frame by the end of this URI together with the
  // closing quote, so a frame with another URI stays as it is.
  const uri = 'http://schemas.openxmlformats.org/drawingml/2006/chart'
  return graphicFrame(box, uri, `<c:chart xmlns:c="${uri}" r:id="${relation}"/>`)
}

/**
 * One series of clustered columns, with the keys as categories and the numbers as values. The
 * order is that of the object, where JavaScript puts keys that look like whole numbers first. The
 * XML has no line breaks, and charts.test.ts relies on that: the dots in its pattern don't match
 * them.
 */
export function chartPart(values: Readonly<Record<string, number>>): string {
  // The points are numbered from 0, and the count stands before them: for `['Rent']` it is 1,
  // followed by one point with `idx` 0.
  const points = (texts: readonly (string | number)[]) =>
    `<c:ptCount val="${texts.length}"/>${texts.map((text, index) => `<c:pt idx="${index}"><c:v>${text}</c:v></c:pt>`).join('')}`
  return (
    `<c:chartSpace xmlns:c="http://schemas.openxmlformats.org/drawingml/2006/chart" ${A} ${R}><c:chart><c:plotArea>` +
    '<c:layout/><c:barChart><c:barDir val="col"/><c:grouping val="clustered"/><c:ser><c:idx val="0"/><c:order val="0"/>' +
    `<c:cat><c:strRef><c:f>A</c:f><c:strCache>${points(Object.keys(values))}</c:strCache></c:strRef></c:cat>` +
    `<c:val><c:numRef><c:f>B</c:f><c:numCache>${points(Object.values(values))}</c:numCache></c:numRef></c:val></c:ser>` +
    '<c:axId val="1"/><c:axId val="2"/></c:barChart>' +
    '<c:catAx><c:axId val="1"/><c:delete val="0"/><c:axPos val="b"/><c:crossAx val="2"/></c:catAx>' +
    '<c:valAx><c:axId val="2"/><c:delete val="0"/><c:axPos val="l"/><c:crossAx val="1"/></c:valAx>' +
    '</c:plotArea></c:chart></c:chartSpace>'
  )
}

/** Names the texts of a diagram, whose drawing is another relationship of the slide. */
export function diagram(box: Box, relation: string): string {
  // The frame names only the data part. The drawing is found from there, by the `relId` that
  // `diagramParts` writes into it.
  const uri = 'http://schemas.openxmlformats.org/drawingml/2006/diagram'
  return graphicFrame(box, uri, `<d:relIds xmlns:d="${uri}" r:dm="${relation}"/>`)
}

/** The texts and the drawing of a diagram: one box, drawn freely, with a black outline and a text in the colour of its style. */
export function diagramParts(
  drawingRelation: string,
  { x, y, width, height }: Omit<Box, 'id'>,
  fill: string,
): string[] {
  const uri = 'http://schemas.microsoft.com/office/drawing/2008/diagram'
  const names = '<s:nvSpPr><s:cNvPr id="0" name=""/><s:cNvSpPr/></s:nvSpPr>'
  const area = frame('a:xfrm', { id: 0, x, y, width, height })
  // `across` and `down` are shares of the box: in a box of 100 × 50 pixels, `point(1, 0)` is the
  // upper right corner, at x 952500 and y 0.
  const point = (across: number, down: number) => `<a:pt x="${across * width * EMU}" y="${down * height * EMU}"/>`
  const lines = [point(1, 0), point(1, 1), point(0, 1)].map((to) => `<a:lnTo>${to}</a:lnTo>`).join('')
  // Runs clockwise from the upper left corner. The path states no width or height of its own, so
  // its points count in EMU, like the area of the shape.
  const path = `<a:custGeom><a:pathLst><a:path><a:moveTo>${point(0, 0)}</a:moveTo>${lines}<a:close/></a:path></a:pathLst></a:custGeom>`
  // The data comes first and the drawing second. `drawingRelation` has to be the id under which
  // the slide's `relations` name the drawing.
  return [
    `<d:dataModel xmlns:d="http://schemas.openxmlformats.org/drawingml/2006/diagram" ${A}><d:ptLst/><d:extLst>` +
      `<a:ext uri="${uri}"><s:dataModelExt xmlns:s="${uri}" relId="${drawingRelation}"/></a:ext></d:extLst></d:dataModel>`,
    `<s:drawing xmlns:s="${uri}" ${A}><s:spTree><s:nvGrpSpPr><s:cNvPr id="0" name=""/><s:cNvGrpSpPr/></s:nvGrpSpPr>` +
      `<s:grpSpPr/><s:sp modelId="{1}">${names}<s:spPr>${area}${path}<a:solidFill>` +
      `<a:srgbClr val="${fill}"/></a:solidFill><a:ln w="${10 * EMU}"><a:solidFill><a:srgbClr val="000000"/></a:solidFill></a:ln>` +
      '</s:spPr><s:style><a:fontRef idx="minor"><a:srgbClr val="FEDCBA"/></a:fontRef></s:style><s:txBody><a:bodyPr/>' +
      '<a:lstStyle/><a:p><a:r><a:rPr sz="800"/><a:t>M</a:t></a:r></a:p></s:txBody></s:sp></s:spTree></s:drawing>',
  ]
}

/** Something of another program. Only the form for older programs has a picture of it. */
export function embedded(box: Box, pictureRelation: string): string {
  const object = (content: string) => `<p:oleObj progId="Excel.Sheet.12"><p:embed/>${content}</p:oleObj>`
  // The box serves twice, for the frame and for the picture in the fallback, so both have the same
  // place and the same shape id.
  return graphicFrame(
    box,
    'http://schemas.openxmlformats.org/presentationml/2006/ole',
    '<mc:AlternateContent xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006">' +
      `<mc:Choice xmlns:v="urn:schemas-microsoft-com:vml" Requires="v">${object('')}</mc:Choice>` +
      `<mc:Fallback>${object(picture(box, pictureRelation))}</mc:Fallback></mc:AlternateContent>`,
  )
}

/**
 * One animation of one shape. Times are in milliseconds.
 */
export interface TestEffect {
  shape: number
  /**
   * Becomes the `presetClass`. After `exit` the shape is hidden, after the other two it is
   * visible.
   */
  kind: 'entr' | 'exit' | 'emph'
  /** 1 appears, 10 fades. */
  preset: number
  /**
   * This becomes the `nodeType` and nothing more. The written start time comes from `delay` alone,
   * which is 0 unless given.
   */
  start: 'clickEffect' | 'withEffect' | 'afterEffect'
  delay?: number
  /**
   * Written for fades only, and 500 when left out.
   */
  duration?: number
}

/** As office programs nest it: a click, what happens at once in it, and one effect after the other. */
export function timing(clicks: readonly (readonly TestEffect[])[]): string {
  // The root and the main sequence below have the ids 1 and 2, so the first node made here gets 3.
  // Arguments are evaluated before the node around them, so inner nodes have lower ids than outer
  // ones: a click with one fade uses 3 and 4 for its behaviours, 5 for the effect, and 6 and 7 for
  // the nodes around it.
  let id = 2
  const node = (attributes: string, children: string, start = '') =>
    `<p:par><p:cTn id="${(id += 1)}" ${attributes}>${start}<p:childTnLst>${children}</p:childTnLst></p:cTn></p:par>`
  const begins = (delay: number | string) => `<p:stCondLst><p:cond delay="${delay}"/></p:stCondLst>`
  const target = (shape: number) => `<p:tgtEl><p:spTgt spid="${shape}"/></p:tgtEl>`
  const effect = ({ shape, kind, preset, start, delay = 0, duration = 500 }: TestEffect) => {
    const shown = kind === 'exit' ? 'hidden' : 'visible'
    // Switches the visibility within a millisecond, and `hold` keeps it that way afterwards.
    const behaviour =
      `<p:set><p:cBhvr><p:cTn id="${(id += 1)}" dur="1" fill="hold">${begins(0)}</p:cTn>${target(shape)}<p:attrNameLst>` +
      `<p:attrName>style.visibility</p:attrName></p:attrNameLst></p:cBhvr><p:to><p:strVal val="${shown}"/></p:to></p:set>`
    // Only preset 10 gets a gradual change. With the others the switch of visibility is all that
    // happens.
    const fading =
      preset === 10
        ? `<p:animEffect transition="${kind === 'exit' ? 'out' : 'in'}" filter="fade"><p:cBhvr>` +
          `<p:cTn id="${(id += 1)}" dur="${duration}"/>${target(shape)}</p:cBhvr></p:animEffect>`
        : ''
    const attributes = `presetID="${preset}" presetClass="${kind}" fill="hold" grpId="0" nodeType="${start}"`
    return node(attributes, behaviour + fading, begins(delay))
  }
  // `indefinite` makes the outer node wait for its click. The inner one begins at once after that,
  // and each effect counts its own delay from there.
  const steps = clicks.map((effects) =>
    node('fill="hold"', node('fill="hold"', effects.map(effect).join(''), begins(0)), begins('indefinite')),
  )
  return (
    '<p:timing><p:tnLst><p:par><p:cTn id="1" dur="indefinite" restart="never" nodeType="tmRoot"><p:childTnLst>' +
    '<p:seq concurrent="1" nextAc="seek"><p:cTn id="2" dur="indefinite" nodeType="mainSeq"><p:childTnLst>' +
    `${steps.join('')}</p:childTnLst></p:cTn></p:seq></p:childTnLst></p:cTn></p:par></p:tnLst></p:timing>`
  )
}

/**
 * The name is a parameter because shapes and pictures use `a:xfrm`, while a graphic frame needs
 * `p:xfrm`. The content is the same: x 100 becomes 952500.
 */
function frame(name: string, { x, y, width, height }: Box): string {
  return `<${name}><a:off x="${x * EMU}" y="${y * EMU}"/><a:ext cx="${width * EMU}" cy="${height * EMU}"/></${name}>`
}

/**
 * The common shell of tables, charts, diagrams and embedded objects. `uri` tells the reader which
 * of them `graphic` is.
 */
function graphicFrame(box: Box, uri: string, graphic: string): string {
  return (
    `<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="${box.id}" name="Frame"/><p:cNvGraphicFramePr/><p:nvPr/>` +
    `</p:nvGraphicFramePr>${frame('p:xfrm', box)}<a:graphic><a:graphicData uri="${uri}">${graphic}</a:graphicData>` +
    '</a:graphic></p:graphicFrame>'
  )
}

/**
 * The type is read from the first letters of the target's file name:
 * `../slideLayouts/slideLayout1.xml` gives `slideLayout`, and `../media/image1.png` gives `image`.
 * Parts of a test therefore need names that begin with their type, and a name without letters
 * throws. The root of the package passes its own `typeOf`, because `presentation.xml` would give
 * `presentation` instead of `officeDocument`.
 */
function relations(
  targets: Record<string, string>,
  typeOf = (target: string) => /([a-zA-Z]+)[^/]*$/.exec(target)![1]!,
): string {
  const entries = Object.entries(targets).map(
    ([id, target]) => `<Relationship Id="${id}" Type="${RELATION}/${typeOf(target)}" Target="${target}"/>`,
  )
  return `<Relationships xmlns="${PACKAGE}/relationships">${entries.join('')}</Relationships>`
}

/**
 * Of the parts that a test adds, only those in a `/charts/` folder get a type of their own. The
 * others take the type of their extension, which is plain `application/xml` for XML.
 */
function contentTypes(slides: readonly number[], parts: readonly string[]): string {
  const override = (path: string, type: string) => `<Override PartName="/${path}" ContentType="${FORMAT}.${type}+xml"/>`
  return (
    `<Types xmlns="${PACKAGE}/content-types"><Default Extension="xml" ContentType="application/xml"/>` +
    '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>' +
    '<Default Extension="png" ContentType="image/png"/><Default Extension="emf" ContentType="image/x-emf"/><Default Extension="jpeg" ContentType="image/jpeg"/>' +
    override('ppt/presentation.xml', 'presentationml.presentation.main') +
    override('ppt/theme/theme1.xml', 'theme') +
    override('ppt/slideMasters/slideMaster1.xml', 'presentationml.slideMaster') +
    override('ppt/slideLayouts/slideLayout1.xml', 'presentationml.slideLayout') +
    slides.map((number) => override(`ppt/slides/slide${number}.xml`, 'presentationml.slide')).join('') +
    parts
      .filter((path) => path.includes('/charts/'))
      .map((path) => override(path, 'drawingml.chart'))
      .join('') +
    '</Types>'
  )
}

/**
 * This and `fonts` have to stand before `THEME`, which calls them while the module loads. `deck`
 * may use `THEME` from further up, since it reads it only when it is called.
 */
const colour = (name: string, value: string) => `<a:${name}><a:srgbClr val="${value}"/></a:${name}>`
const fonts = (name: string, face: string) =>
  `<a:${name}><a:latin typeface="${face}"/><a:ea typeface=""/><a:cs typeface=""/></a:${name}>`
/**
 * The master maps `bg1` to `lt1` and `tx1` to `dk1`, so here a fill of `bg1` is FFFFFF and one of
 * `tx1` is 1F2933.
 */
const THEME =
  `<a:theme ${A} name="Test"><a:themeElements><a:clrScheme name="Test">` +
  colour('dk1', '1F2933') +
  colour('lt1', 'FFFFFF') +
  colour('dk2', '3E4C59') +
  colour('lt2', 'F5F7FA') +
  colour('accent1', '2B6CB0') +
  colour('accent2', 'C05621') +
  colour('accent3', '2F855A') +
  colour('accent4', 'B7791F') +
  colour('accent5', '6B46C1') +
  colour('accent6', 'B83280') +
  colour('hlink', '2B6CB0') +
  colour('folHlink', '6B46C1') +
  `</a:clrScheme><a:fontScheme name="Test">${fonts('majorFont', 'Arial')}${fonts('minorFont', 'Arial')}</a:fontScheme>` +
  '<a:fmtScheme name="Test"><a:fillStyleLst/><a:lnStyleLst/><a:effectStyleLst/><a:bgFillStyleLst/></a:fmtScheme>' +
  '</a:themeElements></a:theme>'
