import { lookup } from 'node:dns'
import { once } from 'node:events'
import http, { type IncomingMessage } from 'node:http'
import https from 'node:https'
import { isIP, type LookupFunction } from 'node:net'
import { pipeline, type Readable, type Transform } from 'node:stream'
import { createBrotliDecompress, createGunzip, createInflate } from 'node:zlib'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import { isSameSite } from './site-names.ts'

export interface DownloadOptions {
  signal: AbortSignal
  /** How much of such a file is read. */
  mostBytes(file: Pick<Download, 'url' | 'contentType'>): number
  /** Which addresses may be connected to. */
  isAllowed(address: string): boolean
  /** Whether a page may lead on to another site. */
  mayBeLedTo(address: string): Promise<boolean>
}

export interface Download {
  /** After all redirects. */
  url: string
  status: number
  contentType: string
  bytes: Buffer
  isTruncated: boolean
}

const MAX_REDIRECTS = 5

/**
 * Every address is tested at the connection itself: a name may lead to this machine, and to another address each time
 * it is asked. Addresses that stand in the URL never get there, so they are tested before.
 */
export async function download(address: string, options: DownloadOptions): Promise<Download> {
  let url = address
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
    const response = await request(url, options)
    const { statusCode: status = 0, headers } = response
    try {
      if (status < 300 || status >= 400 || headers.location === undefined) {
        const file = { url, contentType: headers['content-type'] ?? '' }
        return { ...file, status, ...(await read(unpacked(response), options.mostBytes(file))) }
      }
      const next = URL.parse(headers.location, url)?.href ?? ''
      if (!isSameSite(url, next) && !(await options.mayBeLedTo(next))) {
        throw new ToolFailure(`This page leads to another site: ${next}. Fetch that if you need it.`)
      }
      url = next
    } finally {
      response.destroy()
    }
  }
  throw new ToolFailure('This page only leads to other ones')
}

async function request(address: string, { signal, isAllowed }: DownloadOptions): Promise<IncomingMessage> {
  const url = URL.parse(address)
  if (!url || !/^https?:$/.test(url.protocol)) throw new ToolFailure('Only http and https addresses can be fetched')
  const host = url.hostname.replace(/^\[|\]$/g, '')
  if (isIP(host) !== 0 && !isAllowed(host)) throw closedNetwork()

  const connectable: LookupFunction = (name, lookupOptions, callback) => {
    lookup(name, { ...lookupOptions, all: true }, (error, found) => {
      const allowed = error ? [] : found.filter((entry) => isAllowed(entry.address))
      if (error || allowed.length === 0) callback(error ?? closedNetwork(), [])
      else if (lookupOptions.all) callback(null, allowed)
      else callback(null, allowed[0]!.address, allowed[0]!.family)
    })
  }
  const headers = {
    'user-agent': 'Mozilla/5.0 (compatible; Quillstead)',
    accept: 'text/html, text/*;q=0.9, application/json;q=0.9, */*;q=0.5',
    'accept-encoding': 'gzip, deflate, br',
  }
  const { get } = url.protocol === 'https:' ? https : http
  const sent = get(url, { headers, signal, lookup: connectable, agent: false })
  const [response] = (await once(sent, 'response')) as [IncomingMessage]
  return response
}

function closedNetwork(): ToolFailure {
  return new ToolFailure('Addresses of this machine and of private networks can’t be fetched')
}

const DECODERS: ReadonlyMap<string | undefined, () => Transform> = new Map([
  ['gzip', createGunzip],
  ['deflate', createInflate],
  ['br', createBrotliDecompress],
])

/** As it comes, also where nobody has asked the server to pack it. */
export function unpacked(response: IncomingMessage): Readable {
  const decoder = DECODERS.get(response.headers['content-encoding'])?.()
  if (!decoder) return response
  // Whoever reads hears of a failure.
  return pipeline(response, decoder, () => {})
}

async function read(body: Readable, mostBytes: number): Promise<Pick<Download, 'bytes' | 'isTruncated'>> {
  const chunks: Buffer[] = []
  let length = 0
  for await (const chunk of body as AsyncIterable<Buffer>) {
    chunks.push(chunk)
    length += chunk.length
    if (length > mostBytes) break
  }
  return { bytes: Buffer.concat(chunks).subarray(0, mostBytes), isTruncated: length > mostBytes }
}
