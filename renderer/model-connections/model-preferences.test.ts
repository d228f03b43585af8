/*
 * Tests the preference store against a storage kept in a map, with a user that the tests can
 * switch. One store serves all tests, which works because it reads the storage anew at each call.
 * Several tests write raw JSON under the user's key, to show what the store makes of records that
 * it didn't write itself.
 */
import { beforeEach, expect, test } from 'vitest'
import { createModelPreferenceStore } from './model-preferences.ts'

const stored = new Map<string, string>()
/**
 * Answers null for a missing key, as the browser's storage does; the store parses that as an empty
 * record.
 */
const storage = {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, value: string) => void stored.set(key, value),
}
let user = 'ann'
const store = createModelPreferenceStore(storage, () => user)
const KEY = 'quillstead.model-preferences.ann'

beforeEach(() => {
  stored.clear()
  user = 'ann'
})

const selection = {
  schemaVersion: 1,
  expectedRouteKind: 'device_direct',
  connectionId: 'builtin:halden',
  providerId: 'halden',
  modelId: 'a',
} as const

test('a default is replaced only by those who know it', () => {
  expect(store.default()).toEqual({ revision: 0 })
  // The selection names model 'a', which matches ' a ' only after trimming. The blank effort is
  // dropped, not stored.
  const wanted = { model: ' a ', modelSelection: selection, reasoningEffort: '  ', permission: 'full_access' } as const
  const preference = { model: 'a', modelSelection: selection, permission: 'full_access' }
  expect(store.setDefault(wanted, 0)).toEqual({ preference, revision: 1 })
  // 0 is out of date after the first change. The text '1' is refused as well, because revisions
  // are compared strictly.
  for (const revision of [0, '1' as unknown as number]) {
    expect(() => store.setDefault({ model: 'b' }, revision)).toThrow(
      expect.objectContaining({ code: 'MODEL_PREFERENCE_CONFLICT' }),
    )
  }
  expect(store.default()).toEqual({ preference, revision: 1 })
})

test('a conversation has its own preference, and another user none of it', () => {
  // Ids that are also names on every object's prototype must work as plain keys. 'toString', which
  // was never stored, must not find the inherited method.
  for (const id of ['__proto__', ' 7 ', 'constructor']) store.setConversation(id, { model: `model of ${id.trim()}` })
  expect(store.conversation('__proto__')).toEqual({ model: 'model of __proto__' })
  expect(store.conversation('7')).toEqual({ model: 'model of 7' })
  expect(store.conversation('toString')).toBeUndefined()
  // Conversations share the record with the default, but storing them leaves its revision alone.
  expect(store.default()).toEqual({ revision: 0 })
  user = 'bea'
  expect(store.conversation('7')).toBeUndefined()
})

test.each([
  ['{', 'no JSON'],
  ['[]', 'a list'],
  ['{"schemaVersion":2,"revision":4,"default":{"model":"a"}}', 'of a later version'],
])('a stored record that can not be read is an empty one: %s', (json) => {
  stored.set(KEY, json)
  expect(store.default()).toEqual({ revision: 0 })
  // Revision 0 is accepted even over the stored record that says 4, because a record of another
  // version counts as empty, its revision included.
  store.setDefault({ model: 'b' }, 0)
  expect(store.default()).toEqual({ preference: { model: 'b' }, revision: 1 })
})

test('what is damaged in a record counts as absent, and is gone after the next change', () => {
  const conversations = {
    good: { model: 'a', updatedAt: 5, note: 'unknown' },
    undated: { model: 'a' },
    old: { model: 'a', updatedAt: 0 },
    other: { model: 'b', modelSelection: selection, updatedAt: 5 },
  }
  const damaged = { schemaVersion: 1, revision: 3, default: { model: 'a', modelSelection: {} }, conversations }
  stored.set(KEY, JSON.stringify(damaged))
  // The default is lost with its damaged selection, but the revision 3 still counts, and the next
  // change must name it.
  expect(store.default()).toEqual({ revision: 3 })
  // Only `good` survives: `undated` has no time, the time of `old` isn't above 0, and the
  // selection of `other` names 'a' while its model is 'b'.
  expect(Object.keys(conversations).map((id) => store.conversation(id))).toEqual([
    { model: 'a' },
    undefined,
    undefined,
    undefined,
  ])
  store.setDefault({ model: 'b' }, 3)
  expect(JSON.parse(stored.get(KEY)!)).toEqual({
    schemaVersion: 1,
    revision: 4,
    default: { model: 'b' },
    conversations: { good: { model: 'a', updatedAt: 5 } },
  })
})

test('the latest 2000 conversations are remembered', () => {
  const ids = Array.from({ length: 2500 }, (_, index) => `c${index}`)
  const conversations = Object.fromEntries(ids.map((id, index) => [id, { model: 'a', updatedAt: index + 1 }]))
  stored.set(KEY, JSON.stringify({ schemaVersion: 1, revision: 0, conversations }))
  store.setConversation('new', { model: 'b' })
  // The new conversation takes one of the 2000 places, which leaves 1999 for the latest others:
  // c2499 down to c501. So c500 is the first to go.
  expect(['new', 'c2499', 'c501', 'c500'].map((id) => store.conversation(id)?.model)).toEqual([
    'b',
    'a',
    'a',
    undefined,
  ])
})
