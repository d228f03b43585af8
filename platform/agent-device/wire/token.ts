import { timingSafeEqual } from 'node:crypto'

/** Carries what the endpoint file says, so that only those who may read that file reach the device. */
export const TOKEN_HEADER = 'quillstead-device-token'

export function isSameToken(given: unknown, token: string): boolean {
  const expected = Buffer.from(token)
  const bytes = Buffer.from(String(given))
  return bytes.length === expected.length && timingSafeEqual(bytes, expected)
}
