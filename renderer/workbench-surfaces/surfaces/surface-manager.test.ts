import { beforeEach, expect, test, vi } from 'vitest'
import { putAwaySurface } from './put-away.ts'
import { decodeSurfaceState, SURFACE_STATE_KEY, SurfaceStatePersistence } from './stored-surface-state.ts'
import { createSurfaceDefinition, SurfaceDefinitionRegistry } from './surface-definitions.ts'
import { SURFACE_KINDS } from './surface-kinds.ts'
import { WorkbenchSurfaceManager } from './surface-manager.ts'
import type { SurfaceInput, SurfaceKind } from './surface-types.ts'

const WORKSPACE = { workspaceId: 'w', runtimeWorkspaceId: 'r', workspacePath: '/home/ann' }
const FILES: SurfaceInput = { kind: 'files', conversationId: 'c', ...WORKSPACE }
const diff = (resourceId: string, payload?: SurfaceInput['payload']): SurfaceInput => ({
  kind: 'diff',
  conversationId: 'c',
  resourceId,
  ...(payload && { payload }),
})

let stored: Map<string, string>
let manager: WorkbenchSurfaceManager
const storage = {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: vi.fn((key: string, text: string) => void stored.set(key, text)),
}
const warn = vi.fn()

function start(): WorkbenchSurfaceManager {
  const registry = new SurfaceDefinitionRegistry()
  for (const kind of Object.keys(SURFACE_KINDS)) registry.register(createSurfaceDefinition(kind as SurfaceKind))
  const persistence = new SurfaceStatePersistence(storage, { warn })
  return new WorkbenchSurfaceManager({ registry, persistence, clock: { now: () => 1 } })
}

beforeEach(() => {
  stored = new Map()
  manager = start()
  manager.activateConversation('c')
})

test('shows one panel at a time, and each as the user has left it', () => {
  manager.open(diff('a', { diff: 'x' }))
  manager.updateViewState({ zoom: 2 })
  manager.open(FILES)
  expect(manager.snapshot.suspended.map(({ kind }) => kind)).toEqual(['diff'])

  expect(manager.open(diff('a'))).toMatchObject({ input: { payload: { diff: 'x' } }, viewState: { zoom: 2 } })
  expect(manager.open(diff('b'))).toMatchObject({ viewState: { zoom: 1, navigation: ['b'] } })
  manager.navigate('c')
  expect([manager.back(), manager.back()]).toEqual(['b', undefined])

  manager.activateConversation('other')
  expect(manager.snapshot.active).toBeUndefined()
  manager.activateConversation('c')
  expect(manager.restore('files')).toMatchObject({ lifecycle: 'active' })
})

test('opens nothing by itself that the user has put away, also after a restart', () => {
  const reveal = (intentId: string) => manager.reveal(diff(intentId), { intentId, scopeId: 'run' })
  expect(reveal('1')).toBeDefined()
  expect(reveal('1')).toBeUndefined()
  manager.collapse({ reason: 'system' })
  expect(reveal('2')).toBeDefined()
  manager.collapse()
  expect(reveal('3')).toBeUndefined()
  manager = start()
  expect(reveal('4')).toBeUndefined()
  expect(() => reveal(' ')).toThrow('stable intent')
})

test('what the user has opened, or works in, stays when others open by themselves', () => {
  let wishes = 0
  const reveal = (input: SurfaceInput) => manager.reveal(input, { intentId: `${(wishes += 1)}`, scopeId: 'run' })?.kind
  expect([reveal(diff('a')), reveal(FILES)]).toEqual(['diff', 'files'])
  manager.keep()
  expect([reveal(diff('a')), reveal(FILES)]).toEqual([undefined, 'files'])
  manager.open(diff('a'))
  expect([reveal(FILES), reveal(diff('b')), reveal(diff('a'))]).toEqual([undefined, undefined, 'diff'])
  expect(manager.snapshot.active?.input.resourceId).toBe('a')
  manager.collapse({ reason: 'system' })
  expect(reveal(FILES)).toBe('files')
})

