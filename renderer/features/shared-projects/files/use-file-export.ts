/*
 * Saves one file at a time through a sink that the picker opens. `save` opens a source for the
 * file, and `writeFile` starts its download before it asks for a place, so the picker can be given
 * the length as a promise. The bytes come with the download itself or from a web address that it
 * names. They go to the sink in pieces, and `commit` comes only after `describe` has succeeded
 * both before and after writing. Anything that fails once there is a sink aborts it.
 */
import type { FileEntry } from '@quillstead/types/file-reference'
import { onScopeDispose, ref } from 'vue'
import { type ArtifactFilePreview, openArtifactFilePreview } from '../../../artifacts/files/artifact-file-preview.ts'
import { translate } from '../../../shell/text/translate.ts'
import type { FileQueryContext } from '../../../workspace-files/file-query-context.ts'
import type { ByteSink } from '../hosted/ports.ts'
import {
  type PickExport,
  pickProjectExportWriter,
  projectExportFileName,
} from '../hosted/files/project-export-writer.ts'
import { readFileSourceUrl } from './file-source-url.ts'

interface Options {
  context: FileQueryContext
  workspaceId: () => string
  pickExport: () => PickExport | undefined
}

const PIECE_BYTES = 32_768
const PPTX = 'application/vnd.openxmlformats-officedocument.presentationml.presentation'

/** Whether a file can be saved as it is. */
export function isExportable({ is_directory, availability, semantic_kind }: FileEntry): boolean {
  return !is_directory && availability !== 'unavailable' && semantic_kind !== 'application'
}

/** Saves files of a shared project where the member wants them, one at a time. */
export function useFileExport({ context, workspaceId, pickExport }: Options) {
  const isExporting = ref(false)
  let running: ArtifactFilePreview | undefined
  const stop = () => running?.dispose()
  onScopeDispose(stop)

  /** False when the member has thought better of it, or another file is being saved. */
  async function save(file: FileEntry): Promise<boolean> {
    // Nothing is awaited between this check and setting the flag, so two quick clicks can't both
    // get through.
    if (isExporting.value) return false
    if (!isExportable(file)) {
      throw new Error(translate('sharedProject.fileNotExportable', {}, '当前文件类型没有可导出的表示'))
    }
    isExporting.value = true
    const source = openArtifactFilePreview({ file, workspaceId: workspaceId(), port: context.port, context })
    running = source
    try {
      // The `await` matters: without it `finally` would dispose of the source while the download
      // is still running.
      return await writeFile(file, source, pickExport() ?? pickProjectExportWriter)
    } finally {
      source.dispose()
      running = undefined
      isExporting.value = false
    }
  }

  return { isExporting, save, stop }
}

async function writeFile(file: FileEntry, source: ArtifactFilePreview, pick: PickExport): Promise<boolean> {
  const describe = () => source.describe()
  const content = source
    .download()
    .then(({ bytes, sourceUrl }) =>
      sourceUrl === undefined ? bytes : readFileSourceUrl(sourceUrl, { signal: source.signal, reauthorize: describe }),
    )
  const contentByteLength = content.then(({ length }) => String(length))
  // Whoever waits for the content hears of its failure.
  contentByteLength.catch(() => {})
  const sink = await pick(exportName(file), { contentByteLength })
  if (!sink) return false
  try {
    const bytes = await content
    // Picking a place may take long, so the right to read is asked for again before the first byte
    // is written.
    await describe()
    await writePieces(sink, bytes)
    // Whoever has lost the right to read it meanwhile keeps nothing.
    await describe()
    await sink.commit()
    return true
  } catch (error) {
    // Both errors are kept if the sink can't be aborted, since part of the file may be left
    // behind.
    await sink.abort().catch((failure: unknown) => {
      throw new AggregateError([error, failure], 'A file was neither saved nor taken back')
    })
    throw error
  }
}

async function writePieces(sink: ByteSink, bytes: Uint8Array): Promise<void> {
  // 70,000 bytes go out at offsets 0, 32,768 and 65,536, the last piece with 4,464. An empty file
  // writes nothing and is still committed.
  for (let offset = 0; offset < bytes.length; offset += PIECE_BYTES) {
    await sink.write(BigInt(offset), bytes.slice(offset, offset + PIECE_BYTES))
  }
}

function exportName({ name, media_type, semantic_kind: kind }: FileEntry): string {
  const type = media_type ?? 'application/octet-stream'
  // Their document names the picture, whose type nobody knows yet.
  if ((kind === 'image' || kind === 'video') && type.includes('json')) {
    return projectExportFileName('application/octet-stream', name).replace(/\.bin$/, '')
  }
  if (kind === 'note') return projectExportFileName('text/markdown', name)
  return projectExportFileName(kind === 'presentation' ? PPTX : type, name)
}
