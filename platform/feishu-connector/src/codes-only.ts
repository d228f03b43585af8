import type { Logger } from '@larksuiteoapi/node-sdk'

/** What the library logs has secrets and messages in it. Of all that only numbers get into our log. */
export const CODES_ONLY: Logger = {
  error: (...parts) => logCodes('Feishu', parts),
  warn() {},
  info() {},
  debug() {},
  trace() {},
}

export function logCodes(source: string, parts: unknown[]): void {
  const codes = (parts.flat(Infinity) as unknown[]).flatMap(codesIn)
  // Standard output is the device's.
  if (codes.length > 0) console.error(`${source}: ${codes.join(' ')}`)
}

function codesIn(part: unknown): unknown[] {
  if (typeof part === 'string') return /\bcode: (\d+)/.exec(part)?.slice(1) ?? []
  const { code, number, response } = Object(part) as {
    code?: unknown
    number?: unknown
    response?: { status?: unknown }
  }
  return [code, number, response?.status].filter((each) => /^\w+$/.test(String(each ?? '')))
}
