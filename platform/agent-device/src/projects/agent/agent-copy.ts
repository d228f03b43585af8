import { rm } from 'node:fs/promises'
import { sameBytes } from '@quillstead/agent-protocol/codec'
import { WorkspacePublicationSource } from '@quillstead/agent-protocol/hosted_workspace_publication'
import { DeviceFailure } from '../../failure.ts'
import type { SharedCopyRow, SharedVersionRow } from '../../ledger/tables/shared-projects.ts'
import type { Store } from '../../storage/store.ts'
import { FolderFailure } from '../disk-work/folder-failure.ts'
import type { ProjectStore } from '../project-store.ts'
import type { TreesOnDisk } from '../tree-on-disk.ts'
import type { Publications } from '../versions/publications.ts'
import { addBeside } from '../versions/tree-changes.ts'

/** The folder in which the agent works on a project. Only one run at a time may use it. */
export interface AgentCopy {
  /** Brings it to the newest version: by what differs, or anew when a kill has left it in doubt. */
  refresh(): Promise<void>
  /** Makes a version of what has been changed there, if anything has. All files are read for that. */
  publish(): Promise<void>
  /** Instead, when nothing can have been changed. */
  leave(): void
}

export interface AgentCopyDependencies {
  store: Store
  trees: TreesOnDisk
  publications: Publications
  projectId: string
  kept: ProjectStore
  folder: string
}

export function createAgentCopy(dependencies: AgentCopyDependencies): AgentCopy {
  const { store, trees, publications, projectId, kept, folder } = dependencies
  const { contents } = kept
  /** The version that the folder held before the agent began to change it. */
  let base: SharedVersionRow | undefined

  function note(revision: number | null): void {
    store.run('INSERT OR REPLACE INTO shared_copy VALUES (?, ?)', projectId, revision)
  }

  function notedVersion(): SharedVersionRow | undefined {
    const row = store.first<SharedCopyRow>('SELECT * FROM shared_copy WHERE project = ?', projectId)
    return typeof row?.revision === 'number' ? kept.version(row.revision) : undefined
  }

  /** Answers false when the folder has to be copied anew. */
  async function update(from: Uint8Array, to: Uint8Array): Promise<boolean> {
    try {
      if (!sameBytes(from, to)) await trees.update(folder, contents, from, to)
      return true
    } catch (error) {
      if (error instanceof FolderFailure) return false
      throw error
    }
  }

  /** Nothing else makes a version meanwhile. Answers the newest one. */
  function addVersion(before: Uint8Array, own: Uint8Array): Promise<{ version: SharedVersionRow; tree: Uint8Array }> {
    return publications.alone(projectId, async ({ project, commit }) => {
      const head = kept.head()!
      const isNext = head.revision === base!.revision
      const tree = isNext ? own : await addBeside(await kept.tree(head.tree), before, own)
      if (!tree) throw new DeviceFailure('QUOTA_EXCEEDED', 'The project can’t hold all that the agent has written')
      const digest = await contents.add(tree)
      const revision = head.revision + 1
      const source = WorkspacePublicationSource.EXECUTION
      if (!sameBytes(digest, head.tree)) {
        commit(() => kept.addVersion({ revision, tree: digest, source, principal: project.principal }))
      }
      return { version: kept.head()!, tree }
    })
  }

  return {
    async refresh() {
      const head = kept.head()!
      const noted = notedVersion()
      note(null)
      base = undefined
      const tree = await kept.tree(head.tree)
      if (!noted || !(await update(await kept.tree(noted.tree), tree))) {
        await rm(folder, { recursive: true, force: true })
        await trees.write(folder, contents, tree)
      }
      base = head
    },

    leave() {
      if (base) note(base.revision)
    },

    async publish() {
      if (!base) return
      const before = await kept.tree(base.tree)
      const { tree: own } = await trees.read(folder, contents, { base: before })
      if (sameBytes(own, before)) return note(base.revision)
      const { version, tree } = await addVersion(before, own)
      const isUpdated = await update(own, tree)
      base = isUpdated ? version : undefined
      if (isUpdated) note(version.revision)
    },
  }
}
