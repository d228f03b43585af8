import { stat } from 'node:fs/promises'
import { HostedSharingPhase } from '@quillstead/agent-protocol/local_hosted_sharing'
import { yieldToEventLoop } from '@quillstead/desktop-host-storage/yield-to-event-loop'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import type { Store } from '../../storage/store.ts'
import { keyOf } from '../kept-contents.ts'
import type { ProjectStore } from '../project-store.ts'
import type { SharedProjects } from '../shared-projects.ts'

/** Whoever was cut off while they published goes on sooner than that. */
const MIN_AGE_MS = 24 * 60 * 60 * 1000
/** At each start everybody waits for the search, 50 ms for a megabyte: that of a very large project doesn't happen. */
const MAX_SEARCHED_BYTES = 16 * 1024 * 1024

/**
 * Removes what members have uploaded and never published. All versions stay, and so does what became of publications.
 * Runs once, before anybody can upload.
 */
export async function removeLeftUploads(store: Store, projects: SharedProjects, now = Date.now()): Promise<void> {
  const active = `SELECT id FROM shared_project WHERE phase = ${HostedSharingPhase.ACTIVE}`
  for (const { id } of store.all<{ id: string }>(active)) {
    const kept = projects.storeOf(id)
    const used = await findUsed(store, id, kept)
    if (used) await removeOthers(kept, used, now - MIN_AGE_MS)
  }
}

/** Everything that a version or a publication names. Nothing when that would take too long. */
async function findUsed(store: Store, project: string, kept: ProjectStore): Promise<Set<string> | undefined> {
  const named = `SELECT tree FROM shared_version WHERE owner = ?1
    UNION SELECT candidate FROM shared_publication WHERE project = ?1 AND candidate IS NOT NULL`
  const trees = store.all<{ tree: Uint8Array }>(named, project)
  const bytes = trees.reduce((sum, { tree }) => sum + (kept.contents.lengthOf(tree) ?? 0), 0)
  if (bytes > MAX_SEARCHED_BYTES) return undefined

  const receipts = 'SELECT receipt FROM shared_publication WHERE project = ? AND receipt IS NOT NULL'
  const used = new Set(store.all<{ receipt: Uint8Array }>(receipts, project).map(({ receipt }) => keyOf(receipt)))
  for (const { tree } of trees) {
    used.add(keyOf(tree))
    for (const { entry } of codec.readWorkspaceTree(await kept.tree(tree))) {
      if (entry.node.case === 'file') used.add(keyOf(entry.node.value.contentDigest!.value))
    }
    await yieldToEventLoop()
  }
  return used
}

async function removeOthers({ contents }: ProjectStore, used: ReadonlySet<string>, before: number): Promise<void> {
  const places = contents.places()
  const staying = []
  for (const { sha256, file } of places) {
    const isLeft = !used.has(keyOf(sha256)) && (await stat(file)).mtimeMs < before
    if (!isLeft) staying.push(sha256)
  }
  if (staying.length < places.length) await contents.keepOnly(staying)
}
