import { beforeEach, expect, test, vi } from 'vitest'
import { createAppPreferencesStore, DEFAULT_APP_PREFERENCES } from './app-preferences.ts'
import { migrateLegacyStorageKeys } from './key-migration.ts'

const CURRENT = 'quillstead-app-preferences-v1'

beforeEach(() => localStorage.clear())

test('the first start takes over what earlier releases stored, once', () => {
  localStorage.setItem('TAVEL-theme', 'dark')
  localStorage.setItem('tavel-desktop-settings', '{"sidebarMode":"compact"}')
  localStorage.setItem('quillstead-desktop-settings', '{"sidebarMode":"expanded"}')
  expect(migrateLegacyStorageKeys(localStorage)).toEqual({ copied: 1, removed: 2, skipped: 0 })

  const store = createAppPreferencesStore(localStorage)
  const listener = vi.fn()
  store.subscribe(listener)
  const taken = { schemaVersion: 1, sidebar: 'expanded', theme: 'night' }
  expect(store.load()).toEqual(taken)
  expect(store.load()).toEqual(taken)
  expect(listener.mock.calls).toEqual([[taken]])
})

test('a record is never worse than the defaults', () => {
  const store = createAppPreferencesStore(localStorage)
  for (const [stored, expected] of [
    ['{"sidebar":"wide","theme":"night"}', { ...DEFAULT_APP_PREFERENCES, theme: 'night' }],
    ['{"theme":', DEFAULT_APP_PREFERENCES],
    ['7', DEFAULT_APP_PREFERENCES],
  ] as const) {
    localStorage.setItem(CURRENT, stored)
    expect(store.load()).toEqual(expected)
  }
  const refuse = () => {
    throw new DOMException('denied', 'SecurityError')
  }
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  expect(createAppPreferencesStore({ getItem: () => null, setItem: refuse }).load()).toEqual(DEFAULT_APP_PREFERENCES)
  expect(createAppPreferencesStore({ getItem: refuse, setItem: refuse }).load()).toEqual(DEFAULT_APP_PREFERENCES)
})

test('one entry that can’t be moved stays, and the others move', () => {
  const entries = new Map([
    ['tavel-a', '1'],
    ['tavel-b', '2'],
  ])
  const storage: Storage = {
    length: 2,
    key: (index) => [...entries.keys()][index] ?? null,
    getItem: (key) => entries.get(key) ?? null,
    setItem(key, value) {
      if (key === 'quillstead-a') throw new DOMException('full', 'QuotaExceededError')
      entries.set(key, value)
    },
    removeItem: (key) => void entries.delete(key),
    clear: () => entries.clear(),
  }
  expect(migrateLegacyStorageKeys(storage)).toEqual({ copied: 1, removed: 1, skipped: 1 })
  expect([...entries.keys()]).toEqual(['tavel-a', 'quillstead-b'])
})

test('what another window saves is heard here too', () => {
  const store = createAppPreferencesStore(localStorage)
  const listener = vi.fn()
  const stop = store.subscribe(listener)
  const saved = { ...DEFAULT_APP_PREFERENCES, theme: 'sand' }
  localStorage.setItem(CURRENT, JSON.stringify(saved))
  for (const key of ['another-record', CURRENT]) window.dispatchEvent(new StorageEvent('storage', { key }))
  stop()
  window.dispatchEvent(new StorageEvent('storage', { key: CURRENT }))
  expect(listener.mock.calls).toEqual([[saved]])
})
