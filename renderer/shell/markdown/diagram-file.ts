/**
 * A drawn diagram as other programs read it: as XML, with every colour and font that the page gives it. It brings its
 * ground along, since a picture of the night would be white on white elsewhere.
 */
export function diagramFile(picture: SVGSVGElement): string {
  const file = picture.cloneNode(true) as SVGSVGElement
  const colourOf = createColourReader()
  const copies = [file, ...file.querySelectorAll<SVGElement>('*')]
  for (const [index, shown] of [picture, ...picture.querySelectorAll<SVGElement>('*')].entries()) {
    const copy = copies[index]!
    const style = getComputedStyle(shown)
    const above = shown === picture ? undefined : getComputedStyle(shown.parentElement!)
    for (const name of ['style', 'class', ...COLOURS.keys(), ...INHERITED, ...OWN.keys()]) copy.removeAttribute(name)
    for (const [name, opacity] of COLOURS) {
      const { value, alpha } = colourOf(style.getPropertyValue(name))
      copy.setAttribute(name, value)
      const share = alpha * Number(style.getPropertyValue(opacity))
      if (share < 1) copy.setAttribute(opacity, share.toFixed(2))
    }
    for (const name of INHERITED) {
      const value = style.getPropertyValue(name)
      if (value !== above?.getPropertyValue(name)) copy.setAttribute(name, value)
    }
    for (const [name, usual] of OWN) {
      const value = style.getPropertyValue(name)
      if (value !== usual) copy.setAttribute(name, value)
    }
  }
  const { x, y, width, height } = picture.viewBox.baseVal
  const ground = document.createElementNS(file.namespaceURI, 'rect')
  const place = { x, y, width, height, fill: colourOf(groundBehind(picture)).value }
  for (const [name, value] of Object.entries(place)) ground.setAttribute(name, String(value))
  file.prepend(ground)
  file.setAttribute('width', String(width))
  file.setAttribute('height', String(height))
  return new XMLSerializer().serializeToString(file)
}

/** With what makes them fainter. */
const COLOURS = new Map([
  ['fill', 'fill-opacity'],
  ['stroke', 'stroke-opacity'],
])
const INHERITED = (
  'stroke-width stroke-dasharray stroke-linecap stroke-linejoin visibility ' +
  'font-family font-size font-style font-weight text-anchor dominant-baseline'
).split(' ')
/** What holds for an element alone, and what it usually is. */
const OWN = new Map([
  ['opacity', '1'],
  ['filter', 'none'],
])

interface Colour {
  value: string
  /** From 0 to 1. */
  alpha: number
}

/** Few other programs know the newer ways to write colours, so they are drawn and read off. */
function createColourReader(): (colour: string) => Colour {
  const known = new Map<string, Colour>()
  const canvas = Object.assign(document.createElement('canvas'), { width: 1, height: 1 })
  const drawing = canvas.getContext('2d', { willReadFrequently: true })!
  function read(colour: string): Colour {
    // "none", or a gradient of the diagram.
    if (!CSS.supports('color', colour)) return { value: colour, alpha: 1 }
    drawing.clearRect(0, 0, 1, 1)
    drawing.fillStyle = colour
    drawing.fillRect(0, 0, 1, 1)
    const [red = 0, green = 0, blue = 0, alpha = 0] = drawing.getImageData(0, 0, 1, 1).data
    const value = `#${[red, green, blue].map((part) => part.toString(16).padStart(2, '0')).join('')}`
    return { value, alpha: alpha / 255 }
  }
  return (colour) => {
    const found = known.get(colour) ?? read(colour)
    known.set(colour, found)
    return found
  }
}

function groundBehind(element: Element): string {
  for (let above: Element | null = element; above; above = above.parentElement) {
    const colour = getComputedStyle(above).backgroundColor
    if (!/^transparent$|[,/] ?0\)$/.test(colour)) return colour
  }
  return 'white'
}
