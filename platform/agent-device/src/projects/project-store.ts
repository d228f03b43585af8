import path from 'node:path'
import type { WorkspaceTreeEntry } from '@quillstead/agent-protocol/hosted_workspace'
import { yieldToEventLoop } from '@quillstead/desktop-host-storage/yield-to-event-loop'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { MAX_TREE_BYTES } from '@quillstead/types/shared-project-limits'
import type { SharedMemberRow, SharedPublicationRow, SharedVersionRow } from '../ledger/tables/shared-projects.ts'
import type { Store } from '../storage/store.ts'
import { createKeptContents, type KeptContents, keyOf } from './kept-contents.ts'

/** What this device keeps of one project: versions of its files, its conversations and members, what was published. */
export interface ProjectStore extends VersionStore {
  /** In the order of their ids. */
  conversations(after: string, limit: number): string[]
  hasConversation(conversationId: string): boolean
  addConversation(conversationId: string): void

  members(): ProjectMember[]
  /** Whoever isn't in the list any more may do nothing, but keeps their name. */
  setMembers(members: readonly ProjectMember[]): void

  publication(principalId: string, commandId: string): SharedPublicationRow | undefined
  /** Once and for all: what stands there stays. Part of a transaction with the version that came of it. */
  settlePublication(publication: Omit<SharedPublicationRow, 'project' | 'created_at'>): SharedPublicationRow
}

export interface ProjectMember {
  principalId: string
  /** Chosen by themselves, and perhaps empty. */
  name: string
  canRead: boolean
  canEditFiles: boolean
  canStartRun: boolean
}

/** The versions of a project or replica, and their contents. */
export interface VersionStore {
  readonly contents: KeptContents
  head(): SharedVersionRow | undefined
  version(revision: number): SharedVersionRow | undefined
  /** The next ones behind a revision. */
  versions(after: number, limit: number): SharedVersionRow[]
  /** The encoded `WorkspaceTree`. */
  tree(sha256: Uint8Array): Promise<Uint8Array>
  /** Files whose contents are missing or have another length. Those that the other tree names too are taken as there. */
  missingContents(tree: Uint8Array, known?: Uint8Array): Promise<WorkspaceTreeEntry[]>
  /** The tree and all that it names must be there. Fails unless the revision follows the head, or is the first one. */
  addVersion(version: Omit<SharedVersionRow, 'owner' | 'created_at'>): void
  /** Their contents stay. */
  forgetVersions(): void
  /** Calls for each new version. Answers how to stop. */
  onVersion(listener: () => void): () => void
}

export function createProjectStore(store: Store, folder: string, project: string, now = Date.now): ProjectStore {
  return {
    ...createVersionStore(store, folder, project, now),

    conversations(after, limit) {
      const page = `SELECT conversation FROM shared_conversation WHERE project = ? AND conversation > ?
        ORDER BY conversation LIMIT ?`
      return store.all<{ conversation: string }>(page, project, after, limit).map(({ conversation }) => conversation)
    },

    hasConversation(conversationId) {
      const one = 'SELECT 1 FROM shared_conversation WHERE project = ? AND conversation = ?'
      return store.first(one, project, conversationId) !== undefined
    },

    addConversation(conversationId) {
      store.run('INSERT OR IGNORE INTO shared_conversation VALUES (?, ?)', project, conversationId)
    },

    members() {
      return store.all<SharedMemberRow>('SELECT * FROM shared_member WHERE project = ?', project).map(memberOf)
    },

    setMembers(members) {
      store.transaction(() => {
        const lock = 'UPDATE shared_member SET can_read = 0, can_edit_files = 0, can_start_run = 0 WHERE project = ?'
        store.run(lock, project)
        for (const { principalId, name, canRead, canEditFiles, canStartRun } of members) {
          const rights = [canRead, canEditFiles, canStartRun].map(Number)
          store.run(
            'INSERT OR REPLACE INTO shared_member VALUES (?, ?, ?, ?, ?, ?)',
            project,
            principalId,
            name,
            ...rights,
          )
        }
      })
    },

    publication(principalId, commandId) {
      const one = 'SELECT * FROM shared_publication WHERE project = ? AND principal = ? AND command = ?'
      return store.first<SharedPublicationRow>(one, project, principalId, commandId)
    },

    settlePublication({ principal, command, request_digest, outcome, receipt, candidate }) {
      const insertion = 'INSERT OR IGNORE INTO shared_publication VALUES (?, ?, ?, ?, ?, ?, ?, ?)'
      store.run(insertion, project, principal, command, request_digest, outcome, receipt, candidate, now())
      return this.publication(principal, command)!
    },
  }
}

export function createVersionStore(store: Store, folder: string, owner: string, now = Date.now): VersionStore {
  const contents = createKeptContents(store, path.join(folder, owner), owner)
  const listeners = new Set<() => void>()

  const versions: VersionStore = {
    contents,

    head() {
      const newest = 'SELECT * FROM shared_version WHERE owner = ? ORDER BY revision DESC LIMIT 1'
      return store.first<SharedVersionRow>(newest, owner)
    },

    version(revision) {
      const one = 'SELECT * FROM shared_version WHERE owner = ? AND revision = ?'
      return store.first<SharedVersionRow>(one, owner, revision)
    },

    versions(after, limit) {
      const page = 'SELECT * FROM shared_version WHERE owner = ? AND revision > ? ORDER BY revision LIMIT ?'
      return store.all<SharedVersionRow>(page, owner, after, limit)
    },

    tree: (sha256) => contents.read(sha256, 0, MAX_TREE_BYTES),

    async missingContents(tree, known) {
      const there = new Set(known ? filesOf(known).map(({ digest }) => digest) : [])
      const missing: WorkspaceTreeEntry[] = []
      for (const { entry, digest, byteLength, sha256 } of filesOf(tree)) {
        if (there.has(digest)) continue
        if (contents.lengthOf(sha256) !== byteLength) missing.push(entry)
        await yieldToEventLoop()
      }
      return missing
    },

    forgetVersions: () => void store.run('DELETE FROM shared_version WHERE owner = ?', owner),

    addVersion({ revision, tree, source, principal }) {
      store.transaction(() => {
        const head = versions.head()
        if (head && revision !== head.revision + 1) throw new Error('The version does not follow the last one')
        store.run(
          'INSERT INTO shared_version VALUES (?, ?, ?, ?, ?, ?)',
          owner,
          revision,
          tree,
          source,
          principal,
          now(),
        )
      })
      for (const listener of listeners) listener()
    },

    onVersion(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
  return versions
}

interface TreeFile {
  entry: WorkspaceTreeEntry
  sha256: Uint8Array
  /** With the length, so that a known content under another length counts as another one. */
  digest: string
  byteLength: number
}

function filesOf(tree: Uint8Array): TreeFile[] {
  return codec.readWorkspaceTree(tree).flatMap(({ entry }) => {
    if (entry.node.case !== 'file') return []
    const sha256 = entry.node.value.contentDigest!.value
    const byteLength = Number(entry.node.value.byteLength)
    return [{ entry, sha256, digest: `${keyOf(sha256)} ${byteLength}`, byteLength }]
  })
}

function memberOf({ principal, name, can_read, can_edit_files, can_start_run }: SharedMemberRow): ProjectMember {
  return {
    principalId: principal,
    name,
    canRead: can_read === 1,
    canEditFiles: can_edit_files === 1,
    canStartRun: can_start_run === 1,
  }
}
