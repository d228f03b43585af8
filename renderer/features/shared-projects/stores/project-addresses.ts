/*
 * Reads the directory of workspace addresses page by page and opens entries from it. The reader
 * ties each step to the login it was made with, passes replies through `decodeProjectAddressPage`,
 * and remembers the decoded entries by address key. Opening needs the very object that was listed
 * and reads it once more before the source acts on it. The same code serves local and cloud
 * addresses, which differ in their ref and in what counts as a valid selection.
 */
import { isJsonObject } from '@quillstead/types/json-object'
import { isRuntimeIdentifier } from '@quillstead/types/uuid'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { projectAddressKey, type ProjectAddressRef } from '../hosted/cloud/project-reference.ts'

/** A workspace as a possible home of a shared project. */
export interface ProjectAddress {
  readonly ref: ProjectAddressRef
  readonly name: string
  /** The id by which the user selects the workspace. */
  readonly selectionId: string
  /** The folder behind it, if the user may share that. */
  readonly folder?: Pick<WorkspaceRecord, 'name' | 'runtimeScopeId'>
}

export interface ProjectAddressPage {
  readonly items: readonly ProjectAddress[]
  /** Where the next page begins, if there is one. */
  readonly nextAfter: string | null
}

/**
 * What a reader needs from outside. The replies of `read` are unknown on purpose: they count as
 * addresses once the decoder has taken them.
 */
export interface ProjectAddressSource {
  kind: ProjectAddressRef['kind']
  /** Another text for each sign-in. */
  currentLogin(): string | undefined
  read(request: { after?: string } | { workspaceId: string }, signal?: AbortSignal): Promise<unknown>
  open(entry: ProjectAddress, signal?: AbortSignal): Promise<unknown>
}

export interface ProjectAddressReader {
  readonly kind: ProjectAddressRef['kind']
  /** Without `after` the list begins anew. */
  list(after?: string, signal?: AbortSignal): Promise<ProjectAddressPage>
  /** Opens an entry of the latest list, if it is still as it was listed. */
  open(entry: ProjectAddress, signal?: AbortSignal): Promise<unknown>
}

/** The folder isn't on the disk any more, so nothing can begin in it. */
export class ProjectFolderGone extends Error {}

const PAGE_SIZE = 50
/**
 * Full pages fit 81 times, which makes 4050 entries. Another full page would make 4100 and is
 * refused.
 */
const MAX_ADDRESSES = 4096
const MAX_NAME_LENGTH = 300

/** Reads the addresses of one sign-in: of whoever is signed in when the reader is made. */
export function createProjectAddressReader(source: ProjectAddressSource): ProjectAddressReader {
  const { kind } = source
  // Kept for the life of the reader. After another sign-in each call fails, so a new reader has to
  // be made.
  const login = source.currentLogin()
  let listing = 0
  let listed = new Map<string, ProjectAddress>()

  function requireSameLogin(signal?: AbortSignal) {
    signal?.throwIfAborted()
    if (!login || source.currentLogin() !== login) throw new Error('登录状态已改变')
  }

  // The login is checked on both sides of the wait, so a reply that arrives after a change of user
  // is thrown away.
  async function read(request: Parameters<ProjectAddressSource['read']>[0], signal?: AbortSignal): Promise<unknown> {
    requireSameLogin(signal)
    const page = await source.read(request, signal)
    requireSameLogin(signal)
    return page
  }

  return {
    kind,
    async list(after, signal) {
      requireSameLogin(signal)
      if (after !== undefined && !isRuntimeIdentifier(after)) throw contractBroken()
      // Each call takes a number, also one for a further page. Of two calls that overlap, the
      // later wins and the earlier fails once its reply is there.
      const current = ++listing
      const reply = await read(after === undefined ? {} : { after }, signal)
      if (current !== listing) throw new Error('项目目录已刷新')
      const page = decodeProjectAddressPage(reply, kind, after)
      // Without `after` a new map replaces the old, which makes earlier entries impossible to
      // open. A further page is added to the map that exists.
      const known = after === undefined ? new Map<string, ProjectAddress>() : listed
      // Checked before the first entry is added, so a refused page leaves the known entries as
      // they were.
      if (known.size + page.items.length > MAX_ADDRESSES) throw new Error('项目目录过大，请重新打开项目页')
      for (const entry of page.items) known.set(projectAddressKey(entry.ref), entry)
      listed = known
      return page
    },
    async open(entry, signal) {
      requireSameLogin(signal)
      const key = projectAddressKey(entry.ref)
      // Compared by identity: a copy, or an entry of a list since replaced, is refused even if its
      // fields are equal.
      if (listed.get(key) !== entry) throw contractBroken()
      const reply = await read({ workspaceId: entry.ref.workspaceId }, signal)
      const { items } = decodeProjectAddressPage(reply, kind)
      const [found, ...others] = items
      // The reply has to hold this one workspace, with the same key and selection. A new name
      // alone doesn't stop it.
      const isUnchanged = found && projectAddressKey(found.ref) === key && found.selectionId === entry.selectionId
      if (!isUnchanged || others.length > 0) throw contractBroken()
      return source.open(entry, signal)
    },
  }
}

