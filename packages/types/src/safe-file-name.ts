import { utf8Length } from './utf8.ts'

/** Names under which this or any other computer keeps a file, whoever has chosen them. */

const MAX_BYTES = 240
/** Leaves room for what is added to a name. */
const MAX_MADE_BYTES = 180

const REFUSED = /[\p{C}\\/<>:"|?*]/u
const DEVICE = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i

export function isSafeFileName(name: string): boolean {
  return (
    name !== '' &&
    name === name.normalize('NFC').trim() &&
    utf8Length(name) <= MAX_BYTES &&
    !name.startsWith('.') &&
    !name.endsWith('.') &&
    !REFUSED.test(name) &&
    !DEVICE.test(name)
  )
}

/** Makes a name of any title, and of one that leaves nothing the replacement. */
export function toSafeFileName(title: string, replacement: string): string {
  const characters = title.normalize('NFC').replaceAll(new RegExp(REFUSED, 'gu'), '_')
  const name = trimEnd(cutToBytes(characters.replace(/^[.\s]+/, ''), MAX_MADE_BYTES)) || replacement
  return DEVICE.test(name) ? `file-${name}` : name
}

function trimEnd(name: string): string {
  return name.replace(/[.\s]+$/, '')
}

function cutToBytes(text: string, limit: number): string {
  let bytes = 0
  let end = 0
  for (const character of text) {
    bytes += utf8Length(character)
    if (bytes > limit) break
    end += character.length
  }
  return text.slice(0, end)
}
