/*
 * Downloads a file from a web address into memory, within a byte limit. Limit and address are
 * checked before anything is asked for. Then `reauthorize` has to succeed before the request and
 * again after the last byte, so a right lost during a long download yields no bytes. `readWithin`
 * counts what really arrives, as the announced length may be missing. `ensure` builds its
 * translated text only when a check has failed.
 */
import { translate } from '../../../shell/text/translate.ts'

export interface FileSourceOptions {
  signal: AbortSignal
  /** Rejects when the file may not be read any more. */
  reauthorize: () => Promise<unknown>
  maximumBytes?: number
  fetch?: typeof globalThis.fetch
}

const MAX_BYTES = 256 * 1024 * 1024

/** Reads a file that lies on the web. Whoever keeps it there doesn't learn who reads it. */
export async function readFileSourceUrl(
  address: string,
  { signal, reauthorize, maximumBytes = MAX_BYTES, fetch = globalThis.fetch }: FileSourceOptions,
): Promise<Uint8Array<ArrayBuffer>> {
  const isLimit = Number.isInteger(maximumBytes) && maximumBytes >= 0 && maximumBytes <= MAX_BYTES
  ensure(isLimit, () => translate('sharedProject.sourceRangeInvalid', {}, '文件读取范围无效'))
  const url = URL.parse(address)
  const isWeb = url && ['https:', 'http:'].includes(url.protocol) && !url.username && !url.password
  ensure(isWeb, () => translate('sharedProject.sourceAddressInvalid', {}, '文件来源链接无效'))
  signal.throwIfAborted()
  await reauthorize()
  signal.throwIfAborted()

  const reply = await fetch(url, { credentials: 'omit', referrerPolicy: 'no-referrer', signal })
  const stream = reply.body
  try {
    const { ok, status, headers } = reply
    ensure(ok, () => translate('sharedProject.sourceUnavailable', { status }, '文件来源暂时不可读取（{status}）'))
    const announced = headers.get('content-length')
    // No announcement is fine, since `readWithin` counts anyway. One that isn't plain digits, or
    // is above the limit, stops the download before its first piece is read.
    const fits = announced === null || (/^\d+$/.test(announced) && Number(announced) <= maximumBytes)
    ensure(fits, tooLarge)
    ensure(stream, () => translate('sharedProject.sourceEmpty', {}, '文件来源未返回内容流'))
    const bytes = await readWithin(stream, maximumBytes, signal)
    // The length of what is packed says nothing about what comes out.
    const isPlain = (headers.get('content-encoding') ?? 'identity') === 'identity'
    const isWhole = announced === null || !isPlain || Number(announced) === bytes.length
    ensure(isWhole, () => translate('sharedProject.sourceIncomplete', {}, '文件来源返回了不完整内容'))
    await reauthorize()
    signal.throwIfAborted()
    return bytes
  } catch (error) {
    // A check that fails before reading leaves the stream unlocked and unread, so it is cancelled
    // here. A failing cancel must not hide the first error.
    if (stream && !stream.locked) await stream.cancel().catch(() => {})
    throw error
  }
}

async function readWithin(
  stream: ReadableStream<Uint8Array>,
  maximumBytes: number,
  signal: AbortSignal,
): Promise<Uint8Array<ArrayBuffer>> {
  const pieces: Uint8Array<ArrayBuffer>[] = []
  let total = 0
  // Leaving the loop early cancels the stream.
  for await (const piece of stream as unknown as AsyncIterable<Uint8Array<ArrayBuffer>>) {
    signal.throwIfAborted()
    // Counted before the piece is kept: with a limit of 100, pieces of 60 and 50 make 110, and the
    // second is never stored.
    total += piece.length
    ensure(total <= maximumBytes, tooLarge)
    pieces.push(piece)
  }
  signal.throwIfAborted()
  return new Uint8Array(await new Blob(pieces).arrayBuffer())
}

function tooLarge(): string {
  return translate('sharedProject.sourceTooLarge', {}, '文件超过导出大小上限')
}

function ensure(condition: unknown, message: () => string): asserts condition {
  if (!condition) throw new Error(message())
}
