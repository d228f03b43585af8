/*
 * Checks which stretch of a long terminal output `findScrolledOut` leaves out and which colours
 * stand in for it. Each test sends a text through `drawn`, which applies the cut, and then looks
 * at what remains.
 */
import { expect, test } from 'vitest'
import { findScrolledOut, TERMINAL_SCROLLBACK } from './scrolled-out.ts'

const MANY = 2 * TERMINAL_SCROLLBACK
const lines = (count: number, text = 'y') => `${text}\r\n`.repeat(count)

/** What is drawn of it. */
function drawn(text: string): string {
  // Offsets count bytes, not characters, so the cut is made in the buffer before it becomes text
  // again.
  const output = Buffer.from(text)
  const { start, end, colours } = findScrolledOut(output)
  return Buffer.concat([output.subarray(0, start), colours, output.subarray(end)]).toString()
}

test('of a flood as many lines are drawn as the terminal keeps', () => {
  const rest = drawn(`${lines(MANY)}^C\r\n你好 $ `)
  expect(rest).toMatch(/^(y\r\n)+\^C\r\n你好 \$ $/)
  // The first line stays, and so do 11,000 line breaks after the cut, which makes 11,002 pieces.
  expect(rest.split('\n').length).toBeGreaterThan(TERMINAL_SCROLLBACK + 1000)
  expect(rest.split('\n').length).toBeLessThan(TERMINAL_SCROLLBACK + 1010)
})

test('the rest has the colours that it would have had', () => {
  const [red, bold, plain] = ['\x1b[31m', '\x1b[1m', '\x1b[0m']
  const rest = drawn(`first\r\n${lines(9, `${red}\x1b[Ky${plain}`)}${bold}${red}${lines(MANY)}$ `)
  // Red moves behind bold because its last use decides; the sequence that clears a line is
  // dropped.
  expect(rest.startsWith(`first\r\n${plain}${bold}${red}y\r\n`)).toBe(true)
})

test.each([
  ['what is short', lines(TERMINAL_SCROLLBACK)],
  ['what has no lines', 'y'.repeat(9 * MANY)],
  ['half a title', `tle\x07${lines(1000)}`],
  ['a program that has the whole screen', `$ vi\r\n\x1b[?1049h${lines(MANY)}\x1b[?1049l$ `],
  ['half a sequence at the end', `${lines(1000)}\x1b[?10`],
])('%s is drawn whole', (_, text) => expect(drawn(text)).toBe(text))

test('sequences that are more than colours stay, with the lines before and after them', () => {
  const menu = `\x1b[?1049hMenu${lines(MANY)}\x1b[?1049l`
  const rest = drawn(`${lines(MANY)}${menu}${lines(MANY)}`)
  expect(rest.endsWith(`y\r\n${menu}${lines(MANY)}`)).toBe(true)
  // Before the menu 11,001 lines of three bytes stay, so it begins at 33,003.
  expect(rest.indexOf(menu)).toBeGreaterThan(3 * TERMINAL_SCROLLBACK)
  expect(rest.indexOf(menu)).toBeLessThan(3 * MANY)
})
