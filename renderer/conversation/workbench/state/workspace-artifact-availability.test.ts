/*
 * These tests drive the availability tracking of conversation files against a fake disk and fake
 * timers. A test changes the sets in `disk`, calls `disk.tell` as the folder watch would, and runs
 * the timers, since a change is looked up only after a short delay. What comes out is then read
 * through `followed.entries`, both for its values and for whether objects keep their identity. A
 * separate table covers how a source turns into a path in the folder.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick, ref, shallowRef } from 'vue'
import { ArtifactId } from '../../domain/identifiers.ts'
import { anEntry } from '../../projections/entry.fixture.ts'
import { useConversationWorkspaceArtifactAvailability } from './use-workspace-artifact-availability.ts'
import { workspacePathOf } from './workspace-sources.ts'

/**
 * Vitest lifts the `vi.mock` calls above the imports, so the state that their factories use has to
 * be hoisted along with them.
 */
const disk = vi.hoisted(() => ({
  missing: new Set<string>(),
  renamed: new Map<string, string>(),
  tell: (_name: string) => {},
  stop: vi.fn(),
}))
// The rest of the real module stays. Without a desktop client there would be neither lookups nor a
// watch.
vi.mock(import('../../../shell/bridge/desktop-bridge.ts'), async (load) => ({
  ...(await load()),
  isDesktopClient: () => true,
}))
vi.mock('../../../workspace-files/desktop-workspace-client.ts', () => ({
  getWorkspaceFileNode: async ({ path }: { path: string }) =>
    disk.missing.has(path) ? { missing: true } : { relativePath: disk.renamed.get(path) ?? path },
}))
vi.mock('../../../workspace-files/workspace-directory-watch.ts', () => ({
  // Runs up to its return as soon as it is called, so `disk.tell` reaches the current watcher
  // without waiting for the promise.
  async watchWorkspaceDirectoryChanges(_root: string, onChange: (change: { name: string }) => void) {
    disk.tell = (name) => onChange({ name })
    return { stop: disk.stop }
  },
}))
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('files that have gone from the folder are missing in the conversation, until they come back', async () => {
  const file = (source: string) => ({
    id: ArtifactId(source),
    name: source,
    source,
    mediaType: 'text/plain',
    availability: 'available' as const,
  })
  // The web address has no path in the folder. It is never looked up, and keeps its stated
  // availability throughout.
  const [one, other] = [anEntry('a', { artifacts: [file('docs/a.txt'), file('https://b.example')] }), anEntry('b')]
  const entries = shallowRef([one, other])
  const workspacePath = ref('/home/ann')
  const scope = effectScope()
  const followed = scope.run(() => useConversationWorkspaceArtifactAvailability({ workspacePath, entries }))!
  const states = () => followed.entries.value[0]!.artifacts.map(({ availability }) => availability)
  await vi.runAllTimersAsync()
  // Nothing differs from what the entries say, so the very same array comes back.
  expect(followed.entries.value).toBe(entries.value)

  disk.missing.add('docs/a.txt')
  // The file has already gone, but a change in `other` touches no referenced path, so no lookup
  // starts and the old answer stays.
  disk.tell('other')
  await vi.runAllTimersAsync()
  expect(states()).toEqual(['available', 'available'])
  disk.tell('docs')
  await vi.runAllTimersAsync()
  expect(states()).toEqual(['missing', 'available'])
  // The folder itself is named when no more can be watched in it.
  disk.missing.clear()
  disk.tell('ann')
  await vi.runAllTimersAsync()
  expect(states()).toEqual(['available', 'available'])
  disk.missing.add('docs/a.txt')
  disk.tell('ann')
  await vi.runAllTimersAsync()
  // An entry without artifacts is passed through untouched, and the changed one stays the same
  // object when only the list around it grows.
  expect(followed.entries.value[1]).toBe(other)
  const missing = followed.entries.value[0]
  entries.value = [one, other, anEntry('c')]
  expect(followed.entries.value[0]).toBe(missing)

  disk.missing.clear()
  // Backslashes are normalized before the comparison, so this names `docs/a.txt`.
  disk.tell('docs\\a.txt')
  await vi.runAllTimersAsync()
  expect(states()).toEqual(['available', 'available'])

  disk.renamed.set('docs/a.txt', 'docs/b.txt')
  disk.tell('docs/a.txt')
  await vi.runAllTimersAsync()
  expect(followed.entries.value[0]!.artifacts[0]).toMatchObject({ name: 'b.txt', availability: 'available' })
  expect(followed.placeOf('/home/ann/docs/a.txt')).toBe('docs/b.txt')
  disk.missing.add('docs/a.txt')
  // The entry still says `docs/a.txt`. The change is matched by the remembered new place, and the
  // lookup then asks for the original path.
  disk.tell('docs/b.txt')
  await vi.runAllTimersAsync()
  expect(states()).toEqual(['missing', 'available'])

  // Emptying the path ends the watch by itself. The scope is stopped only afterwards, so the one
  // call to `stop` comes from here.
  workspacePath.value = ''
  await nextTick()
  await vi.runAllTimersAsync()
  expect(disk.stop).toHaveBeenCalledOnce()
  scope.stop()
})

// The root ends in a backslash, which is dropped: `C:/Work/docs/a.txt` loses `C:/Work/` and leaves
// `docs/a.txt`. Relative sources need no root, while absolute ones outside it and those with a
// scheme have no path.
test.each([
  ['./docs/a.txt', 'docs/a.txt'],
  ['C:\\Work\\docs\\a.txt', 'docs/a.txt'],
  ['c:/other/a.txt', undefined],
  ['file:///a.txt', undefined],
  ['data:image/png;base64,R0', undefined],
  ['', undefined],
])('%j lies at %j in the folder', (source, path) => {
  expect(workspacePathOf(source, 'C:\\Work\\')).toBe(path)
})
