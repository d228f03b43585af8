import { StringDecoder } from 'node:string_decoder'

const BEGINNING = 8 * 1024
const END = 16 * 1024

/** Keeps how a long output began and how it ended, which is where most of it is to be learnt. */
export function createKeptOutput(): { add(bytes: Buffer): void; text(): string } {
  const decoder = new StringDecoder()
  let beginning = ''
  let end = ''
  let leftOut = 0

  return {
    add(bytes) {
      let text = decoder.write(bytes)
      const room = BEGINNING - beginning.length
      beginning += text.slice(0, room)
      text = text.slice(Math.max(0, room))
      end += text
      if (end.length > 2 * END) {
        leftOut += end.length - END
        end = end.slice(-END)
      }
    },
    text() {
      const surplus = Math.max(0, end.length - END)
      const missing = leftOut + surplus
      const gap = missing > 0 ? `\n[${missing} characters left out]\n` : ''
      return (beginning + gap + end.slice(surplus)).toWellFormed()
    },
  }
}
