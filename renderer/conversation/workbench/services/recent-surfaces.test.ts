import { expect, test } from 'vitest'
import { createRecentWebsites } from '../../../workbench-surfaces/browsing/recent-websites.ts'
import { takeFormerWebsites } from './recent-surfaces.ts'

test('the websites of earlier releases come into the list once, however they were kept', () => {
  const site = (url: string, lastUsedAt: number) => ({ kind: 'website', sessionKey: 'c', url, lastUsedAt })
  const stored = new Map([
    [
      'conversation.recent-surfaces.v2',
      JSON.stringify([
        site('https://www.roof.example/slate', 1),
        site('https://roof.example', 2),
        site('https://accounts.google.com/login', 3),
        { kind: 'app', appName: 'Notes' },
        null,
      ]),
    ],
  ])
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
  }
  const websites = createRecentWebsites(storage)
  websites.merge(takeFormerWebsites(storage))
  expect(websites.list.value).toMatchObject([{ url: 'https://roof.example/', lastUsedAt: 2 }])
  expect(takeFormerWebsites(storage)).toEqual([])
  stored.set('conversation.recent-surfaces.v2', '{')
  expect(takeFormerWebsites(storage)).toEqual([])
  websites.dispose()
})
