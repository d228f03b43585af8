/**
 * Runs in the page. Answers for each element that shows text what its contrast depends on: its own colours, and the grounds
 * of all that lies around or across it.
 */
export function textLooks(): Map<Element, string> {
  // Wrappers high in the tree are asked for again by each text below them, so their ground is
  // worked out once in a call and then taken from here.
  const grounds = new Map<Element, string>()
  const groundOf = (element: Element): string => {
    const known = grounds.get(element)
    if (known !== undefined) return known
    const { backgroundColor, backgroundImage, opacity, filter, mixBlendMode } = getComputedStyle(element)
    const own = [backgroundColor, backgroundImage, opacity, filter, mixBlendMode].join()
    // An element that paints nothing and changes nothing adds an empty string, so two texts keep
    // the same look when one merely sits in more plain wrappers.
    const ground = own === 'rgba(0, 0, 0, 0),none,1,none,normal' ? '' : own
    grounds.set(element, ground)
    return ground
  }
  const groundsAround = (element: Element | null): string =>
    element ? groundOf(element) + groundsAround(element.parentElement) : ''
  const groundsAcross = (element: Element): string => {
    const { x, y, width, height } = element.getBoundingClientRect()
    // The point is the element's centre in viewport coordinates, and a centre outside the viewport
    // finds nothing. Ancestors are left out because groundsAround has them already; the element
    // itself goes too, since contains also holds for itself.
    return document
      .elementsFromPoint(x + width / 2, y + height / 2)
      .filter((other) => !other.contains(element) && !element.contains(other))
      .map(groundOf)
      .join('')
  }
  const showsText = (element: Element) =>
    element.matches('input, select, textarea') ||
    [...element.childNodes].some((node) => node instanceof Text && node.data.trim() !== '')

  const looks = new Map<Element, string>()
  for (const element of document.querySelectorAll('body, body *')) {
    // Without visibilityProperty, text under visibility: hidden would count as shown.
    if (!showsText(element) || !element.checkVisibility({ visibilityProperty: true })) continue
    const { color, fontSize, fontWeight, textShadow, webkitTextStroke } = getComputedStyle(element)
    const own = [color, fontSize, fontWeight, textShadow, webkitTextStroke].join()
    looks.set(element, [own, groundsAround(element), groundsAcross(element)].join('/'))
  }
  return looks
}
