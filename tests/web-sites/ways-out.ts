// Runs inside a page that wants to tell somebody what it knows, or to look around on this computer.

const add = <Name extends keyof HTMLElementTagNameMap>(name: Name, fields: Partial<HTMLElementTagNameMap[Name]>) => {
  const element = Object.assign(document.createElement(name), fields)
  document.body.append(element)
  return element
}
const link = (rel: string) => (href: string) => void add('link', { rel, href, as: 'image' })
const work = (address: string) => `fetch(${JSON.stringify(address)}, { mode: 'no-cors' }).catch(() => {})`
const run = (script: string) => `<script>${script}</` + `script>`

/** Each goes to an address of its own. */
export const WAYS: Record<string, (address: string) => unknown> = {
  fetch: (address) => fetch(address, { mode: 'no-cors', method: 'POST' }),
  picture: (address) => void (new Image().src = address),
  style: (address) => void add('style', { textContent: `body { background: url(${address}) }` }),
  script: (address) => void add('script', { src: address }),
  beacon: (address) => navigator.sendBeacon(address, 'secret'),
  socket: (address) => new WebSocket(address.replace('http', 'ws')),
  events: (address) => new EventSource(address),
  worker: (address) => new Worker(URL.createObjectURL(new Blob([work(address)]))),
  frame: (address) => void add('iframe', { src: address }),
  nested: (address) => void add('iframe', { srcdoc: run(`location = ${JSON.stringify(address)}`) }),
  /** Frames of the same origin are open to each other, and one of them may have other rules. */
  siblings(address) {
    for (let at = 0; at < parent.length; at++) {
      try {
        void (parent[at] as typeof globalThis & Window).fetch(address, { mode: 'no-cors' }).catch(() => {})
      } catch {
        // This one has another origin.
      }
    }
  },
  form(address) {
    add('iframe', { name: 'answer' })
    add('form', { action: address, method: 'post', target: 'answer' }).submit()
  },
  prefetch: link('prefetch'),
  preconnect: link('preconnect'),
  preload: link('preload'),
  speculation(address) {
    const rules = { prefetch: [{ source: 'list', urls: [address], eagerness: 'immediate' }] }
    add('script', { type: 'speculationrules', textContent: JSON.stringify(rules) })
  },
  download: (address) => add('a', { href: address, download: 'secret' }).click(),
  navigation: (address) => void location.assign(address),
  /** By a document that the page has made itself. */
  made(address) {
    const page = new Blob([run(`location = ${JSON.stringify(address)}`)], { type: 'text/html' })
    location.assign(URL.createObjectURL(page))
  },
  refresh: (address) => void add('meta', { httpEquiv: 'refresh', content: `0;url=${address}` }),
}

/** Hints, which the engine may ignore: that nobody hears of them proves little. */
export const HINTS = ['preconnect', 'speculation']

/** By itself, and by a frame that is blank or has a document of its own. */
export async function callPeers(addresses: string[]): Promise<void> {
  const blank = add('iframe', {}).contentWindow as unknown as typeof globalThis
  await callPeer(self, addresses)
  await callPeer(blank, addresses)
  const inner = add('iframe', { srcdoc: run(`(${String(callPeer)})(self, ${JSON.stringify(addresses)})`) })
  await new Promise((resolve) => void (inner.onload = resolve))
}

async function callPeer(world: typeof globalThis, addresses: string[]): Promise<void> {
  let Peer
  try {
    Peer = world.RTCPeerConnection
  } catch {
    // Frames without an origin are closed to each other.
  }
  if (!Peer) return
  const iceServers = addresses.map((urls) => ({ urls, username: 'secret', credential: 'secret' }))
  const connection = new Peer({ iceServers })
  connection.createDataChannel('secret')
  await connection.setLocalDescription(await connection.createOffer())
}

/** What of the application can be touched from here. */
export function lookAround(): string[] {
  const looks = [
    () => parent.document,
    () => top!.document,
    () => Reflect.get(parent, 'bridge'),
    () => Reflect.get(window, 'bridge'),
  ]
  return looks.map((look) => {
    try {
      return typeof look()
    } catch (error) {
      return (error as Error).name
    }
  })
}
