import { StringDecoder } from 'node:string_decoder'
import { ESCAPE_SEQUENCE, OPEN_SEQUENCE } from '../../terminals/escape-sequences.ts'

/** Makes of what a terminal prints, piece by piece, what somebody would read there line by line. */
export function createPlainText(): (bytes: Uint8Array) => string {
  const decoder = new StringDecoder()
  let rest = ''
  let isLineBegun = false
  return (bytes) => {
    const text = rest + decoder.write(bytes)
    const whole = text.replace(OPEN_SEQUENCE, '').replace(/\r$/, '')
    rest = text.slice(whole.length)
    const printed = whole.replaceAll(ESCAPE_SEQUENCE, spoken)
    // What it overwrites has been told already.
    const lineEnd = isLineBegun && /^\r+[^\r\n]/.test(printed) ? '\n' : ''
    const plain = lineEnd + withoutOverwritten(printed).replaceAll(CONTROL, '')
    if (plain !== '') isLineBegun = !plain.endsWith('\n')
    return plain
  }
}

/** Whoever goes to another place on the screen writes something else there. */
function spoken(sequence: string): string {
  return sequence.startsWith('\x1b[') && sequence.endsWith('H') ? '\n' : ''
}

/** A progress bar writes the same line again and again, and a shell the command that is being typed. */
function withoutOverwritten(text: string): string {
  // Looked for where a line begins only: a line may be very long.
  let plain = text.replaceAll(/\r+\n/g, '\n').replaceAll(/(?<![^\n])[^\n]*\r/g, '')
  for (let before = ''; before !== plain;) {
    before = plain
    plain = plain.replaceAll(/[^\n\b][\b]/g, '')
  }
  return plain
}

// oxlint-disable-next-line no-control-regex
const CONTROL = /[\0-\b\v-\x1f\x7f]/g
