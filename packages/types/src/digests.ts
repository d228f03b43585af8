/** In lower-case hexadecimal digits. */
export async function sha256Hex(bytes: Uint8Array<ArrayBuffer>): Promise<string> {
  return bytesToHex(new Uint8Array(await crypto.subtle.digest('SHA-256', bytes)))
}

const HEX_DIGITS = Array.from('0123456789abcdef', (digit) => digit.charCodeAt(0))

/** For digests and the like. A text that grows digit by digit would take up ten times the memory. */
export function bytesToHex(bytes: Uint8Array): string {
  const digits = Array<number>(bytes.length * 2)
  for (let index = 0; index < bytes.length; index++) {
    const byte = bytes[index]!
    digits[index * 2] = HEX_DIGITS[byte >> 4]!
    digits[index * 2 + 1] = HEX_DIGITS[byte & 15]!
  }
  return String.fromCharCode(...digits)
}
