import type { ByteSink } from '../hosted/ports.ts'

/** More than that isn't shown. */
export const MAX_TEXT_FILE_BYTES = 1024 * 1024

/** The text of a file, which `download` writes into the sink. Null when it holds none. */
export async function readTextFile(
  byteLength: bigint,
  download: (sink: ByteSink) => Promise<void>,
): Promise<string | null> {
  const buffer = new Uint8Array(Number(byteLength))
  let text: string | null = null
  const sink: ByteSink = {
    async write(offset, bytes) {
      buffer.set(bytes, Number(offset))
    },
    async commit() {
      text = decode(buffer)
    },
    async abort() {},
  }
  try {
    await download(sink)
    return text
  } finally {
    buffer.fill(0)
  }
}

/** The mark at the beginning stays, or it would be lost with the next save. */
function decode(bytes: Uint8Array): string | null {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch {
    return null
  }
}
