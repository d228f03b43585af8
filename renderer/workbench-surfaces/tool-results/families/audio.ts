/*
 * Recognises answers about generated sound and turns them into a player block, plain rows or an
 * error. The location is worked out first, from a media tag, the answer or the call, because it
 * decides whether the call is claimed, which format is named and whether the player gets an
 * address or a local path. Calls that do not qualify get null.
 */
import type { JsonObject } from '@quillstead/types/json-object'
import { trimmedText } from '@quillstead/types/untested-values'
import { translate } from '../../../shell/text/translate.ts'
import { toolKey } from '../presentations.ts'
import type { Family, KeyValueRow, ToolResultBlock } from '../types/blocks.ts'
import { presentIn, rawTextIn, wordsIn } from '../values/members.ts'
import { lastSegment } from '../values/names.ts'
import { dataRecord, firstRawText } from '../values/readers.ts'
import { booleanTone, commonRow, rowBlocks, rowsOf, textBlocks } from '../values/tones-and-rows.ts'
import { namedRow } from '../values/words.ts'

const SPEECH_TOOLS = [
  'text_to_speech',
  'tts',
  'tts_tool',
  'speech_synthesis',
  'voice_synthesis',
  'audio_generation',
  'audio_generate',
]

/**
 * The extension may be followed by a query or a fragment, so 'b.mp3?x=1' matches too.
 */
const AUDIO_FILE = /\.(mp3|m4a|aac|wav|ogg|opus|flac|webm)([?#].*)?$/i
/**
 * Places that match go to the player as they are. A `file:` address is left out on purpose of the
 * split in soundBlocks: it goes through localPath instead.
 */
const AUDIO_ADDRESS = /^(https?:\/\/|data:audio\/|blob:|quillstead-attachment:\/\/)/i

/** Speech and other sound that was made, or why there is none. */
export const audioResultBlocks: Family = (call, value) => {
  const record = dataRecord(value)
  const answer = record ?? {}
  // A plain text is searched for a tag as a whole; a record only in its `media_tag`.
  const tag = record ? rawTextIn(answer, 'media_tag') : firstRawText(value)
  // The requested output path is the last resort and counts only beside a record, so a bare text
  // does not pass off the request as a result.
  const place =
    mediaTagPath(tag) ||
    wordsIn(answer, 'file_path', 'audio_path', 'path', 'url') ||
    (record ? wordsIn(call.arguments ?? {}, 'output_path') : '')
  // A missing `success` is no failure: it takes an explicit false or a filled error text.
  const hasFailed = answer.success === false || trimmedText(answer.error) !== ''
  const tellsOfVoice = ['provider', 'voice_compatible'].some((name) => presentIn(answer, name) !== undefined)
  // For a speech tool any one sign is enough, even a failure. Another tool needs an audio file
  // name plus a tag or a voice member: `{ path: '/a/b.mp3' }` alone gives null, and with a
  // provider it is claimed.
  const isAudio = SPEECH_TOOLS.includes(toolKey(call))
    ? place || tag || hasFailed || tellsOfVoice
    : AUDIO_FILE.test(place) && (tag || tellsOfVoice)
  if (!isAudio) return null
  return hasFailed ? failureBlocks(answer) : soundBlocks(answer, place)
}

function failureBlocks(answer: JsonObject): ToolResultBlock[] {
  const { status, success, provider } = answer
  return [
    ...rowBlocks(
      commonRow('status', 'status', status ?? success, booleanTone(success)),
      namedRow('provider', provider),
    ),
    ...textBlocks(rawTextIn(answer, 'error', 'message'), 'error'),
  ]
}

function soundBlocks(answer: JsonObject, place: string): ToolResultBlock[] {
  const rows = rowsOf(
    namedRow('provider', answer.provider),
    namedRow('format', fileExtensionLabel(place)),
    deliveryRow(presentIn(answer, 'voice_compatible')),
    commonRow('path', 'path', place),
  )
  // Without a place there is nothing to play, so the rows stand alone; otherwise they travel
  // inside the audio block.
  if (!place) return rowBlocks(...rows)
  const title = lastSegment(place.replace(/[?#].*$/, '')) || translate('desktop.toolResults.items.speechFile')
  const isAddress = AUDIO_ADDRESS.test(place)
  return [{ kind: 'audio', title, ...(isAddress ? { source: place } : { path: localPath(place) }), rows }]
}

function deliveryRow(isVoice: unknown): KeyValueRow | undefined {
  // An unknown value gives no row, since calling it plain audio would be a claim the answer did
  // not make.
  if (typeof isVoice !== 'boolean') return undefined
  return namedRow('delivery', translate(`desktop.toolResults.items.${isVoice ? 'voiceMessage' : 'plainAudio'}`))
}

/** Some tools answer "[[audio_as_voice]] MEDIA:/a/b.mp3". */
export function mediaTagPath(text: string): string {
  // The dot does not match a line break, so the path ends with its line, while spaces inside it
  // survive.
  const [, path = ''] = /\bMEDIA:(.*)/i.exec(text.replace(/\[\[audio_as_voice\]\]/gi, '')) ?? []
  return path.trim()
}

function fileExtensionLabel(place: string): string {
  const [, extension = ''] = /\.([a-z\d]+)([?#].*)?$/i.exec(place) ?? []
  return extension.toUpperCase()
}

/** The path in a file's address. Paths of Windows begin with a letter. */
function localPath(place: string): string {
  // `URL.parse` gives null for a malformed address instead of throwing, and the place is then
  // returned as it came.
  const address = /^file:/i.test(place) ? URL.parse(place) : null
  if (!address) return place
  try {
    // '/C:/a%20b.mp3' becomes 'C:/a b.mp3'; a path without a drive letter keeps its leading slash.
    // Decoding throws on a broken percent sequence, hence the catch.
    return decodeURIComponent(address.pathname).replace(/^\/(?=[a-z]:)/i, '')
  } catch {
    return place
  }
}
