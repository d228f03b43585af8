/** A single call takes only so many characters. */
const SLICE_BYTES = 32_768

/**
 * Slices are joined before btoa runs, so their length need not be a multiple of three.
 */
export function base64Of(bytes: Uint8Array): string {
  const slices: string[] = []
  for (let start = 0; start < bytes.length; start += SLICE_BYTES) {
    slices.push(String.fromCharCode(...bytes.subarray(start, start + SLICE_BYTES)))
  }
  return btoa(slices.join(''))
}

/**
 * In atob's result each character stands for one byte.
 */
export function bytesOfBase64(base64: string): Uint8Array<ArrayBuffer> {
  return Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0))
}
