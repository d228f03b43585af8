/*
 * Turns the picture names in slide edits into files that a deck can be built from. One function
 * tells beforehand which names need permission to read, the other resolves them: a UUID to an
 * attachment, a disk name to its real path, anything else to the conversation's own files. Stored
 * content is streamed into the call's folder, while files on disk are used where they are.
 */
import { stat } from 'node:fs/promises'
import path from 'node:path'
import { writeNewFile } from '@quillstead/desktop-host-storage/durable-files'
import type { ContentRef } from '@quillstead/agent-protocol/common'
import { isUuidText } from '@quillstead/types/uuid'
import type { SlideEdit } from '../../presentations/deck-work.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import { locate, type Place, placeToRead, type Workplace } from '../../tool-contract/workplace.ts'
import { findAttachment } from '../attachments/attachment-tools.ts'
import type { AuthorDependencies, AuthorScene } from './author-scene.ts'

/**
 * 33,554,432 bytes. Only files on disk are measured against it, and one of exactly this size still
 * passes.
 */
const MAX_PICTURE = 32 * 1024 * 1024

/** Those that lie on the disk, for the question whether they may be read. */
export async function picturePlaces(edits: readonly SlideEdit[], workplace: Workplace): Promise<Place[]> {
  return Promise.all(
    pictureNames(edits)
      .filter((name) => isOnDisk(name, workplace))
      .map((name) => locate(name, workplace)),
  )
}

/** Files with the pictures that slides name. What isn't found is missing: the slide that wants it can't be made. */
export async function findPictures(
  edits: readonly SlideEdit[],
  { journal, contents, ownFiles }: Pick<AuthorDependencies, 'journal' | 'contents' | 'ownFiles'>,
  { workplace, call, folder }: AuthorScene,
): Promise<Record<string, string>> {
  async function copy(content: ContentRef, index: number): Promise<string> {
    const file = path.join(folder, `picture-${index}`)
    await writeNewFile(file, contents.stream(content))
    return file
  }

  async function find(name: string, index: number): Promise<string | null> {
    if (isUuidText(name)) return copy(findAttachment(journal, name, call).contentRef!, index)
    if (isOnDisk(name, workplace)) {
      const { real, shown } = await placeToRead(name, workplace, call.isAllowed)
      // A failed stat becomes null, and so does a folder, which leaves the name out of the result
      // instead of failing the whole search.
      const status = await stat(real).catch(() => null)
      if (status && status.size > MAX_PICTURE) throw new ToolFailure(`${shown} is too large for a slide`)
      return status?.isFile() ? real : null
    }
    const own = ownFiles.ofConversation(call.conversationId).find((file) => file.name === name)
    return own ? copy(contents.byId(own.artifact.current.content), index) : null
  }

  const names = pictureNames(edits)
  // The index comes from the list without duplicates, so parallel copies write to separate files:
  // picture-0, picture-1 and so on.
  const found = await Promise.all(names.map(async (name, index) => [name, await find(name, index)] as const))
  return Object.fromEntries(found.filter((one): one is [string, string] => one[1] !== null))
}

function pictureNames(edits: readonly SlideEdit[]): string[] {
  return [...new Set(edits.flatMap(({ page }) => page?.picture || []))]
}

/** A conversation without a folder has files of its own, which have no paths. */
function isOnDisk(name: string, { folder }: Workplace): boolean {
  // With a folder, every name but a UUID counts as a path. Without one, “chart.png” is sought
  // among own files, but “~/chart.png” on disk.
  return (folder !== null || path.isAbsolute(name) || name.startsWith('~')) && !isUuidText(name)
}
