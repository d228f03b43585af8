/** The first and the last byte that are asked for. */
export interface ByteRange {
  from: number
  to: number
}

/**
 * Reads a request's Range header. Null: the whole body is the answer, since nothing was asked for, or something that
 * may be ignored (several ranges, other units). 'unsatisfiable': nothing of it lies within the body.
 */
export function readByteRange(header: string | null, size: number): ByteRange | 'unsatisfiable' | null {
  const parts = /^\s*bytes\s*=\s*(\d*)\s*-\s*(\d*)\s*$/i.exec(header ?? '')
  if (!parts || !(parts[1] || parts[2])) return null
  const last = size - 1
  if (!parts[1]) {
    const length = Math.min(Number(parts[2]), size)
    return length > 0 ? { from: size - length, to: last } : 'unsatisfiable'
  }
  const from = Number(parts[1])
  const to = parts[2] ? Math.min(Number(parts[2]), last) : last
  if (parts[2] && Number(parts[2]) < from) return null
  return from <= last ? { from, to } : 'unsatisfiable'
}
