/** In pixels. Smaller letters can't be read. */
const LEAST_LETTERS = 11

/**
 * Says how wide a drawn diagram is by itself, and how narrow it may get until its smallest letters can't be read. The
 * styles of the place where it stands choose between them.
 */
export function measureDiagram(picture: SVGSVGElement): void {
  const width = Number(picture.getAttribute('viewBox')?.split(/[ ,]+/)[2])
  if (!(width > 0)) return
  const least = (width * LEAST_LETTERS) / smallestLetters(picture)
  picture.style.setProperty('--diagram-width', `${width}px`)
  picture.style.setProperty('--diagram-least-width', `${Math.ceil(least)}px`)
}

function smallestLetters(picture: SVGSVGElement): number {
  const sizes = [picture, ...picture.querySelectorAll('[font-size]')].map((element) => {
    const size = element.getAttribute('font-size') ?? ''
    const [, name] = /^var\((--\w+)\)$/.exec(size) ?? []
    // The variable has its own size behind the one that a page may give it.
    return Number(/([\d.]+)(px)?\)?$/.exec(name ? picture.style.getPropertyValue(name) : size)?.[1])
  })
  return Math.min(...sizes.filter((size) => size > 0), USUAL_LETTERS)
}

const USUAL_LETTERS = 14
