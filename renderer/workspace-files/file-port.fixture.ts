/*
 * Builds file entries and an in-memory `ProductFilePort` that answers from them. Entries from
 * `projectFile` and `outputFile` go into the script's `files`; `listFiles` filters them with
 * `isListed` and cuts a page with `pageOf`, and `inspectFile` finds one by its source. The
 * returned script stays shared with the port, so what a test assigns to it shows in later answers.
 */
import type { FileEntry, FileListQuery, FilePage, FileSource } from '@quillstead/types/file-reference'
import type { ProductFilePort } from '@quillstead/types/product-file-port'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'

export const CONVERSATION = '11111111-1111-4111-8111-111111111111'
export const WORKSPACE: WorkspaceRecord = {
  id: 'harbour',
  name: 'Harbour Street',
  path: '/home/mara/harbour',
  runtimeScopeId: '22222222-2222-4222-8222-222222222222',
  kind: 'local',
  createdAt: '',
  updatedAt: '',
}

/** A file of the workspace, or a folder when the path ends with "/". */
export function projectFile(path: string, changes: Partial<FileEntry> & { revision?: string } = {}): FileEntry {
  // The revision belongs in `file_ref`, so it is taken out here. The other members are spread last
  // and win over the defaults.
  const { revision = 'r1', ...members } = changes
  const source: FileSource = { kind: 'native', path: path.replace(/\/$/, '') }
  return {
    ...unseen(source.path, path.endsWith('/')),
    file_ref: {
      schema: 'quillstead.file-reference.v1',
      workspace_id: WORKSPACE.runtimeScopeId,
      scope: 'project',
      source,
      revision,
    },
    native_workspace_id: WORKSPACE.runtimeScopeId,
    ...members,
  }
}

/** Something that the conversation has produced. */
export function outputFile(name: string, changes: Partial<FileEntry> & { revision?: string } = {}): FileEntry {
  const { revision = 'r1', ...members } = changes
  return {
    ...unseen(name, false),
    file_ref: {
      schema: 'quillstead.file-reference.v1',
      conversation_id: CONVERSATION,
      scope: 'conversation',
      source: { kind: 'artifact', artifact_id: name },
      revision,
    },
    ...members,
  }
}

/** Plays the files of the agent runtime. Set `files` to change them, and `failure` to fail. */
export function scriptFilePort(files: readonly FileEntry[] = []) {
  const script = {
    files,
    revision: 'list-1',
    failure: undefined as unknown,
    queries: [] as FileListQuery[],
    inspected: 0,
    /** Awaited before each answer. */
    delay: undefined as Promise<unknown> | undefined,
    port: {} as ProductFilePort,
  }
  // `failure` is read before the wait, `files` after it, inside `make`. So a failure set while an
  // answer waits does not hit that answer, but changed files do show in it. An aborted signal wins
  // over a failure.
  const answer = async <Answer>(make: () => Answer, signal?: AbortSignal): Promise<Answer> => {
    const { failure } = script
    await script.delay
    signal?.throwIfAborted()
    if (failure) throw failure
    return make()
  }
  const unused = () => Promise.reject(new Error('Nobody reads contents here'))
  script.port = {
    listFiles(_target, query, { signal } = {}) {
      // Noted before the answer, so queries that fail or are aborted count too.
      script.queries.push(query)
      return answer(
        () =>
          pageOf(
            script.files.filter((file) => isListed(file, query)),
            query,
            script.revision,
          ),
        signal,
      )
    },
    inspectFile(_target, wanted, { signal } = {}) {
      script.inspected++
      // The revision is left out, so an outdated reference still finds the current entry.
      const key = JSON.stringify(wanted.source)
      return answer(() => {
        const found = script.files.find(({ file_ref }) => JSON.stringify(file_ref.source) === key)
        if (!found) throw Object.assign(new Error('not found'), { code: 'file_query_not_found' })
        return found
      }, signal)
    },
    readFile: unused,
    openFile: unused,
    readContent: unused,
  }
  return script
}

function pageOf(files: readonly FileEntry[], query: FileListQuery, revision: string): FilePage {
  const { scope, cursor, limit = 100 } = query
  // A cursor is the index of the next file: 250 files in pages of 100 give "100", "200", then
  // null.
  const start = Number(cursor ?? 0)
  const end = start + limit
  return {
    entries: files.slice(start, end),
    next_cursor: end < files.length ? String(end) : null,
    revision,
    coverage: scope === 'project' ? 'project_children' : 'projected_conversation',
  }
}

function isListed({ file_ref, name }: FileEntry, { scope, parent, name_query }: FileListQuery): boolean {
  if (file_ref.scope !== scope) return false
  // A search ignores the folder and finds names at any depth.
  if (name_query) return name.toLowerCase().includes(name_query.toLowerCase())
  // Only direct children pass: under `docs`, `docs/a.txt` is listed and `docs/b/c.txt` is not.
  // Without a parent only paths without a slash remain.
  const folder = parent?.source.kind === 'native' ? `${parent.source.path}/` : ''
  const path = file_ref.source.kind === 'native' ? file_ref.source.path : name
  return path.startsWith(folder) && !path.slice(folder.length).includes('/')
}

function unseen(path: string, isDirectory: boolean): Omit<FileEntry, 'file_ref'> {
  return {
    name: path.slice(path.lastIndexOf('/') + 1),
    is_directory: isDirectory,
    media_type: null,
    byte_length: isDirectory ? null : 1024,
    native_workspace_id: null,
    modified_at_ms: 0,
    associated_at_ms: null,
    semantic_kind: null,
    availability: 'available',
  }
}
