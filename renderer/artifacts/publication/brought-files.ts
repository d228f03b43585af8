import { mayLieAbove, siteMediaType } from '@quillstead/types/site-rules'
import { requireCommandResult } from '../../shell/bridge/desktop-bridge.ts'
import { readLocalFile } from '../../shell/bridge/local-files.ts'
import type { ArtifactShareContents } from '../model/artifact-repository.ts'

export interface FileBeside {
  /** From the workspace on, with slashes. */
  readonly path: string
  readonly mediaType: string
  /** Missing of what isn't text. */
  readonly text?: string
  readonly base64: string
}

export interface BroughtFiles {
  readonly contents: ArtifactShareContents
  /** The first of these paths at which there is a file. Null when none can come along. */
  bring(paths: readonly string[]): Promise<FileBeside | null>
  leave(path: string): void
}

/** Of all files together. A copy that is larger opens too slowly for anybody. */
const MAX_BYTES = 20 * 1024 * 1024

/** A document may name any file of its workspace. With `allowed` only those come that the user has read of. */
export function openBroughtFiles(workspaceRoot: string, allowed?: readonly string[]): BroughtFiles {
  const files = new Map<string, Promise<FileBeside | null>>()
  const brought = new Set<string>()
  const left = new Set<string>()
  let size = 0

  async function read(path: string): Promise<FileBeside | null> {
    const isOutside = path.split('/').includes('..')
    if (isOutside || (allowed && !allowed.includes(path))) return null
    try {
      const place = `${workspaceRoot}/${path}`
      const file = requireCommandResult(await readLocalFile(place, MAX_BYTES, { workspaceRoot }))
      const mediaType = siteMediaType(path, file.mimeType)
      if (file.missing || file.truncated || size + file.size > MAX_BYTES) return null
      // Nothing else shows in a page, or makes one up, however it is named there.
      if (!mayLieAbove(mediaType)) return null
      size += file.size
      const { textContent: text, base64Content } = file
      const base64 = base64Content ?? new TextEncoder().encode(text).toBase64()
      return { path, mediaType, ...(text !== undefined && { text }), base64 }
    } catch {
      // Such as a folder, or a link that leads out of the workspace.
      return null
    }
  }

  return {
    get contents() {
      return { brought: [...brought], left: [...left] }
    },
    async bring(paths) {
      for (const path of paths) {
        const reading = files.get(path) ?? read(path)
        files.set(path, reading)
        const file = await reading
        if (!file) continue
        brought.add(path)
        return file
      }
      left.add(paths[0]!)
      return null
    },
    leave: (path) => void left.add(path),
  }
}
