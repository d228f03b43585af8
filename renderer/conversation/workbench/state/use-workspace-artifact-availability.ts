import { computed, onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import { fileNameOfPath, normalizePathSlashes } from '../../../artifacts/model/artifact-paths.ts'
import { isDesktopClient } from '../../../shell/bridge/desktop-bridge.ts'
import { getWorkspaceFileNode } from '../../../workspace-files/desktop-workspace-client.ts'
import { watchWorkspaceDirectoryChanges } from '../../../workspace-files/workspace-directory-watch.ts'
import type { ConversationEntry, ConversationEntryArtifact } from '../../domain/entry.ts'
import { StableResults } from '../../domain/stable-results.ts'
import { workspacePathOf } from './workspace-sources.ts'

export interface WorkspaceArtifactInputs {
  /** Empty while the conversation has no folder. */
  workspacePath: Readonly<Ref<string>>
  entries: Readonly<Ref<readonly ConversationEntry[]>>
}

type Availability = ConversationEntryArtifact['availability']

const MAX_PARALLEL_LOOKUPS = 4
const CHECK_AGAIN_AFTER_MS = 120

/** Follows which of the files that a conversation speaks of are still there. */
export function useConversationWorkspaceArtifactAvailability({ workspacePath, entries }: WorkspaceArtifactInputs) {
  /** By their paths in the workspace. Of others nobody knows. */
  const known = shallowRef<ReadonlyMap<string, Availability>>(new Map())
  /** The newest look at each path. What an older one has seen doesn't count. */
  const looks = new Map<string, symbol>()
  const changed = new Set<string>()
  let timer: ReturnType<typeof setTimeout> | undefined

  const referenced = computed<readonly string[]>((before) => {
    const delivering = entries.value.filter(({ artifacts }) => artifacts.length > 0)
    const sources = delivering.flatMap(({ artifacts }) => artifacts.map(({ source }) => source))
    const paths = sources.flatMap((source) => workspacePathOf(source, workspacePath.value) ?? [])
    const now = [...new Set(paths)].toSorted()
    return before?.length === now.length && now.every((path, index) => path === before[index]) ? before : now
  })
  /** Only folders that somebody speaks of are worth a watch. */
  const watchedRoot = computed(() => (isDesktopClient() && referenced.value.length > 0 ? workspacePath.value : ''))

  watch(
    [workspacePath, referenced],
    ([root, paths], [formerRoot]) => {
      if (root !== formerRoot) forget()
      void check(paths)
    },
    { immediate: true },
  )
  watch(
    watchedRoot,
    (root, _before, onCleanup) => {
      if (!root) return
      const watching = watchWorkspaceDirectoryChanges(root, ({ name }) => {
        // Once no more folders can be watched, the shell names the whole one from time to time.
        const isWhole = name === fileNameOfPath(root)
        checkSoon(isWhole ? '' : normalizePathSlashes(name))
      })
      // Without a watch, what was seen last stays.
      watching.catch(() => {})
      onCleanup(() => void watching.then((started) => started.stop()).catch(() => {}))
    },
    { immediate: true },
  )
  onScopeDispose(forget)

  function forget(): void {
    clearTimeout(timer)
    changed.clear()
    looks.clear()
    known.value = new Map()
  }

  /** Without a place, anything may have changed. */
  function checkSoon(place: string): void {
    for (const path of referenced.value) {
      if (!place || path === place || path.startsWith(`${place}/`)) changed.add(path)
    }
    if (changed.size === 0) return
    clearTimeout(timer)
    timer = setTimeout(() => {
      void check([...changed])
      changed.clear()
    }, CHECK_AGAIN_AFTER_MS)
  }

  /** Never rejects. */
  async function check(paths: readonly string[]): Promise<void> {
    const root = workspacePath.value
    if (!isDesktopClient() || !root || paths.length === 0) return
    const look = Symbol('look')
    for (const path of paths) looks.set(path, look)
    const found = new Map<string, Availability>()
    const waiting = paths.values()
    const lookUp = async () => {
      for (const path of waiting) {
        const node = await getWorkspaceFileNode({ workspacePath: root, path }).catch(() => undefined)
        if (node) found.set(path, node.missing || node.availability === 'missing' ? 'missing' : 'available')
      }
    }
    await Promise.all(Array.from({ length: MAX_PARALLEL_LOOKUPS }, lookUp))
    const news = [...found].filter(([path, state]) => looks.get(path) === look && known.value.get(path) !== state)
    if (news.length > 0) known.value = new Map([...known.value, ...news])
  }

  function availabilityFor(source: string | undefined, availability: Availability): Availability {
    const path = workspacePathOf(source, workspacePath.value)
    return (path !== undefined && known.value.get(path)) || availability
  }

  return {
    /** With the availability of their artifacts. What hasn't changed is the same as before. */
    entries: computed(() => {
      if (known.value.size === 0) return entries.value
      const applied = entries.value.map((entry) => withAvailability(entry, availabilityFor))
      return applied.every((entry, index) => entry === entries.value[index]) ? entries.value : applied
    }),
    availabilityFor,
  }
}

const applied = new StableResults<ConversationEntry, ConversationEntry>()

function withAvailability(
  entry: ConversationEntry,
  availabilityFor: (source: string | undefined, availability: Availability) => Availability,
): ConversationEntry {
  const { artifacts } = entry
  if (artifacts.length === 0) return entry
  const now = artifacts.map(({ source, availability }) => availabilityFor(source, availability))
  if (artifacts.every(({ availability }, index) => availability === now[index])) return entry
  return applied.of(entry, now, () => ({
    ...entry,
    artifacts: artifacts.map((artifact, index) => ({ ...artifact, availability: now[index]! })),
  }))
}
