import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { environmentWithoutQuestions } from './other-programs.ts'

test('websites open although there is no room for the program that answers for them', async () => {
  const complain = vi.fn()
  const env = { PATH: '/bin' }
  // No folder can be made below a file.
  expect(await environmentWithoutQuestions(join(import.meta.filename, 'programs'), env, complain)).toBe(env)
  expect(complain).toHaveBeenCalledOnce()
})
