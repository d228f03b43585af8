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
  shelf: Pick<DraftShelf, 'keep' | 'keepEdit' | 'remove'>
  owner: Pick<KeptDraft, 'id' | 'accountId' | 'projectId'>
  /** Whether the shelf has an earlier state of it. */
  isKept: boolean
}

/** Has on this computer what a member writes in a project's files, until it is published or discarded. */
export function keepDraft({ state, shelf, owner, ...options }: DraftKeeperOptions): DraftKeeper {
  let { isKept } = options
  let isWanted = false
  let writing: Promise<void> | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  /** What the shelf has. */
  let last = isKept ? describe() : undefined
  /** The last contents of the files, by which new ones are told. */
  let lastKeys: ReadonlyMap<string, string> | undefined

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
        state.keptAt.value = Date.now()
      } catch (error) {
        // The next change tries again. Whoever closes the window before is asked.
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
      last = undefined
      return
    }
    const { draft, edit } = files
    const present = describe()
    const { filePath } = state
    if (last?.draft !== draft || last.revision !== draft.revision || last.filePath !== filePath) {
      const { record, contents, contentKeys } = draft.keep()
      noteTimes(contentKeys)
      await shelf.keep({ ...owner, record, filePath, changedAt: state.changedAt }, contents)
      isKept = true
    }
    if (edit) state.changedAt = new Map([...state.changedAt, [edit.path, Date.now()]])
    await shelf.keepEdit(owner.id, edit && { ...edit })
    last = present
  }

  function describe() {
    const { draft, edit } = state.unpublishedFiles ?? {}
    return draft && { draft, revision: draft.revision, filePath: state.filePath, path: edit?.path, text: edit?.text }
  }

  /** Nobody has to be asked because of a change that changes nothing. */
  function isBehind(): boolean {
    const present = describe()
    if (!present) return false
    const { draft, revision, path, text } = present
    return last?.draft !== draft || last.revision !== revision || last.path !== path || last.text !== text
  }

  function noteTimes(contentKeys: ReadonlyMap<string, string>): void {
    const isSame = (path: string) => !lastKeys || lastKeys.get(path) === contentKeys.get(path)
    const known = state.changedAt
    state.changedAt = new Map(
      Array.from(contentKeys.keys(), (path) => [path, (isSame(path) && known.get(path)) || Date.now()]),
    )
    lastKeys = contentKeys
  }

  return { isBehind, flush }
}
