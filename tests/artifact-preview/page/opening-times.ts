/** How long a file takes until it is painted. */
export interface OpeningTimes {
  /** From the click on it, in the preview. */
  inPreview(name: string): Promise<number>
  /** From its address, as the engine shows it by itself. */
  byAddress(name: string): Promise<number>
}

/**
 * Both ways end with the same wait for a painted frame, so that their times can be compared.
 */
export function createOpeningTimes(
  find: (name: string) => { content: BlobPart; mimeType: string },
  show: (name: string) => void,
): OpeningTimes {
  return {
    async inPreview(name) {
      // Starts from a view that has none of the elements awaited below; otherwise those of the
      // file shown before would be found at once.
      show('plan.dwg')
      await appears('.unsupported-view')
      await painted()
      const start = performance.now()
      // Listens before the file is shown, since a load that came earlier would be missed. It is
      // awaited only for a PDF.
      const isLoaded = loads('.pdf-view > iframe')
      show(name)
      const shown = await appears('.cm-line, .pdf-view > iframe, .image-view img:not([style*="none"])')
      // An image can be in the page before its pixels are ready; decode waits until it can be
      // painted.
      if (shown instanceof HTMLImageElement) await shown.decode()
      if (shown instanceof HTMLIFrameElement) await isLoaded
      await painted()
      return performance.now() - start
    },

    async byAddress(name) {
      const { content, mimeType } = find(name)
      const address = URL.createObjectURL(new Blob([content], { type: mimeType }))
      const element = document.createElement(mimeType.startsWith('image/') ? 'img' : 'iframe')
      const isPicture = element instanceof HTMLImageElement
      element.className = 'by-address'
      element.style.cssText = `position: fixed; inset: 0 0 auto auto; width: 712px; ${isPicture ? '' : 'height: 100%'}`
      const start = performance.now()
      // The listener comes before the address is set, for the same reason as in the preview.
      const isLoaded = loads('.by-address')
      element.src = address
      // A picture that shows while it loads is painted several times.
      element.hidden = isPicture
      document.body.append(element)
      await isLoaded
      element.hidden = false
      if (isPicture) await element.decode()
      await painted()
      const time = performance.now() - start
      element.remove()
      // Only after the measurement, as the element needs the address while it loads.
      URL.revokeObjectURL(address)
      return time
    },
  }
}

async function appears(selector: string): Promise<Element> {
  for (;;) {
    // Asks again in each frame and has no end of its own, so a selector that nothing matches waits
    // until the caller's time is up.
    const found = document.querySelector(`.artifact-document:not(.is-former) :is(${selector})`)
    if (found) return found
    await new Promise(requestAnimationFrame)
  }
}

function loads(selector: string): Promise<void> {
  return new Promise((resolve) => {
    const hear = ({ target }: Event) => {
      if (!(target instanceof Element) || !target.matches(selector)) return
      document.removeEventListener('load', hear, true)
      resolve()
    }
    // A load event doesn't bubble, so the document hears that of an element only in the capture
    // phase.
    document.addEventListener('load', hear, true)
  })
}

function painted(): Promise<void> {
  // The frame callback runs before the paint and the timeout set in it after that, so the promise
  // resolves once the frame is drawn.
  return new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
}
