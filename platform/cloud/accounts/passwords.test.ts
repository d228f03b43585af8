/*
 * Runs the password check with a wait that only records its milliseconds, so penalties show
 * without real delay.
 */
import { expect, it } from 'vitest'
import { createPasswords } from './passwords.ts'

it('makes further tries wait after five failures in a row, and forgets them after a right one', async () => {
  const waits: number[] = []
  const { seal, isRight } = createPasswords(async (ms) => waits.push(ms))
  const sealed = await seal('abc123')
  const guess = (password: string, email = 'ada@example.com') => isRight(email, password, sealed)
  for (let time = 0; time < 5; time++) expect(await guess('wrong1')).toBe(false)
  expect(await guess('abc123', 'bob@example.com')).toBe(true)
  expect(waits).toEqual([])
  // Five failures are on record, so even the right password waits once, then clears them.
  expect(await guess('abc123')).toBe(true)
  expect(waits).toEqual([5000])
  expect(await guess('abc123')).toBe(true)
  expect(waits).toEqual([5000])
})
