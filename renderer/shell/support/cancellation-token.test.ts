import { expect, test } from 'vitest'
import { CancellationToken } from './cancellation-token.ts'

test('a token cancels once and tells everybody who listens, also the late', () => {
  const heard: string[] = []
  const token = new CancellationToken()
  const first = () => heard.push('first')
  token.subscribe(first)
  token.subscribe(first)
  token.subscribe(() => heard.push('left'))()
  token.subscribe(() => {
    heard.push(`second, ${token.cancelled}`)
    token.cancel()
  })
  token.cancel()
  token.cancel()
  token.subscribe(() => heard.push('late'))
  expect(heard).toEqual(['first', 'second, true', 'late'])
})
