/** The few SVG elements that the drawings are made of. All coordinates lie in a square of 96 units. */
export const SIDE = 96

export function ground(fill: string): string {
  return `<path fill="${fill}" d="M0 0h${SIDE}v${SIDE}H0z"/>`
}

export function area(fill: string, d: string): string {
  return `<path fill="${fill}" d="${d}"/>`
}

export function disc(fill: string, x: number, y: number, radius: number): string {
  return `<circle fill="${fill}" cx="${x}" cy="${y}" r="${radius}"/>`
}

export function box(fill: string, x: number, y: number, width: number, height: number, radius = 0): string {
  return `<rect fill="${fill}" x="${x}" y="${y}" width="${width}" height="${height}" rx="${radius}"/>`
}

export function stroke(colour: string, width: number, d: string): string {
  const pen = `stroke="${colour}" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round"`
  return `<path fill="none" ${pen} d="${d}"/>`
}
