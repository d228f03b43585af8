import type { Page } from 'playwright-core'

/** Nobody can make a window smaller, but some screens do. */
const SMALLEST_WINDOW = { width: 1040, height: 640 }

/** The controls that people can't scroll to in the smallest window. */
export async function controlsOutOfReach(page: Page): Promise<string[]> {
  const size = page.viewportSize()
  // Such a page shows more than one screen.
  if (!size || size.width > 1440) return []
  await page.setViewportSize(SMALLEST_WINDOW)
  const found = await page.evaluate(findOutOfReach)
  await page.setViewportSize(size)
  return found.map((html) => `out of reach: ${html}`)
}

async function findOutOfReach(): Promise<string[]> {
  const parentsOf = (element: Element): Element[] =>
    element.parentElement ? [element.parentElement, ...parentsOf(element.parentElement)] : []
  /** How much of each lies neither outside of the window nor behind an edge. */
  const shownPartsOf = (elements: Element[]) =>
    new Promise<number[]>((resolve) => {
      const observer = new IntersectionObserver((entries) => {
        observer.disconnect()
        resolve(entries.map(({ intersectionRatio }) => intersectionRatio))
      })
      for (const element of elements) observer.observe(element)
      if (elements.length === 0) resolve([])
    })
  const hidden = async (elements: Element[]) => {
    const parts = await shownPartsOf(elements)
    return elements.filter((_, index) => parts[index]! < 0.5)
  }
  const isForPeople = (control: Element) =>
    control.checkVisibility({ visibilityProperty: true, opacityProperty: true }) &&
    !control.closest('[inert], .quillstead-visually-hidden') &&
    control.getBoundingClientRect().width > 1 &&
    // A field that is moved by hand has no end.
    !parentsOf(control).some((parent) => getComputedStyle(parent).cursor === 'grab')

  const root = document.documentElement
  // The page lies in the dark, where drawing each place costs nothing.
  root.style.opacity = ''
  const controls = [...document.querySelectorAll('button, a[href], input, textarea, select')].filter(isForPeople)
  root.style.opacity = '0'
  const found: string[] = []
  let remaining = await hidden(controls)
  while (remaining.length > 0) {
    const control = remaining[0]!
    const places = parentsOf(control).map((parent) => {
      const { overflowX, overflowY } = getComputedStyle(parent)
      const { scrollLeft, scrollTop } = parent
      return { parent, scrollLeft, scrollTop, isFixedX: overflowX === 'hidden', isFixedY: overflowY === 'hidden' }
    })
    control.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' })
    // A script can scroll there as well, but people can't.
    for (const { parent, scrollLeft, scrollTop, isFixedX, isFixedY } of places) {
      if (isFixedX) parent.scrollLeft = scrollLeft
      if (isFixedY) parent.scrollTop = scrollTop
    }
    // Others have come into view with it.
    remaining = await hidden(remaining)
    if (remaining[0] === control && control.isConnected) found.push(control.outerHTML.slice(0, 200))
    remaining = remaining.filter((other) => other !== control)
    for (const { parent, scrollLeft, scrollTop } of places) Object.assign(parent, { scrollLeft, scrollTop })
  }
  return found
}