test('asks before unsaved work is lost, and lets a failed panel be put away', () => {
  const events = vi.fn()
  manager.subscribeEvents(events)
  manager.open(FILES)
  manager.markDirty(true)
  expect(manager.close().status).toBe('requires-confirmation')
  expect(manager.close({ discardDirty: true }).status).toBe('closed')
  expect(events).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ type: 'closed', reason: 'user' }))

  manager.open(FILES)
  manager.fail(new Error('Broken'))
  expect(manager.snapshot.active).toMatchObject({ lifecycle: 'error', error: 'Broken' })
  expect(() => manager.collapse()).toThrow('Invalid Surface transition: error -> suspend')
  manager.retry()
  expect(manager.snapshot.active).toMatchObject({ lifecycle: 'active' })
  manager.fail('')
  putAwaySurface(manager)
  expect(manager.snapshot).toMatchObject({ suspended: [] })
})

test.each<[SurfaceInput, string]>([
  [{ kind: 'files', conversationId: 'c', workspaceId: 'w', workspacePath: '/' }, 'Invalid input'],
  [{ kind: 'image', conversationId: 'c' }, 'Invalid input'],
  [{ kind: 'computer', conversationId: 'c' }, 'computer requires capabilities: computer.control'],
  [{ kind: 'diff', conversationId: '' }, 'Surface requires a conversationId'],
])('refuses what it could not show: %o', (input, reason) => {
  expect(() => manager.open(input)).toThrow(reason)
  expect(manager.snapshot.active).toBeUndefined()
})

test('keeps widths within reason, and stores nothing that is over with the page', () => {
  manager.setWidth('diff', 12.6)
  manager.setWidth('files', 2500)
  const widths = (['diff', 'files', 'files-preview', 'terminal'] as const).map((kind) => manager.width(kind))
  expect(widths).toEqual([280, 2048, 720, 560])
  manager.open({ kind: 'browser', conversationId: 'c', requestedUrl: 'https://a.test', payload: { title: 'A' } })
  const text = stored.get(SURFACE_STATE_KEY)!
  expect(text).toContain('"kind":"browser"')
  expect(text).not.toMatch(/requestedUrl|payload|activeId/)
})

test('tells its listeners also when there is no room to store anything', () => {
  const listener = vi.fn()
  manager.subscribe(listener)
  storage.setItem.mockImplementationOnce(fail).mockImplementationOnce(fail)
  manager.open(FILES)
  expect(listener.mock.lastCall![0]).toMatchObject({ active: { kind: 'files' } })
  expect(warn).toHaveBeenCalledOnce()
})

test('takes over what another window has changed', () => {
  const other = start()
  other.open({ ...FILES, conversationId: 'd' })
  other.setWidth('terminal', 900)
  manager.setWidth('diff', 500)
  manager.readAgain()
  expect(manager.width('diff')).toBe(500)

  other.setWidth('terminal', 901)
  other.setWidth('diff', 700)
  manager.readAgain()
  expect([manager.width('terminal'), manager.width('diff')]).toEqual([901, 500])
})

test('reads what it can use of a stored state', () => {
  const instance = {
    id: 'c::files',
    kind: 'files',
    conversationId: 'c',
    input: FILES,
    viewState: { zoom: 'large' },
    lifecycle: 'active',
  }
  const artifact = { ...instance, id: 'c::artifact', kind: 'artifact', input: { ...FILES, kind: 'artifact' } }
  const autoReveal = { consumedIntentIds: ['a', ' a ', 4, 'b'], activations: [{ surfaceId: 'gone' }] }
  const state = {
    schemaVersion: 1,
    sessions: [{ conversationId: 'c', instances: [instance, artifact, null], autoReveal }, 'nonsense'],
    widths: { artifact: 700, diff: '640', constructor: 3 },
  }
  expect(decodeSurfaceState(state)).toEqual({
    schemaVersion: 1,
    sessions: [
      {
        conversationId: 'c',
        instances: [{ ...instance, lifecycle: 'suspended', viewState: { navigation: [], zoom: 1 } }],
        autoReveal: { consumedIntentIds: ['a', 'b'], dismissedScopeIds: [], activations: [] },
      },
    ],
    widths: { 'files-preview': 700 },
  })
  expect(decodeSurfaceState({ ...state, schemaVersion: '1' })).toMatchObject({ sessions: [], widths: {} })
})

function fail(): never {
  throw new Error('Full')
}
