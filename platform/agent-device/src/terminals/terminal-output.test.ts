import { expect, test } from 'vitest'
import { createTerminalOutput, MAX_CHUNK } from './terminal-output.ts'

test('somebody who comes late gets what was read letter by letter in few chunks, and goes on from there', () => {
  const output = createTerminalOutput()
  const letters = MAX_CHUNK + 10
  let cursor = 0
  for (let letter = 0; letter < letters; letter += 1) {
    output.add(Buffer.from('x'))
    cursor = output.after(cursor, 1).nextCursor
  }
  const { chunks, nextCursor } = output.after(0, Infinity)
  expect(chunks.map((chunk) => [chunk.cursor, chunk.data.length])).toEqual([
    [MAX_CHUNK, MAX_CHUNK],
    [letters, 10],
  ])
  expect([nextCursor, cursor]).toEqual([letters, letters])
  // In the middle of what was joined.
  expect(output.after(letters - 3, Infinity).chunks.map(({ data }) => data.length)).toEqual([3])
})

test('who draws a flood piece by piece gets its end, each byte once, and all that comes later', () => {
  const output = createTerminalOutput()
  const flood = Array.from({ length: 200_000 }, (_, line) => `${line}\r\n`).join('')
  output.add(Buffer.from(flood))
  const texts: string[] = []
  let cursor = 0
  for (const later of ['^C\r\n$ ', 'ls\r\n', '', '', '', '', '', '', '', '']) {
    output.add(Buffer.from(later))
    const { chunks, nextCursor, isBeginningGone } = output.toDraw(cursor, MAX_CHUNK)
    expect(isBeginningGone).toBe(false)
    texts.push(...chunks.map(({ data }) => Buffer.from(data).toString()))
    cursor = nextCursor
  }
  const [first, ...rest] = texts.join('').split('\r\n')
  expect(first).toBe('0')
  expect(`${flood}^C\r\n$ ls\r\n`.endsWith(`\r\n${rest.join('\r\n')}`)).toBe(true)
  expect(rest.length).toBeLessThan(12_000)
})
