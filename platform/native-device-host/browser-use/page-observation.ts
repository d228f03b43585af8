/*
 * Turns a page and the frames in it into an indented text in which things to act on carry
 * references, and later turns such a reference back into a DOM node. The accessibility tree of
 * each frame is flattened into lines, with a frame's lines placed where its element stands, and
 * lines in the viewport go first. Each observation replaces the former one of the same view, so a
 * reference resolves only against the latest, and only while the same document is loaded. A
 * picture is optional; its scale is kept per view so that points on it can be mapped back.
 */
import type { BrowserObservation, PicturePlace } from '@quillstead/types/device-surfaces'
import { isSiteAddress } from '@quillstead/types/site-rules'
import type { Protocol } from 'devtools-protocol'
import type { WebDocuments, WebView } from '../../../shell/host/desktop-host.ts'
import { DeviceHostError } from '../errors.ts'
import { framesOf, type PageFrame, type PageNode } from './page-frames.ts'

/** What the agent has seen of a page: by its references it names what it acts on. */
export interface PageObservations {
  observe(view: WebView, options: { tabId: string; screenshot: boolean }): Promise<BrowserObservation>
  /**
   * Fails with ELEMENT_GONE when the page was looked at again since, or is another one. No reference is ever given twice,
   * so it may come without its generation.
   */
  resolve(view: WebView, ref: string, generation: number | undefined): Promise<SeenElement>
  /** From the latest picture of the page onto the page. */
  onPage(view: WebView, point: { x: number; y: number }): { x: number; y: number }
}

/** Puts a picture where pages and the device can read it. */
export type KeepPicture = (jpeg: Uint8Array) => Promise<{ url: string; path: string }>

export interface SeenElement extends PageNode {
  /** Elements that show its document in those of other sites, the outermost first. */
  around: readonly PageNode[]
  /** As the observation has called it. */
  label: string
}

/**
 * Counted in characters of the joined text, which is cut at a line end. As lines out of view come
 * last, they are the first to be lost.
 */
const MAX_OUTPUT = 20_000
const MAX_FAULTS = 20
/** Providers make larger pictures smaller, and then the model points beside what it means. */
const MAX_PICTURE_WIDTH = 1280

