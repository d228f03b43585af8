import { markDownload } from '../schemes/download-links.ts'
import { createEngineUrls } from '../schemes/engine-urls.ts'

/**
 * The engine asks for the shell's own addresses only for images and media. Everywhere else that a page may write them,
 * they are exchanged here for those that the engine knows. Runs in the page's own world before any script of the page.
 */
export function translateAddresses(schemes: readonly string[]): void {
  const { toEngineUrl } = createEngineUrls(new Set(schemes))
  const translate = (address: unknown) =>
    typeof address === 'string' || address instanceof URL ? toEngineUrl(String(address)) : address

  const { apply, construct } = Reflect
  window.fetch = new Proxy(window.fetch, {
    apply: (fetch, self, [input, ...rest]): unknown => apply(fetch, self, [translate(input), ...rest]),
  })
  window.Request = new Proxy(window.Request, {
    construct: (Request, [input, ...rest], target): object => construct(Request, [translate(input), ...rest], target),
  })
  XMLHttpRequest.prototype.open = new Proxy(XMLHttpRequest.prototype.open, {
    apply: (open, self, [method, url, ...rest]): unknown => apply(open, self, [method, translate(url), ...rest]),
  })

  const frame = HTMLIFrameElement.prototype
  const source = Object.getOwnPropertyDescriptor(frame, 'src')!
  Object.defineProperty(frame, 'src', {
    ...source,
    set(this: HTMLIFrameElement, address: unknown) {
      source.set!.call(this, translate(address))
    },
  })
  frame.setAttribute = function setAttribute(name, value) {
    Element.prototype.setAttribute.call(this, name, name.toLowerCase() === 'src' ? toEngineUrl(value) : value)
  }
  // Frames that come from markup are first refused by the page's policy, which admits the engine's addresses alone.
  document.addEventListener(
    'load',
    ({ target }) => {
      if (!(target instanceof HTMLIFrameElement)) return
      const address = toEngineUrl(target.src)
      if (address !== target.src) target.src = address
    },
    { capture: true },
  )

  navigation.addEventListener('navigate', (event) => {
    const { destination, navigationType, sourceElement: link } = event
    const address = toEngineUrl(destination.url)
    const fileName = link instanceof HTMLAnchorElement && link.hasAttribute('download') ? link.download : null
    const isSaved = fileName !== null && address.startsWith('http')
    if (!event.cancelable || (address === destination.url && !isSaved)) return
    event.preventDefault()
    if (isSaved) save(markDownload(address, fileName))
    else if (navigationType === 'replace') location.replace(address)
    else location.assign(address)
  })
}

/**
 * The engine follows a link with the attribute `download` to another origin as if the attribute weren't there; and of
 * several downloads at a time it lets most go past the shell. A frame for each is safe from both.
 */
function save(address: string): void {
  const frame = document.createElement('iframe')
  frame.hidden = true
  frame.src = address
  document.documentElement.append(frame)
  setTimeout(() => frame.remove(), MAX_WAIT_MS)
}

/** For the beginning of the download: from then on it needs no frame. */
const MAX_WAIT_MS = 120_000
