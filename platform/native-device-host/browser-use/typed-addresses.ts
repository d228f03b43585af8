import { domainToUnicode } from 'node:url'
import type { Protocol } from 'devtools-protocol'
import type { WebView } from '../../../shell/host/desktop-host.ts'
import { DeviceHostError } from '../errors.ts'
import type { PageNode } from './page-frames.ts'

/**
 * The addresses that the agent has typed into pages. Many a page makes links of what it is given, and whoever follows one
 * to another site tells that site whatever stands in its address.
 */
export interface TypedAddresses {
  note(browser: object, text: string): void
  /** Fails when one of these nodes belongs to a link to another site that the agent has written itself in this browser. */
  refuseOwnLink(browser: object, findNodes: () => Promise<(PageNode | null)[]>): Promise<void>
}

const MAX_REMEMBERED = 200_000
/** What was typed in several steps may be one address. */
const BETWEEN = '\0'

export function createTypedAddresses(): TypedAddresses {
  const typed = new WeakMap<object, string>()

  return {
    note(browser, text) {
      typed.set(browser, ((typed.get(browser) ?? '') + BETWEEN + readable(text)).slice(-MAX_REMEMBERED))
    },

    async refuseOwnLink(browser, findNodes) {
      const written = typed.get(browser)
      if (!written) return
      for (const node of await findNodes()) {
        const { from, to } = (node && (await linkAround(node))) ?? NO_LINK
        const own = addressesIn(to).find((address) => isOtherSite(from, address) && names(written, address))
        if (!own) continue
        const message = `You have typed ${own} yourself, so this link can’t be followed: open the address with navigate`
        throw new DeviceHostError('INVALID_BROWSER_ACTION', message)
      }
    },
  }
}

/** What lies at this point of the viewport, also in a frame of the same site. */
export async function nodeAt(
  view: WebView,
  { x, y }: { x: number; y: number },
): Promise<(PageNode & { frameId: string }) | null> {
  const { cssVisualViewport } = await view.devtools<Protocol.Page.GetLayoutMetricsResponse>('Page.getLayoutMetrics')
  const { pageX, pageY } = cssVisualViewport
  const place = { x: Math.round(pageX + x), y: Math.round(pageY + y) }
  const found = view.devtools<Protocol.DOM.GetNodeForLocationResponse>('DOM.getNodeForLocation', place)
  // Beside the page there is nothing.
  const node = await found.catch(() => null)
  return node && { documents: view, backendNodeId: node.backendNodeId, frameId: node.frameId }
}

interface Link {
  from: string
  to: string
}

const NO_LINK: Link = { from: '', to: '' }

async function linkAround({ documents, backendNodeId }: PageNode): Promise<Link | null> {
  const node = documents.devtools<Protocol.DOM.ResolveNodeResponse>('DOM.resolveNode', { backendNodeId })
  const objectId = await node.then(({ object }) => object.objectId).catch(() => undefined)
  if (objectId === undefined) return null
  const request = { objectId, functionDeclaration: FIND_LINK, returnByValue: true }
  const { result } = await documents.devtools<Protocol.Runtime.CallFunctionOnResponse>(
    'Runtime.callFunctionOn',
    request,
  )
  return (result.value as Link | null | undefined) ?? null
}

const FIND_LINK = `function () {
  let node = this
  while (node && !(/^a(rea)?$/.test(node.localName) && node.href)) node = node.parentNode ?? node.host
  return node ? { from: document.URL, to: new URL(node.href.baseVal ?? node.href, document.baseURI).href } : null
}`

/** The whole one, and those within it: some sites count who leaves them, and then lead on. */
function addressesIn(address: string): string[] {
  return [
    address,
    ...(readable(address)
      .slice(1)
      .match(/https?:[\\/]+[^\s&#]+/g) ?? []),
  ]
}

function isOtherSite(one: string, other: string): boolean {
  const [from, to] = [one, other].map((address) => URL.parse(address)?.host.replace(/^www\./, ''))
  return to !== undefined && to !== '' && from !== to
}

/**
 * Whether the name of the address's site stands there as a word of its own. Of all behind it a page can make something
 * else, but it needs the name.
 */
function names(text: string, address: string): boolean {
  const host = new URL(address).hostname.replace(/^www\./, '')
  return [host, domainToUnicode(host) || host].some((each) => {
    const letters = Array.from(each.toLowerCase(), (letter) => RegExp.escape(letter))
    return new RegExp(`(?<![\\w-]|\\w\\.)${letters.join(`${BETWEEN}?`)}(?![\\w-]|\\.\\w)`).test(text)
  })
}

/** Pages write many letters in another way than they were typed. */
function readable(text: string): string {
  const decoded = text.replaceAll(/(?:%[\da-f]{2})+/gi, (bytes) =>
    Buffer.from(bytes.replaceAll('%', ''), 'hex').toString(),
  )
  return decoded.toLowerCase()
}
