import { stat } from 'node:fs/promises'
import path from 'node:path'
import { PPTX_MEDIA_TYPE } from '@quillstead/artifact-contract/media-types'
import { ArtifactKind } from '@quillstead/agent-protocol/resource_records'
import { Type } from '@sinclair/typebox'
import type { ArtifactStore } from '../../artifacts/artifact-store.ts'
import type { DeckPublisher } from '../../artifacts/published-deck.ts'
import type { ContentStore } from '../../content/content-store.ts'
import { createFileExaminer, FileChanged, streamFile } from '../../files/file-contents.ts'
import { MAX_OPENED_BYTES } from '../../files/folder-files.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import { defineTool, type Tool } from '../../tool-contract/tool.ts'
import { locate, type Place } from '../../tool-contract/workplace.ts'
import { findPagePart } from './page-parts.ts'
import { titleOf } from './titles.ts'

/** Publishing a file again makes a new version of the artifact that it is already. */
export function createPublishTool(artifacts: ArtifactStore, contents: ContentStore, decks: DeckPublisher): Tool {
  const examine = createFileExaminer()

  /** All of it, as it was at one moment. */
  async function copy({ real, shown }: Place, signal: AbortSignal) {
    const status = await stat(real)
    if (!status.isFile()) throw new ToolFailure(`${shown} is no file`)
    if (status.size > MAX_OPENED_BYTES) throw new ToolFailure(`${shown} is too large (${status.size} bytes)`)
    try {
      const { revision, mediaType } = await examine(real)
      return await contents.receiveStream(unlessAborted(signal, streamFile(real, revision)), mediaType)
    } catch (error) {
      if (error instanceof FileChanged) throw new ToolFailure(`Something is writing to ${shown}. Try again later.`)
      throw error
    }
  }

  return defineTool({
    key: 'device.workspace.file.publish@1',
    name: 'publish_workspace_file',
    description:
      'Shows the user a finished file of the workspace folder as a result, and keeps it as it is now. Not for notes.',
    parameters: Type.Object({
      path: Type.String({ minLength: 1 }),
      title: Type.Optional(Type.String({ description: 'Default: the name of the file' })),
    }),
    async run({ path: name, title }, workplace, { conversationId, invocationId, signal }) {
      const place = await locate(name, workplace)
      if (!place.isInside) throw new ToolFailure(`${place.shown} lies outside the workspace`)
      const part = /\.html?$/i.test(place.real) ? await findPagePart(place.real) : null
      if (part !== null) {
        throw new ToolFailure(
          `This page needs ${part}, which a single file would lack. The user sees it already, whole.`,
        )
      }
      const content = await copy(place, signal)
      const known = artifacts.ofConversation(conversationId).find((artifact) => artifact.path === place.shown)
      const shownTitle = known?.title ?? titleOf(title ?? path.posix.basename(place.shown))
      const isDeck = content.mediaType === PPTX_MEDIA_TYPE && (!known || known.kind === ArtifactKind.PRESENTATION)
      const deck = isDeck ? await decks.prepare(content, shownTitle, signal) : undefined
      return {
        artifact_id: known?.id ?? invocationId,
        title: shownTitle,
        path: place.shown,
        media_type: content.mediaType,
        content_id: content.contentId!.value,
        ...(deck?.preparedId !== undefined && { prepared_id: deck.preparedId }),
        ...(deck?.problem !== undefined && { problem: deck.problem }),
      }
    },
    tell: ({ path: shown, title, problem }) =>
      `The user sees ${shown} as “${title}”.${problem ? ` Its slides can’t be shown here, though: ${problem}` : ''}`,
    commit({ artifact_id, title, path: shown, media_type, content_id, prepared_id }, call) {
      const content = prepared_id
        ? (id: string, version: number) => decks.describe(prepared_id, id, version)
        : contents.byId(content_id)
      if (artifact_id !== call.invocationId) artifacts.renew(call, artifact_id, content)
      else artifacts.create(call, { kind: kindOf(media_type), title, path: shown, content })
    },
  })
}

async function* unlessAborted<Piece>(signal: AbortSignal, pieces: AsyncIterable<Piece>): AsyncGenerator<Piece> {
  for await (const piece of pieces) {
    signal.throwIfAborted()
    yield piece
  }
}

/** Presentations, pictures and films have places of their own. */
function kindOf(mediaType: string): ArtifactKind {
  if (mediaType === PPTX_MEDIA_TYPE) return ArtifactKind.PRESENTATION
  if (mediaType.startsWith('image/')) return ArtifactKind.IMAGE
  return mediaType.startsWith('video/') ? ArtifactKind.VIDEO : ArtifactKind.FILE
}
