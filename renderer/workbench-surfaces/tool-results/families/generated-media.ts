/*
 * Builds blocks for images, videos and other made things, and shows a status and a title as rows
 * while there is no usable source. Sources are gathered from the artifact's links and from several
 * spellings in the payload and its data, then filtered by the accepted-source helpers. Images read
 * payload.data directly, whereas videos and other artifacts go through dataRecord and also know
 * the call's arguments and presentation.
 */
import type { JsonObject } from '@quillstead/types/json-object'
import { translate, translateValue } from '../../../shell/text/translate.ts'
import type { ImageBlock, KeyValuesBlock, ToolResultBlock } from '../types/blocks.ts'
import type { ToolCallView, ToolPresentation } from '../types/calls.ts'
import { acceptedImageSources, acceptedMediaSources } from '../values/media-sources.ts'
import { dataRecord, firstScalarText, recordOrEmpty } from '../values/readers.ts'
import {
  commonRow,
  keyValueRow,
  lifecycleTone,
  rowBlocks,
  statusTone,
  toolResultStatusLabel,
} from '../values/tones-and-rows.ts'

/** New images, or how far they are. */
export function buildImageGenerationBlocks(payload: JsonObject): ToolResultBlock[] {
  const data = recordOrEmpty(payload.data)
  const artifact = recordOrEmpty(payload.artifact)
  const { assets, thumbnail } = recordOrEmpty(artifact.links)
  const images = acceptedImageSources([assets, ...imagesOf(payload), ...imagesOf(data)])
  // Thumbnails are used only when no full image was accepted, so that a picture and its small copy
  // don't both appear.
  const sources = images.length > 0 ? images : acceptedImageSources([thumbnail, payload.thumbnail, data.thumbnail])
  // The prompt serves as a title before the general word for an untitled image does.
  const title =
    firstScalarText(artifact.title, payload.title, data.title, payload.prompt, data.prompt) ||
    translate('desktop.toolResults.artifacts.untitled.image')
  if (sources.length > 0)
    return sources.map((source, index) => imageBlock(source, title, sources.length > 1 ? index + 1 : 0))

  const status = firstScalarText(artifact.status, payload.status, data.status)
  // Only the lookup uses the trimmed, lower-case word: ' Queued ' is looked up as 'queued', and
  // the status as written is the fallback.
  const word = status.trim().toLowerCase()
  const label = translateValue('desktop.toolResults.artifacts.imageStatus', word, undefined, status)
  return rowBlocks(
    commonRow('status', 'status', label, lifecycleTone(status)),
    keyValueRow('title', translate('desktop.toolResults.artifacts.kinds.image'), title),
  )
}

/** A new video, or how far it is. */
export function generatedVideoBlocks(
  call: ToolCallView,
  payload: JsonObject,
  entry: ToolPresentation,
): ToolResultBlock[] {
  const data = dataRecord(payload) ?? {}
  const links = recordOrEmpty(artifactOf(payload).links)
  const videoUrl = data.video_url ?? data.videoUrl
  // The order matters, as only the first accepted source is played: artifact links, then assets,
  // then the image fields, then the video address.
  const [source] = acceptedMediaSources([links.assets, data.assets, ...imagesOf(data), videoUrl])
  if (!source) return artifactStatusBlocks(call, payload, entry)
  const [poster] = acceptedMediaSources([links.thumbnail, data.thumbnail])
  // The poster is left out altogether when no thumbnail was accepted.
  return [{ kind: 'video', source, title: titleOf(call, payload, entry), ...(poster && { poster }) }]
}

/** What has become of something that a tool was to make. */
export function artifactStatusBlocks(
  call: ToolCallView,
  payload: JsonObject,
  entry: ToolPresentation,
): KeyValuesBlock[] {
  // The artifact's own status goes before that of the data around it.
  const status = firstScalarText(artifactOf(payload).status, dataRecord(payload)?.status)
  return rowBlocks(
    commonRow('status', 'status', toolResultStatusLabel(status), statusTone(status)),
    keyValueRow('title', artifactKindLabel(entry), titleOf(call, payload, entry)),
  )
}

function artifactKindLabel({ surfaceKind }: ToolPresentation): string {
  // Doubles as the fallback for a surfaceKind that has no translation; a missing kind is looked up
  // as 'other'.
  const other = translate('desktop.toolResults.artifacts.kinds.other')
  return translateValue('desktop.toolResults.artifacts.kinds', surfaceKind ?? 'other', undefined, other)
}

function titleOf(call: ToolCallView, payload: JsonObject, { surfaceKind }: ToolPresentation): string {
  const { title, name } = call.arguments ?? {}
  const other = translate('desktop.toolResults.artifacts.untitled.other')
  // What the answer says goes before what was asked for: the artifact's title, the data's, then
  // title and name from the arguments, and last an untitled text for the kind.
  return (
    firstScalarText(artifactOf(payload).title, dataRecord(payload)?.title, title, name) ||
    translateValue('desktop.toolResults.artifacts.untitled', surfaceKind ?? 'other', undefined, other)
  )
}

function artifactOf(payload: JsonObject): JsonObject {
  // An artifact beside the data wins over one within it.
  return recordOrEmpty(payload.artifact ?? dataRecord(payload)?.artifact)
}

/**
 * Gives three entries, some possibly undefined or lists, and leaves the sorting out to the caller.
 * Of two spellings only one is taken, the snake-case one first.
 */
function imagesOf({ images, image_urls, imageUrls, image_url, imageUrl }: JsonObject): unknown[] {
  return [images, image_urls ?? imageUrls, image_url ?? imageUrl]
}

/** Images of one call are told apart by their number. */
function imageBlock(source: string, title: string, number: number): ImageBlock {
  const alt = number > 0 ? translate('desktop.toolResults.artifacts.numbered', { title, number }) : title
  return { kind: 'image', source, alt }
}
