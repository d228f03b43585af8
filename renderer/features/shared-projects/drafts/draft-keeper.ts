import type { SharedProjectViewState } from '../connection/shared-project-view-state.ts'
import { getLogger } from '../../../shell/diagnostics/logger.ts'
import type { DraftShelf, KeptDraft } from './draft-shelf.ts'

const WRITE_WITHIN_MS = 250

export interface DraftKeeper {
  /** Whether the computer doesn't have the latest of it yet, or can't keep it. */
  isBehind(): boolean
  /** Writes at once. */
  flush(): Promise<void>
}

export interface DraftKeeperOptions {
  state: SharedProjectViewState
  shelf: Pick<DraftShelf, 'keep' | 'remove'>
  owner: Pick<KeptDraft, 'id' | 'accountId' | 'projectId'>
  /** Whether the shelf has an earlier state of it. */
  isKept: boolean
}

/** Has on this computer what a member writes in a project's files, until it is published or discarded. */
export function keepDraft({ state, shelf, owner, ...options }: DraftKeeperOptions): DraftKeeper {
  let { isKept } = options
  let isWanted = false
  let hasFailed = false
  let writing: Promise<void> | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  /** The last contents of the files, by which new ones are told. */
  let lastContents: ReadonlyMap<string, string> = new Map()

  state.onFilesChanged = () => {
    isWanted = true
    timer ??= setTimeout(() => void flush(), WRITE_WITHIN_MS)
  }

  function flush(): Promise<void> {
    clearTimeout(timer)
    timer = undefined
    writing ??= writeLatest().finally(() => (writing = undefined))
    return writing
  }

  async function writeLatest(): Promise<void> {
    while (isWanted) {
      isWanted = false
      try {
        await write()
        hasFailed = false
        state.keptAt.value = Date.now()
      } catch (error) {
        // The next change tries again. Whoever closes the window before is asked.
        hasFailed = true
        state.keptAt.value = undefined
        getLogger('SharedDrafts').warn('A draft could not be kept', error)
      }
    }
  }

  async function write(): Promise<void> {
    const files = state.unpublishedFiles
    if (!files) {
      if (isKept) await shelf.remove(owner.id)
      isKept = false
      return
    }
    const { record, contents, contentKeys } = files.draft.keep()
    const { edit } = files
    noteTimes(new Map([...contentKeys, ...(edit ? [[edit.path, edit.text] as const] : [])]))
    await shelf.keep({ ...owner, record, edit, filePath: state.filePath, changedAt: state.changedAt }, contents)
    isKept = true
  }

  function noteTimes(present: ReadonlyMap<string, string>): void {
    const isSame = (path: string) => lastContents.size === 0 || lastContents.get(path) === present.get(path)
    const known = state.changedAt
    state.changedAt = new Map(
      Array.from(present.keys(), (path) => [path, (isSame(path) && known.get(path)) || Date.now()]),
    )
    lastContents = present
  }

  return { isBehind: () => isWanted || writing !== undefined || hasFailed, flush }
}
