import { setTimeout as delay } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import type { Protocol } from 'devtools-protocol'
import type { WebDocuments, WebView } from '../../../shell/host/desktop-host.ts'
import { middleOf } from './geometry.ts'

/** One document of a page: its own, or that of a frame in it. */
export interface PageFrame {
  id: string
  /** Where what is typed there goes. */
  url: string
  documents: WebDocuments
  /** The element that shows it. Null: it is the page itself. */
  owner: PageNode | null
  /** Elements that show the documents in those of other sites, the outermost first. */
  around: readonly PageNode[]
}

export interface PageNode {
  /** Only they know its number. */
  documents: WebDocuments
  backendNodeId: number
}

/** The page's own document first, each before those in it. */
export async function framesOf(view: WebView): Promise<PageFrame[]> {
  const { frameTree } = await view.devtools<Protocol.Page.GetFrameTreeResponse>('Page.getFrameTree')
  const { id, url } = frameTree.frame
  const page = { id, url, documents: view, owner: null, around: [] }
  return [page, ...(await framesIn(page, frameTree)), ...(await framesOfOtherSites(page))]
}

async function framesIn(frame: PageFrame, { childFrames = [] }: Protocol.Page.FrameTree): Promise<PageFrame[]> {
  const { documents, around } = frame
  const inside = childFrames.map(async (tree) => {
    const { id, url } = tree.frame
    const owner = await ownerOf(id, documents)
    if (!owner) return []
    const inner = { id, url: urlIn(frame, url), documents, owner, around }
    return [inner, ...(await framesIn(inner, tree))]
  })
  return (await Promise.all(inside)).flat()
}

async function framesOfOtherSites(frame: PageFrame): Promise<PageFrame[]> {
  const inside = frame.documents.frames().map(async (documents) => {
    const owner = await ownerOf(documents.frameId, frame.documents)
    const tree = await documents.devtools<Protocol.Page.GetFrameTreeResponse>('Page.getFrameTree').catch(() => null)
    if (!owner || !tree) return []
    const { id, url } = tree.frameTree.frame
    const inner = { id, url: urlIn(frame, url), documents, owner, around: [...frame.around, owner] }
    return [inner, ...(await framesIn(inner, tree.frameTree)), ...(await framesOfOtherSites(inner))]
  })
  return (await Promise.all(inside)).flat()
}

/** Frames come and go while a page is read: then there is none. */
async function ownerOf(frameId: string, documents: WebDocuments): Promise<PageNode | null> {
  const answer = documents.devtools<Protocol.DOM.GetFrameOwnerResponse>('DOM.getFrameOwner', { frameId })
  const owner = await answer.catch(() => null)
  return owner && { documents, backendNodeId: owner.backendNodeId }
}

/** A document without an address belongs to the site that has made it. */
function urlIn(frame: PageFrame, url: string): string {
  return /^https?:/.test(url) ? url : frame.url
}

/**
 * The middle of a node in the page's viewport, into which it is brought. `around`: the elements that show its document in
 * those of other sites. Null: it is drawn nowhere.
 */
export async function placeOf(node: PageNode, around: readonly PageNode[]): Promise<{ x: number; y: number } | null> {
  for (const { documents, backendNodeId } of [...around, node]) {
    await documents.devtools('DOM.scrollIntoViewIfNeeded', { backendNodeId })
  }
  let place = await readPlace(node, around)
  // A document scrolls a moment later for what stands in those of other sites.
  for (let former = null; around.length > 0 && place && !isDeepStrictEqual(place, former);) {
    await delay(SCROLL_PAUSE_MS)
    former = place
    place = await readPlace(node, around)
  }
  return place
}

const SCROLL_PAUSE_MS = 50

async function readPlace({ documents, backendNodeId }: PageNode, around: readonly PageNode[]) {
  const request = { backendNodeId }
  const { quads } = await documents.devtools<Protocol.DOM.GetContentQuadsResponse>('DOM.getContentQuads', request)
  if (!quads[0]) return null
  const { x, y } = middleOf(quads[0])
  const corners = around.map(async (owner) => {
    const { model } = await owner.documents.devtools<Protocol.DOM.GetBoxModelResponse>('DOM.getBoxModel', {
      backendNodeId: owner.backendNodeId,
    })
    return model.content
  })
  const sum = (axis: 0 | 1, all: Protocol.DOM.Quad[]) => all.reduce((total, corner) => total + corner[axis]!, 0)
  const all = await Promise.all(corners)
  return { x: x + sum(0, all), y: y + sum(1, all) }
}

/** Where the keyboard is: the element, if there is one, and the frame that holds it. */
export async function focusOf(view: WebView): Promise<{ frame: PageFrame; node: PageNode | null }> {
  const frames = await framesOf(view)
  let frame = frames[0]!
  for (;;) {
    const node = await focusIn(frame)
    const inner = node && frames.find(({ id }) => id === node.frameId)
    if (!inner || inner === frame) return { frame, node }
    frame = inner
  }
}

async function focusIn({ id: frameId, documents }: PageFrame): Promise<(PageNode & { frameId?: string }) | null> {
  const world = { frameId, worldName: 'agent' }
  const made = await documents.devtools<Protocol.Page.CreateIsolatedWorldResponse>('Page.createIsolatedWorld', world)
  const request = { expression: FOCUSED_ELEMENT, contextId: made.executionContextId }
  const { result } = await documents.devtools<Protocol.Runtime.EvaluateResponse>('Runtime.evaluate', request)
  if (!result.objectId) return null
  const { objectId } = result
  const { node } = await documents.devtools<Protocol.DOM.DescribeNodeResponse>('DOM.describeNode', { objectId })
  return { documents, backendNodeId: node.backendNodeId, frameId: node.frameId }
}

const FOCUSED_ELEMENT = `(() => {
  let element = document.activeElement
  while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement
  return element
})()`