/** Takes a page only when all of it is as agreed, in ascending order behind `after`. */
export function decodeProjectAddressPage(
  value: unknown,
  kind: ProjectAddressRef['kind'],
  after?: string,
): ProjectAddressPage {
  if (after !== undefined && !isRuntimeIdentifier(after)) throw contractBroken()
  if (!isJsonObject(value) || !Array.isArray(value.items) || value.items.length > PAGE_SIZE) throw contractBroken()
  const items: ProjectAddress[] = []
  for (const entry of value.items as unknown[]) {
    const address = decodeAddress(entry, kind)
    // The first entry is measured against the cursor, each later one against its predecessor. As
    // ids have to rise strictly in text order, this refuses duplicates too.
    const previous = items.at(-1)?.ref.workspaceId ?? after
    if (previous !== undefined && address.ref.workspaceId <= previous) throw contractBroken()
    // All entries have to share the tenant, and locally the device, of the first one. The first is
    // compared with itself.
    if (ownerOf(address) !== ownerOf(items[0] ?? address)) throw contractBroken()
    items.push(address)
  }
  const last = items.at(-1)?.ref.workspaceId
  // Anything but null is taken as a wish to go on, a missing `nextAfter` included. On an empty
  // page that gives undefined and is refused.
  const continuesAfter = value.nextAfter === null ? null : last
  // Going on takes a full page whose cursor is its last id: 50 entries that end in 59 may name 59,
  // not 58.
  if (continuesAfter === undefined || (continuesAfter && (items.length < PAGE_SIZE || value.nextAfter !== last))) {
    throw contractBroken()
  }
  return Object.freeze({ items: Object.freeze(items), nextAfter: continuesAfter })
}

function decodeAddress(value: unknown, kind: ProjectAddressRef['kind']): ProjectAddress {
  if (!isJsonObject(value) || !isJsonObject(value.ref) || value.ref.kind !== kind) throw contractBroken()
  const { tenantId, workspaceId, deviceId } = value.ref
  const { name, selectionId } = value
  if (!isRuntimeIdentifier(tenantId) || !isRuntimeIdentifier(workspaceId)) throw contractBroken()
  if (kind === 'local' && !isRuntimeIdentifier(deviceId)) throw contractBroken()
  if (!isName(name) || !isSelectionId(selectionId)) throw contractBroken()
  if (kind === 'cloud' && selectionId !== workspaceId) throw contractBroken()
  const ref =
    kind === 'local' ? { kind, tenantId, workspaceId, deviceId: String(deviceId) } : { kind, tenantId, workspaceId }
  // Built from the checked fields alone, so whatever else the reply carried is dropped. Freezing
  // keeps a listed entry as it was when it is opened later.
  return Object.freeze({ ref: Object.freeze(ref), name, selectionId })
}

function ownerOf({ ref }: ProjectAddress): string {
  return ref.kind === 'local' ? `${ref.tenantId} ${ref.deviceId}` : ref.tenantId
}

/**
 * Length is counted in code points, so a character made of two UTF-16 units counts once. Control
 * characters, line breaks among them, and lone surrogates are refused.
 */
function isName(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value.trim() !== '' &&
    Array.from(value).length <= MAX_NAME_LENGTH &&
    !/[\p{Cc}\p{Cs}]/u.test(value)
  )
}

function isSelectionId(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Za-z0-9_-]{1,256}$/.test(value)
}

function contractBroken(): Error {
  return new Error('Project address directory breaks its contract')
}
