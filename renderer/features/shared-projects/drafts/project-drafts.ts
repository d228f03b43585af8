import { getLogger } from '../../../shell/diagnostics/logger.ts'
import { unsentProjects } from '../workspace/unsent-messages.ts'
import { SharedProjectViewState } from '../connection/shared-project-view-state.ts'
import { type DraftCodec, FileDraft } from '../hosted/drafts/file-draft.ts'
import { type DraftKeeper, keepDraft } from './draft-keeper.ts'
import type { DraftShelf, KeptDraft, KnownProject } from './draft-shelf.ts'
import { sourceOfBlob } from './draft-transfers.ts'

export interface ProjectDraftsOptions {
  /** Whose drafts they are. Nothing is kept for nobody. */
  accountId(): string | undefined
  shelf: DraftShelf
  loadCodec(): Promise<DraftCodec>
  /** Whether no other window works on the draft. From then on this one does, for as long as it is open. */
  claim(draftId: string): Promise<boolean>
}

/** What members do in shared projects, by account and project. Whatever screen shows it takes it up, and leaves it here. */
export interface ProjectDrafts {
  open(projectId: string): Promise<SharedProjectViewState>
  /** For when the project is out of reach. */
  know(project: { projectId: string; name: string; ownerName?: string }): void
  /** What was last known of the project. */
  find(projectId: string): Promise<KnownProject | undefined>
  /** In these the user has left something that they haven't published or sent. */
  left(): Promise<readonly KnownProject[]>
  /** Whether closing the window would lose anything. */
  isBehind(): boolean
  flush(): void
}

interface OpenedState {
  readonly state: SharedProjectViewState
  /** Missing while nobody is signed in. */
  readonly keeper?: DraftKeeper
}

export function createProjectDrafts({ accountId, shelf, loadCodec, claim }: ProjectDraftsOptions): ProjectDrafts {
  const states = new Map<string, Promise<OpenedState>>()
  const keepers: DraftKeeper[] = []

  async function load(account: string, projectId: string): Promise<OpenedState> {
    const state = new SharedProjectViewState()
    if (account === '') return { state }
    // It stays where it is.
    const kept = await takeUpKept(state, account, projectId).catch((error: unknown) => {
      getLogger('SharedDrafts').error('A kept draft could not be read', error)
      return undefined
    })
    const id = kept ?? crypto.randomUUID()
    if (!kept) await claim(id).catch(() => false)
    const owner = { id, accountId: account, projectId }
    const keeper = keepDraft({ state, shelf, owner, isKept: kept !== undefined })
    keepers.push(keeper)
    return { state, keeper }
  }

  /** Another window may have been closed since, and have left a draft. Whoever has one of their own comes to that first. */
  async function takeOver({ state, keeper }: OpenedState, account: string, projectId: string): Promise<void> {
    if (!keeper || state.hasUnpublishedFiles) return
    const id = await takeUpKept(state, account, projectId)
    if (!id) return
    await keeper.flush()
    if (!keeper.isBehind()) await shelf.remove(id)
  }

  async function takeUpKept(
    state: SharedProjectViewState,
    account: string,
    projectId: string,
  ): Promise<string | undefined> {
    for (const draft of await shelf.drafts(account)) {
      if (draft.projectId !== projectId || !(await claim(draft.id))) continue
      await takeUp(state, draft)
      return draft.id
    }
    return undefined
  }

  async function takeUp(state: SharedProjectViewState, { id, record, filePath, changedAt }: KeptDraft) {
    const [codec, contents, edit] = await Promise.all([loadCodec(), shelf.contents(id), shelf.edit(id)])
    const draft = FileDraft.fromRecord(codec, record, (digest) => {
      const content = contents.get(digest)
      return content && sourceOfBlob(content)
    })
    state.changedAt = changedAt
    state.filePath = filePath
    state.selectTab('files', true)
    state.retainFiles({ draft, edit })
  }

  const known = async () => shelf.projects(accountId() ?? '')
  const find = async (projectId: string) => (await known()).find((project) => project.projectId === projectId)

  return {
    async open(projectId) {
      const account = accountId() ?? ''
      const key = JSON.stringify([account, projectId])
      const former = states.get(key)
      const opening = former ?? load(account, projectId)
      states.set(key, opening)
      const opened = await opening
      if (former) {
        await takeOver(opened, account, projectId).catch((error: unknown) => {
          getLogger('SharedDrafts').error('The draft of another window could not be read', error)
        })
      }
      return opened.state
    },
    know({ projectId, name, ownerName }) {
      const account = accountId()
      if (!account) return
      const keep = async () => {
        const former = ownerName === undefined ? await find(projectId) : undefined
        await shelf.know({ accountId: account, projectId, name, ownerName: ownerName ?? former?.ownerName ?? '' })
      }
      keep().catch((error: unknown) => {
        getLogger('SharedDrafts').warn('The name of a project could not be kept', error)
      })
    },
    find,
    async left() {
      const account = accountId()
      if (!account) return []
      await Promise.all(keepers.map((keeper) => keeper.flush()))
      const [projects, drafts] = await Promise.all([known(), shelf.drafts(account)])
      const ids = new Set([...drafts.map(({ projectId }) => projectId), ...unsentProjects(account)])
      return projects.filter(({ projectId }) => ids.has(projectId))
    },
    isBehind: () => keepers.some((keeper) => keeper.isBehind()),
    flush: () => keepers.forEach((keeper) => void keeper.flush()),
  }
}
