import { beforeEach, expect, test, vi } from 'vitest'
import { createOutputWriter } from './output-writer.ts'

beforeEach(() => void vi.useFakeTimers())

function collect() {
  const frames: [string, boolean][] = []
  return { frames, writer: createOutputWriter((text, isFinal) => frames.push([text, isFinal])) }
}

test('the first text leaves at once, what follows is collected, and the end takes the rest along', () => {
  const { frames, writer } = collect()
  for (const text of ['a', 'b', 'c']) writer.write(text)
  expect(frames).toEqual([['a', false]])
  vi.advanceTimersByTime(50)
  expect(frames).toEqual([
    ['a', false],
    ['bc', false],
  ])
  vi.advanceTimersByTime(50)
  writer.write('d')
  writer.write('e')
  writer.end()
  writer.write('too late')
  vi.runAllTimers()
  expect(frames).toEqual([
    ['a', false],
    ['bc', false],
    ['d', false],
    ['e', true],
  ])
})

test('no frame ends within a character', () => {
  const { frames, writer } = collect()
  const [high, low] = '👋'.split('')
  writer.write(`a${high}`)
  writer.write(`${low}b`)
  writer.write(high!)
  writer.end()
  expect(frames).toEqual([
    ['a', false],
    ['👋b�', true],
  ])
})

test('an output without any text has no frame', () => {
  const { frames, writer } = collect()
  writer.end()
  expect(frames).toEqual([])
})

test('a frame that can not be written fails the next call', () => {
  const writer = createOutputWriter((text) => {
    if (text !== 'a') throw new Error('The disk is full')
  })
  writer.write('a')
  writer.write('b')
  vi.runAllTimers()
  expect(() => writer.write('c')).toThrow('The disk is full')
})
