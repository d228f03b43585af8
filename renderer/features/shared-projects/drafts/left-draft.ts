import type { MessageInitShape } from '@bufbuild/protobuf'
import type { WorkspaceTreeEntrySchema } from '@quillstead/agent-protocol/hosted_workspace'
import { writeTarArchive } from '../../../shell/archive/tar-writer.ts'
import type { RetainedFiles } from '../connection/shared-project-view-state.ts'
import type { ByteSink, ContentSource } from '../hosted/ports.ts'
import type { PickExport } from '../hosted/files/project-export-writer.ts'
import { sourceOfBytes } from '../hosted/files/workspace-upload.ts'

/** A file that a member has written, in a project to which there is no way any more. */
export interface LeftFile {
  readonly path: string
  readonly source: ContentSource
}

/** All that is still here. Contents that only the project had are not. */
export function leftFilesOf({ draft, edit }: RetainedFiles): LeftFile[] {
  const files = new Map<string, ContentSource>()
  for (const { path, after } of draft.changes()) {
    const source = after?.node.case === 'file' ? draft.file(path).source : undefined
    if (source) files.set(path, source)
  }
  if (edit) files.set(edit.path, sourceOfBytes(new TextEncoder().encode(edit.text)))
  return [...files].map(([path, source]) => ({ path, source }))
}

/** One file as it is, several as an archive. False when the member has thought better of it. */
export async function saveLeftFiles(files: readonly LeftFile[], name: string, pick: PickExport): Promise<boolean> {
  const [first, ...others] = files
  if (!first) return false
  const content = { contentByteLength: String(first.source.byteLength) }
  const sink = await (others.length === 0 ? pick(first.path.split('/').at(-1)!, content) : pick(`${name}.tar`))
  if (!sink) return false
  if (others.length === 0) {
    await copy(first.source, sink).catch(async (error: unknown) => {
      await sink.abort()
      throw error
    })
    return true
  }
  const entries = files.map(({ path, source }): MessageInitShape<typeof WorkspaceTreeEntrySchema> => ({
    relativePath: path,
    node: { case: 'file', value: { byteLength: source.byteLength } },
  }))
  const sources = new Map(files.map(({ path, source }) => [path, source]))
  await writeTarArchive(entries, (path, file) => copy(sources.get(path)!, file), sink)
  return true
}

/** Writers take no longer pieces. */
const PIECE_BYTES = 32 * 1024

export async function copy(source: ContentSource, sink: ByteSink): Promise<void> {
  for (let offset = 0n; offset < source.byteLength; offset += BigInt(PIECE_BYTES)) {
    const missing = source.byteLength - offset
    await sink.write(offset, await source.read(offset, missing < PIECE_BYTES ? Number(missing) : PIECE_BYTES))
  }
  await sink.commit()
}
