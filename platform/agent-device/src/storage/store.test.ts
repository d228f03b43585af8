import { DatabaseSync } from 'node:sqlite'
import { beforeEach, expect, test, vi } from 'vitest'
import { createStore, type Store } from './store.ts'

const onEffectFailed = vi.fn()
let store: Store
beforeEach(() => {
  onEffectFailed.mockClear()
  store = createStore(new DatabaseSync(':memory:'), { onEffectFailed })
  store.run('CREATE TABLE note (text TEXT)')
})

const write = (text: string) => void store.run('INSERT INTO note VALUES (?)', text)
const texts = (): string[] => store.all<{ text: string }>('SELECT text FROM note').map(({ text }) => text)

test('a failed part takes back the whole, even if somebody catches it, and nobody hears of any of it', () => {
  const heard = vi.fn()
  const attempt = (): void =>
    store.transaction(() => {
      write('a')
      store.afterCommit(heard)
      expect(() =>
        store.transaction(() => {
          write('b')
          throw new Error('no')
        }),
      ).toThrow('no')
    })
  expect(attempt).toThrow('A part of the transaction has failed')
  expect(texts()).toEqual([])
  store.transaction(() => write('c'))
  expect(texts()).toEqual(['c'])
  expect(heard).not.toHaveBeenCalled()
})

test('whoever hears of a commit may write at once, and does not disturb the others', () => {
  const heard: string[] = []
  store.transaction(() => {
    write('a')
    store.afterCommit(() => {
      store.transaction(() => write('b'))
      throw new Error('no')
    })
    store.afterCommit(() => heard.push(...texts()))
  })
  expect(heard).toEqual(['a', 'b'])
  expect(onEffectFailed).toHaveBeenCalledOnce()
})