export function createPageObservations(keepPicture: KeepPicture): PageObservations {
  // Picture pixels per CSS pixel of the latest picture. An observation without a picture leaves it
  // as it was.
  const scales = new WeakMap<WebView, number>()
  const seen = new WeakMap<WebView, { generation: number; documentId: string; elements: Map<string, SeenElement> }>()
  /** Counts for all tabs, so that no number is ever right for two of them. */
  let lastGeneration = 0
  // Goes on counting across observations and tabs. Were it reset, an old "e5" would name another
  // element in the new map instead of being missing from it.
  let lastRef = 0

  async function capture(
    view: WebView,
    controls: ReadonlyMap<string, PicturePlace>,
  ): Promise<Pick<BrowserObservation, 'screenshot' | 'screenshotPath' | 'controls'>> {
    const [{ cssVisualViewport }, devicePixels] = await Promise.all([
      view.devtools<Protocol.Page.GetLayoutMetricsResponse>('Page.getLayoutMetrics'),
      view.devtools<Protocol.Runtime.EvaluateResponse>('Runtime.evaluate', { expression: 'devicePixelRatio' }),
    ])
    const { pageX: x, pageY: y, clientWidth: width, clientHeight: height } = cssVisualViewport
    // A viewport 1600 wide gives 0.8 and so a picture 1280 wide; one 1000 wide keeps scale 1, as
    // nothing is enlarged.
    const scale = Math.min(1, MAX_PICTURE_WIDTH / width)
    // The capture itself multiplies by the device's pixel ratio, so that is divided out. With
    // ratio 2 and scale 0.8 the clip gets 0.4, and 1600 × 2 × 0.4 is 1280 again.
    const clip = { x, y, width, height, scale: scale / Number(devicePixels.result.value) }
    const options = { format: 'jpeg', quality: 80, clip }
    const { data } = await view.devtools<Protocol.Page.CaptureScreenshotResponse>('Page.captureScreenshot', options)
    // Set after the capture has succeeded: if it fails, the scale still belongs to the picture
    // before.
    scales.set(view, scale)
    const { url, path } = await keepPicture(Buffer.from(data, 'base64'))
    // Places come in CSS pixels of the viewport and leave in pixels of the picture: at scale 0.8
    // an x of 100 becomes 80.
    const inPicture = [...controls].map(([ref, place]) => [
      ref,
      Object.fromEntries(Object.entries(place).map(([name, length]) => [name, Math.round(length * scale)])),
    ])
    return { screenshot: url, screenshotPath: path, controls: Object.fromEntries(inPicture) }
  }

  return {
    async observe(view, { tabId, screenshot }) {
      // Read before the content. If the page navigates meanwhile, the old id is stored and resolve
      // refuses these elements; read afterwards, the new id would vouch for nodes of the old
      // document.
      const documentId = await documentOf(view)
      const [frames, visible] = await Promise.all([framesOf(view).then(readFrames), readVisibleNodes(view)])
      const elements = new Map<string, SeenElement>()
      const sites: Record<string, string> = {}
      const controls = new Map<string, PicturePlace>()
      const texts = linesOf(frames).map(({ depth, role, name, more, node, frame, isElement, placeId }) => {
        const label = `${role}${name && ` ${JSON.stringify(name)}`}`
        // Lines without a DOM node, and those that are mere text, get no reference and can't be
        // acted on.
        const ref = isElement && node ? `e${++lastRef}` : ''
        if (ref) elements.set(ref, { ...node!, around: frame.around, label })
        // Lists just the references whose frame has another host than the page, so a frame of the
        // same host adds nothing here.
        if (ref && URL.parse(frame.url)?.host !== URL.parse(frames[0]!.frame.url)?.host) sites[ref] = frame.url
        // Boxes are measured for the page's own document. Inside a frame, placeId is that of the
        // frame's element, whose box would be wrong for a button in it.
        const place = frame.owner === null && placeId !== undefined && visible.get(placeId)
        if (ref && place && CONTROLS.has(role)) controls.set(ref, place)
        const text = `${'  '.repeat(depth)}${role}${ref && ` [${ref}]`}${name && ` ${JSON.stringify(name)}`}${more}`
        // What stands in a frame counts as in view when the outermost frame element does, even if
        // it is scrolled away inside that frame.
        return { text, isVisible: placeId !== undefined && visible.has(placeId) }
      })
      const inView = texts.filter(({ isVisible }) => isVisible)
      const further = texts.filter(({ isVisible }) => !isVisible)
      const whole = [...inView, ...(further.length > 0 ? [{ text: 'Out of view:' }, ...further] : [])]
      const { url, title } = view.state()
      // What the agent has made it also mends.
      const faults = isSiteAddress(url) ? (await view.faults()).slice(0, MAX_FAULTS) : []
      const output = [...faults.map((fault) => `Error: ${fault}`), ...whole.map(({ text }) => text)].join('\n')

      // Nothing is replaced until all reading is done, so an observation that fails before this
      // leaves the former references valid.
      lastGeneration += 1
      seen.set(view, { generation: lastGeneration, documentId, elements })
      // The count and the stored elements include those whose lines were cut from the output.
      return {
        status: 'ok',
        url,
        title,
        tabId,
        generation: lastGeneration,
        output: output.length > MAX_OUTPUT ? output.slice(0, output.lastIndexOf('\n', MAX_OUTPUT)) : output,
        count: elements.size,
        truncated: output.length > MAX_OUTPUT,
        sites,
        ...(screenshot && (await capture(view, controls))),
      }
    },

    onPage(view, { x, y }) {
      // Undoes the scaling of capture: at 0.8, x 400 in the picture is x 500 in the viewport.
      // Before any picture the point passes unchanged.
      const scale = scales.get(view) ?? 1
      return { x: x / scale, y: y / scale }
    },

    async resolve(view, ref, generation) {
      const observation = seen.get(view)
      const element = observation?.elements.get(ref)
      const isLatest = generation === undefined || generation === observation?.generation
      // The document is asked for last, when the cheaper checks have passed. Changes a script
      // makes within the same document don't fail here.
      if (!element || !isLatest || (await documentOf(view)) !== observation?.documentId) {
        throw new DeviceHostError('ELEMENT_GONE', 'The page has changed since it was observed: observe it again')
      }
      return element
    },
  }
}

