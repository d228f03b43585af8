/*
 * Stands in for the application's file storage with a map in memory, so that the preview can read,
 * save and share without a real disk. The repository answers the preview, the bridge gives out
 * addresses for local files, and the remaining methods let a test change a file behind the
 * preview's back. All of them work on the same map. A save is accepted only if the file still has
 * the text that was last read or saved through the repository.
 */
import type { DesktopBridge } from '@quillstead/types/desktop-bridge'
import { sha256Hex } from '@quillstead/types/digests'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import type { ArtifactRepository } from '../../../renderer/artifacts/model/artifact-repository.ts'
import { chooseEditor } from '../../../renderer/artifacts/model/editor-choice.ts'
import {
  type ArtifactShareState,
  previewArtifactFromWorkspaceFile,
  type PreviewArtifact,
} from '../../../renderer/artifacts/model/preview-artifact.ts'
import { extensionOfArtifact } from '../../../renderer/artifacts/model/artifact-paths.ts'
import type { OpeningTimes } from './opening-times.ts'
import { samplePresentation } from './slide-samples.ts'

export interface SampleFile {
  name: string
  mimeType: string
  /**
   * The type decides how a file is read: a string is text that can be edited, bytes are handed
   * over as base64 and can't be saved as text.
   */
  content: string | Uint8Array<ArrayBuffer>
  /** What the file is said to have, when that is more than its content. */
  size?: number
  /** What has no file on the disk, as results of the agent. */
  hasNoFile?: true
}

/**
 * Its path is also written out where paths are made and taken apart below, so the three have to
 * change together.
 */
export const SAMPLE_WORKSPACE = { id: 'house', path: '/house', name: 'House' } as unknown as WorkspaceRecord

/** What the page offers to its tests. */
export interface SamplePage {
  disk: ReturnType<typeof createSampleDisk>
  show(name: string): void
  reload(): void
  openingTimes: OpeningTimes
}

/** Files that live as long as the page, with everything that can happen to them. */
export function createSampleDisk(files: readonly SampleFile[]) {
  // Entries are copies under their names, so the samples passed in stay as they are, and of two
  // files with one name the later counts. The fixed time keeps what the page shows the same on
  // every run.
  const disk = new Map(files.map((file) => [file.name, { ...file, modifiedMs: Date.parse('2026-03-12T14:41:00') }]))
  /** Thrown by the next reads and saves, until it is taken away. */
  const failures: { read?: unknown; save?: unknown } = {}
  // For each file, the text that the preview last saw, by which saveText notices a change from
  // outside.
  const known = new Map<string, string>()

  const artifactOf = (name: string): PreviewArtifact => {
    // The file must exist. Without a stated size the length of the content is taken, which for
    // text counts characters and not bytes.
    const { mimeType, content, size = content.length, modifiedMs, hasNoFile } = disk.get(name)!
    const node = {
      name,
      path: `/house/${name}`,
      relativePath: name,
      kind: 'file',
      mimeType,
      size,
    } as const
    const artifact = previewArtifactFromWorkspaceFile({ ...node, modifiedMs }, SAMPLE_WORKSPACE)
    return hasNoFile ? { ...artifact, localPath: undefined } : artifact
  }

  const repository: ArtifactRepository = {
    async *readTextParts({ artifact }) {
      // Never ends by itself: each step gives the whole text as it is on the disk at that moment,
      // so the reader has to stop asking.
      for (;;) yield String(disk.get(artifact.title)!.content)
    },
    getCapabilities: ({ artifact }) => ({
      canLink: false,
      canShare: new URLSearchParams(location.search).has('share'),
      canOpenInFileManager: true,
      canDownload: false,
      canRemove: false,
      canInlineEdit:
        chooseEditor({ extension: extensionOfArtifact(artifact), mimeType: artifact.mimeType }) !== undefined,
      canOpenWith: true,
      canCopyPath: true,
    }),
    async read({ artifact: { title, path } }) {
      // Comes before the look at the disk, so a set failure also hides that a file is missing. A
      // missing file by itself isn't an error but an answer with that mark.
      if (failures.read) throw failures.read
      const file = disk.get(title)
      const described = { path, fileName: title, mimeType: file?.mimeType ?? '', size: file?.content.length ?? 0 }
      if (!file) return { ...described, isBinary: false, missing: true }
      // Chosen by name, before the type of the content is looked at: its slides come from the
      // sample presentation and its bytes are never used.
      if (title === 'Seed packets.pptx') return { ...described, isBinary: true, presentation: samplePresentation(path) }
      if (typeof file.content !== 'string')
        return { ...described, isBinary: true, base64Content: file.content.toBase64() }
      // From here on a save is measured against this text. Binary files don't get this far.
      known.set(title, file.content)
      const contentSha256 = await sha256Hex(new TextEncoder().encode(file.content))
      return {
        ...described,
        isBinary: false,
        textContent: file.content,
        contentSha256,
        modifiedMs: file.modifiedMs,
        editable: true,
      }
    },
    async saveText({ artifact: { title }, text }) {
      if (failures.save) throw failures.save
      const file = disk.get(title)!
      // If "A" was read and another program wrote "B", saving "C" throws and "B" stays. A file
      // that was never read as text counts as changed too. The code on the error tells a conflict
      // from other failures.
      if (file.content !== known.get(title)) {
        throw Object.assign(new Error('文件已被其他程序修改'), { code: 'WORKSPACE_FILE_CONFLICT' })
      }
      // Without this the next save would take the preview's own text for a foreign change.
      known.set(title, text)
      disk.set(title, { ...file, content: text, modifiedMs: Date.now() })
    },
    getShareContents: async ({ artifact: { title } }) =>
      title.endsWith('.html')
        ? { brought: ['look.css', 'Photos/Rope Walk.jpg'], left: ['about.html'] }
        : { brought: [], left: [] },
    async share() {
      const url = 'https://quillstead.example/s/7k2mfp'
      return { shareId: '1', url } as ArtifactShareState
    },
    async revokeShare() {},
    listOpenMethods: async () => [{ id: 'default', label: 'Writer', mode: 'default', isDefault: true }],
    openWithMethod: async () => {},
  }

  /** What the shell says about addresses of local files. */
  const bridge: Partial<DesktopBridge> = {
    async invokeResult(command, payload) {
      const { filePath = '' } = payload as { filePath?: string }
      // Turns the full path back into the name that is the key of the map. An unknown file or
      // another command gets an error as its answer; nothing is thrown.
      const file = disk.get(filePath.replace('/house/', ''))
      if (command !== 'workspace_create_local_preview_url' || !file)
        return { error: { code: 'NOT_FOUND', message: '' } }
      return { previewUrl: URL.createObjectURL(new Blob([file.content], { type: file.mimeType })) }
    },
  }

  return {
    repository,
    bridge,
    artifactOf,
    failures,
    // Replaces a file of the same name entirely, whereas write keeps its media type and other
    // fields. Neither touches the known text, which is why a later save can meet a conflict.
    add: (file: SampleFile) => void disk.set(file.name, { ...file, modifiedMs: Date.now() }),
    find: (name: string): SampleFile => disk.get(name)!,
    names: () => [...disk.keys()],
    read: (name: string) => disk.get(name)?.content,
    /** As another program would. */
    write: (name: string, content: string) =>
      void disk.set(name, { ...disk.get(name)!, content, modifiedMs: Date.now() }),
    remove: (name: string) => void disk.delete(name),
  }
}
