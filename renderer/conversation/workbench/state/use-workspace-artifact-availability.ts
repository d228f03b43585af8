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

interface KnownFile {
  availability: Availability
  /** Its path in the workspace, once the user has given it another name. */
  movedTo?: string
}

const MAX_PARALLEL_LOOKUPS = 4
const CHECK_AGAIN_AFTER_MS = 120

/** Follows which of the files that a conversation speaks of are still there. */
export function useConversationWorkspaceArtifactAvailability({ workspacePath, entries }: WorkspaceArtifactInputs) {
  /** By their paths in the workspace. Of others nobody knows. */
  const known = shallowRef<ReadonlyMap<string, KnownFile>>(new Map())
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
    const isIn = (path: string) => !place || path === place || path.startsWith(`${place}/`)
    for (const path of referenced.value) {
      if (isIn(path) || isIn(known.value.get(path)?.movedTo ?? path)) changed.add(path)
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
    const found = new Map<string, KnownFile>()
    const waiting = paths.values()
    const lookUp = async () => {
      for (const path of waiting) {
        const node = await getWorkspaceFileNode({ workspacePath: root, path }).catch(() => undefined)
        if (!node) continue
        const isMissing = node.missing || node.availability === 'missing'
        const movedTo = !isMissing && node.relativePath !== path ? node.relativePath : undefined
        found.set(path, { availability: isMissing ? 'missing' : 'available', ...(movedTo && { movedTo }) })
      }
    }
    await Promise.all(Array.from({ length: MAX_PARALLEL_LOOKUPS }, lookUp))
    const news = [...found].filter(([path, file]) => looks.get(path) === look && !isSame(known.value.get(path), file))
    if (news.length > 0) known.value = new Map([...known.value, ...news])
  }

  function knownFile(source: string | undefined): KnownFile | undefined {
    const path = workspacePathOf(source, workspacePath.value)
    return path === undefined ? undefined : known.value.get(path)
  }

  const availabilityFor = (source: string | undefined, availability: Availability) =>
    knownFile(source)?.availability ?? availability
  const placeOf = <Source extends string | undefined>(source: Source): Source | string =>
    knownFile(source)?.movedTo ?? source

  return {
    /** With the availability and the present names of their artifacts. What hasn't changed is the same as before. */
    entries: computed(() => {
      if (known.value.size === 0) return entries.value
      const applied = entries.value.map((entry) => withPresentFiles(entry, knownFile))
      return applied.every((entry, index) => entry === entries.value[index]) ? entries.value : applied
    }),
    availabilityFor,
    /** Where a file lies now: the same source, unless the user has given it another name. */
    placeOf,
  }
}

function isSame(one: KnownFile | undefined, other: KnownFile): boolean {
  return one?.availability === other.availability && one.movedTo === other.movedTo
}

const applied = new StableResults<ConversationEntry, ConversationEntry>()

function withPresentFiles(
  entry: ConversationEntry,
  knownFile: (source: string | undefined) => KnownFile | undefined,
): ConversationEntry {
  const { artifacts } = entry
  if (artifacts.length === 0) return entry
  const now = artifacts.map((artifact) => {
    const { availability = artifact.availability, movedTo } = knownFile(artifact.source) ?? {}
    return { availability, name: movedTo ? fileNameOfPath(movedTo) : artifact.name }
  })
  const isAsSaid = artifacts.every(
    ({ availability, name }, index) => availability === now[index]!.availability && name === now[index]!.name,
  )
  if (isAsSaid) return entry
  const parts = now.flatMap(({ availability, name }) => [availability, name])
  return applied.of(entry, parts, () => ({
    ...entry,
    artifacts: artifacts.map((artifact, index) => ({ ...artifact, ...now[index] })),
  }))
}