interface Line {
  depth: number
  role: string
  name: string
  more: string
  node: PageNode | null
  frame: PageFrame
  isElement: boolean
  /** The element of the page's own document in whose place it stands. */
  placeId: number | undefined
}

interface ReadFrame {
  frame: PageFrame
  nodes: readonly Protocol.Accessibility.AXNode[]
}

/** The page itself first. */
async function readFrames(frames: readonly PageFrame[]): Promise<ReadFrame[]> {
  // A frame that can't be read yields no nodes and later no lines, while a failure for the page
  // itself fails the observation. Promise.all keeps the order, on which frames[0] being the page
  // relies.
  const read = frames.map(async (frame) => {
    const { id: frameId, documents, owner } = frame
    const answer = documents.devtools<Protocol.Accessibility.GetFullAXTreeResponse>('Accessibility.getFullAXTree', {
      frameId,
    })
    // Frames go away while a page is read.
    const { nodes } = await (owner ? answer.catch(() => ({ nodes: [] })) : answer)
    return { frame, nodes }
  })
  return Promise.all(read)
}

/** Roles that say nothing by themselves. */
const SILENT = new Set(['none', 'generic', 'InlineTextBox', 'LineBreak', 'RootWebArea', 'ListMarker'])
/**
 * These can be focusable too, but that alone must not give a whole document a reference.
 */
const DOCUMENTS = new Set(['RootWebArea', 'Iframe'])
/** What one can do something with. */
const ELEMENTS = new Set(
  `button link textbox searchbox combobox listbox option checkbox radio switch slider spinbutton tab menuitem
  menuitemcheckbox menuitemradio treeitem gridcell Date DateTime InputTime ColorWell MenuListPopup`.split(/\s+/),
)
/** Who clicks there tells the page no more than which one. */
const CONTROLS = new Set(['button', 'link'])
const STATES = ['checked', 'pressed', 'expanded', 'selected', 'disabled', 'required', 'invalid']

function linesOf(frames: readonly ReadFrame[]): Line[] {
  // Other frames are reached through the element that owns them, so one whose owner isn't met in
  // the tree is left out.
  return linesIn(frames[0]!, frames, 0, undefined)
}

/**
 * Walks one frame's tree depth first with a stack, and calls itself for a frame met on the way.
 * `place` is set inside frames and handed down unchanged, so at any depth it stays the outermost
 * frame element.
 */
