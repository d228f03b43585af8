/*
 * Checks that panel states are kept for the 32 keys used last and dropped when the login changes.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, test } from 'vitest'
import { useAuthStore } from '../shell/session/auth-store.ts'
import { useWorkspaceFilePanelState } from './workspace-file-panel-state.ts'

beforeEach(() => setActivePinia(createPinia()))

test('panels are remembered for one login, and only the last ones', () => {
  const auth = useAuthStore()
  auth.setAuth('token', { id: 'mara' }, null, '33333333-3333-4333-8333-333333333333')
  const panels = useWorkspaceFilePanelState()
  const panel = panels.get('0')
  panel.queries.workspace = 'roof'
  // With '0' these make 32, just the limit. Reading '0' afterwards makes it the newest.
  for (let key = 1; key < 32; key++) panels.get(String(key))
  expect(panels.get('0')).toBe(panel)
  // The keys 1 to 31 move behind '0', and 32 is one too many, so '0' goes.
  for (let key = 1; key <= 32; key++) panels.get(String(key))
  expect(panels.get('0')).not.toBe(panel)

  panels.get('0').tab = 'workspace'
  // The user is the same and only the login session differs; that alone clears the panels, at
  // once.
  auth.setAuth('token', { id: 'mara' }, null, '44444444-4444-4444-8444-444444444444')
  expect([panels.generation, panels.get('0').tab]).toEqual([1, 'outputs'])
})
