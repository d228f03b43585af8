import { listenOnLoopback } from '../../loopback.ts'
import { createReader, type ReaderOptions } from './reader.ts'

/** Where links lead to, of the address that somebody has set; nothing is shared without one. */
export function shareOriginOf(address: string | undefined): string | undefined {
  if (!address) return undefined
  const url = URL.parse(address)
  const isOrigin = url && ['https:', 'http:'].includes(url.protocol) && url.pathname + url.search + url.hash === '/'
  if (!isOrigin) throw new Error('QUILLSTEAD_SHARE_ADDRESS wants an address such as https://files.example.org')
  return url.origin
}

export interface OpenReader {
  port: number
  close(): Promise<void>
}

/** Only this computer is heard: a proxy lets the world in. */
export async function openReader({ port, ...options }: ReaderOptions & { port: number }): Promise<OpenReader> {
  const reader = createReader(options)
  await reader.ready()
  return { port: await listenOnLoopback(reader.server, port), close: () => reader.close() }
}
