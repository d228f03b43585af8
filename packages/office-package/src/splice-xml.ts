/** Other XML in place of what stands between two places of a document. */
export interface XmlSplice {
  start: number
  end: number
  xml: string
}

/** All else stays as it is, to the last sign. */
export function spliceXml(document: string, splices: readonly XmlSplice[]): string {
  const pieces: string[] = []
  let at = 0
  for (const { start, end, xml } of splices.toSorted((one, other) => one.start - other.start || one.end - other.end)) {
    if (start < at) throw new RangeError('Two changes meet at the same place')
    pieces.push(document.slice(at, start), xml)
    at = end
  }
  return pieces.join('') + document.slice(at)
}
