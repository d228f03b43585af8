import { isJsonObject } from '@quillstead/types/json-object'
import { AutomationProtocolError } from './automation-records.ts'

/** In bytes of UTF-8, of all texts of one automation. */
const MAX_TEXTS_BYTES = 262_144
export const MAX_OBJECTIVE_BYTES = 65_536
const MAX_LIST_TEXT_BYTES = 65_536
const MAX_LIST_ITEMS = 128

/** Takes texts in as long as there is room for them, and changes none. */
export class AutomationTextBudget {
  remaining = MAX_TEXTS_BYTES

  /** The maximum counts bytes as well as UTF-16 units. */
  text(value: unknown, maximum: number, allowsEmpty = false): string {
    if (typeof value !== 'string' || value.length > maximum || value.includes('\0') || !value.isWellFormed()) {
      throw new AutomationProtocolError('text')
    }
    const { length } = new TextEncoder().encode(value)
    if ((length === 0 && !allowsEmpty) || length > maximum || length > this.remaining) {
      throw new AutomationProtocolError('text')
    }
    this.remaining -= length
    return value
  }

  texts(value: unknown): string[] {
    if (!Array.isArray(value) || value.length > MAX_LIST_ITEMS) throw new AutomationProtocolError('list of texts')
    return value.map((item) => this.text(item, MAX_LIST_TEXT_BYTES, true))
  }

  objective(value: unknown): string {
    const bytes = bytesOf(value)
    if (bytes.length === 0 || bytes.length > this.remaining) throw new AutomationProtocolError('objective')
    let text: string
    try {
      text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
    } catch {
      throw new AutomationProtocolError('objective')
    }
    return this.text(text, MAX_OBJECTIVE_BYTES)
  }
}

/** Of bytes, of their list, or of what becomes of them in JSON. */
function bytesOf(value: unknown): Uint8Array<ArrayBuffer> {
  const list = isJsonObject(value) && value.type === 'Buffer' ? value.data : value
  const isList = list instanceof Uint8Array || Array.isArray(list)
  if (!isList || list.length > MAX_OBJECTIVE_BYTES) throw new AutomationProtocolError('objective')
  const isBytes = list instanceof Uint8Array || list.every((byte) => Number.isInteger(byte) && byte >= 0 && byte <= 255)
  if (!isBytes) throw new AutomationProtocolError('objective')
  return Uint8Array.from(list as Iterable<number>)
}