function linesIn({ frame, nodes }: ReadFrame, frames: readonly ReadFrame[], start: number, place?: number): Line[] {
  const byId = new Map(nodes.map((node) => [node.nodeId, node]))
  const lines: Line[] = []
  const waiting = nodes.filter(({ parentId }) => !parentId).map((node) => ({ node, depth: start, context: '' }))
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const { node, depth, context } = next
    const { backendDOMNodeId: id } = node
    const role = String(node.role?.value ?? '')
    const name = String(node.name?.value ?? '').trim()
    const properties = new Map(node.properties?.map((property) => [property.name as string, property.value.value]))
    // Being focusable is enough, which takes in a plain container that a page has made into a
    // control.
    const isElement = ELEMENTS.has(role) || (properties.get('focusable') === true && !DOCUMENTS.has(role))
    // The text of a link or a button is its name already, that of a field its value.
    const isRepeated = role === 'StaticText' && (!name || context.includes(name))
    // An element is told even without a name, other nodes only with one. A node that isn't told
    // still has its children walked.
    const isTold = !node.ignored && !isRepeated && (isElement || (!SILENT.has(role) && name !== ''))
    const value = node.value?.value === undefined ? '' : ` = ${JSON.stringify(node.value.value)}`
    const placeId = place ?? id
    const inner = id === undefined ? undefined : frames.find((other) => isOwner(other.frame, frame.documents, id))
    // Comes before isTold, so a frame is entered even if its element is ignored. Its own children
    // are not walked, and a frame without lines gets no heading.
    if (inner) {
      const inside = linesIn(inner, frames, depth + 1, placeId)
      const more = ` (${URL.parse(inner.frame.url)?.host})`
      const head = { depth, role: 'frame', name, more, node: null, frame, isElement: false, placeId }
      if (inside.length > 0) lines.push(head, ...inside)
      continue
    }
    if (isTold) {
      // A state can come as a boolean or as a string, hence both kinds of false. Any other value,
      // such as "mixed" for a checkbox, prints just the state's name.
      const states = STATES.filter((state) => ![undefined, false, 'false'].includes(properties.get(state) as string))
      const more = value + (states.length > 0 ? ` (${states.join(', ')})` : '')
      const word = role === 'StaticText' ? 'text' : role
      const own = id === undefined ? null : { documents: frame.documents, backendNodeId: id }
      lines.push({ depth, role: word, name, more, node: own, frame, isElement, placeId })
    }
    const children = (node.childIds ?? []).flatMap((id) => byId.get(id) ?? [])
    // Reversed because the stack gives back the last one pushed first. Below an untold node depth
    // and context stay those of the nearest told one, so the text "Save" in a nameless container
    // in the button "Save" is still recognised as repeated.
    for (const child of children.toReversed()) {
      waiting.push({ node: child, depth: isTold ? depth + 1 : depth, context: isTold ? name + value : context })
    }
  }
  return lines
}

function isOwner({ owner }: PageFrame, documents: WebDocuments, id: number): boolean {
  // Both must match: node numbers count per documents object, and two of them can use the same
  // number.
  return owner?.documents === documents && owner.backendNodeId === id
}

/** Where they are in the viewport. */
async function readVisibleNodes(view: WebView): Promise<Map<number, PicturePlace>> {
  const [snapshot, { cssVisualViewport }] = await Promise.all([
    view.devtools<Protocol.DOMSnapshot.CaptureSnapshotResponse>('DOMSnapshot.captureSnapshot', { computedStyles: [] }),
    view.devtools<Protocol.Page.GetLayoutMetricsResponse>('Page.getLayoutMetrics'),
  ])
  const visible = new Map<number, PicturePlace>()
  const [main] = snapshot.documents
  if (!main) return visible
  const { scrollOffsetX = 0, scrollOffsetY = 0, layout, nodes } = main
  // Bounds are measured from the document's top, so scrolling is subtracted. Scrolled by 600, a
  // node at y 650 starts at 50; one at y 550 and 40 high ends at -10 and is left out. Partly in
  // view is enough, and being covered by something else isn't noticed.
  layout.nodeIndex.forEach((nodeIndex, index) => {
    const [x = 0, y = 0, width = 0, height = 0] = layout.bounds[index] ?? []
    const start = { x: x - scrollOffsetX, y: y - scrollOffsetY }
    const isBeside = start.x + width <= 0 || start.x >= cssVisualViewport.clientWidth
    const isAboveOrBelow = start.y + height <= 0 || start.y >= cssVisualViewport.clientHeight
    const id = nodes.backendNodeId?.[nodeIndex]
    if (id !== undefined && !isBeside && !isAboveOrBelow) visible.set(id, { ...start, width, height })
  })
  return visible
}

/** Changes with each document, also when it has the same address. */
async function documentOf(view: WebView): Promise<string> {
  const { frameTree } = await view.devtools<Protocol.Page.GetFrameTreeResponse>('Page.getFrameTree')
  return frameTree.frame.loaderId
}
