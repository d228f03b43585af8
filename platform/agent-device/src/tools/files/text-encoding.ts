import { MARK, type TextFile } from '../../files/text-file.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'

/** A text that takes the place of another one, in a form that whoever reads that file goes on understanding. */
export async function encodeLike(
  { text: former, encoding }: Pick<TextFile, 'text' | 'encoding'>,
  text: string,
  name: string,
): Promise<Uint8Array> {
  const isMarkMissing = former.startsWith(MARK) && !text.startsWith(MARK)
  return encode(isMarkMissing ? MARK + text : text, encoding, name)
}

/** The same for a text of which only parts have changed: all else keeps its very bytes. */
export async function encodeChanged(before: TextFile, text: string, name: string): Promise<Uint8Array> {
  const same = await encode(before.text, before.encoding, name).catch(() => null)
  if (same && before.bytes.equals(same)) return encodeLike(before, text, name)
  throw new ToolFailure(`${name} has signs that can’t be read, and would be lost. Change it by a command.`)
}

async function encode(text: string, encoding: string, name: string): Promise<Uint8Array> {
  if (encoding === 'utf-8') return Buffer.from(text)
  // Loaded for the first such file only.
  const { default: iconv } = await import('iconv-lite')
  const decoder = new TextDecoder(encoding, { ignoreBOM: true })
  const canHold = (part: string): boolean => decoder.decode(iconv.encode(part, encoding)) === part
  if (canHold(text)) return iconv.encode(text, encoding)
  const lost = [...new Set(text)].filter((sign) => !canHold(sign)).slice(0, MAX_NAMED)
  throw new ToolFailure(`${name} is written in ${encoding}, which has no ${lost.join(' ')}. Write it otherwise.`)
}

const MAX_NAMED = 20
