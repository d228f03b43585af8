/*
 * Checks which window the manager prefers, whom its broadcasts reach and when it reports the last
 * close, with windows of an in-memory host. Each test starts from a fresh manager, whose open
 * helper creates a window and registers it at once.
 */
import { expect, test } from 'vitest'
import { createMemoryHost } from '../../platform/memory-host/memory-host.ts'
import { createQuillsteadWindowManager, focusQuillsteadWindow } from './window-manager.ts'

function createManager() {
  const host = createMemoryHost()
  const seen = { lastWindowClosed: 0 }
  const manager = createQuillsteadWindowManager({ onLastWindowClosed: () => void seen.lastWindowClosed++ })
  const options = { width: 800, height: 600, title: '', backgroundColor: '#fff', pageScript: '' }
  const open = () =>
    manager.register(host.windows.create({ ...options, spellcheck: true, backgroundThrottling: false }))
  return { manager, open, seen }
}

test('the preferred window is the focused one, then the primary, then the oldest', () => {
  const { manager, open, seen } = createManager()
  const [first, second, third] = [open(), open(), open()]
  // The window opened last has the focus, which outranks the primary. The first stays primary,
  // because a later registration takes over only on request or when no live primary is left.
  expect(manager.getPreferred()).toBe(third)
  expect(manager.getPrimary()).toBe(first)
  third.blur()
  expect(manager.getPreferred()).toBe(first)

  // Registering a known window again only moves the primary; it stays one entry with one closed
  // listener.
  manager.register(third, { primary: true })
  expect(manager.getPreferred()).toBe(third)
  third.close()
  // When the primary closes, the oldest remaining window takes its place.
  expect(manager.getPrimary()).toBe(first)
  expect(manager.list()).toEqual([first, second])

  first.close()
  // The second window is still open, so the callback has to wait for its close.
  expect(seen.lastWindowClosed).toBe(0)
  second.close()
  expect(seen.lastWindowClosed).toBe(1)
  expect(manager.getPrimary()).toBeNull()
  expect(manager.focusPreferred()).toBe(false)
  expect(manager.broadcast('startup-progress', {})).toBe(0)
  expect(() => manager.register(first)).toThrow('Quillstead window manager requires a live window')
})

test('a broadcast reaches every page under the name of its event', () => {
  const { manager, open } = createManager()
  const windows = [open(), open()]
  expect(manager.broadcast('app-update', { checking: true })).toBe(2)
  for (const { page } of windows) {
    expect(page.sent).toEqual([{ channel: 'quillstead:event:app-update', payload: { checking: true } }])
  }
})

test('focusing brings back a minimised and a hidden window', () => {
  const window = createManager().open()
  window.minimize()
  expect(focusQuillsteadWindow(window)).toBe(true)
  expect(window.isMinimized()).toBe(false)
  window.hide()
  expect(focusQuillsteadWindow(window)).toBe(true)
  expect([window.isVisible(), window.isFocused()]).toEqual([true, true])
})
