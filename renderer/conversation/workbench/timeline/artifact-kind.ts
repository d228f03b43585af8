/*
 * Sorts a delivered thing into one kind by tests in a fixed order: web application, note, media
 * family, then the rows of `KINDS`, where either the media type or the extension is enough. What
 * matches nothing is a `file`.
 */
import type { ConversationEntryArtifact } from '../../domain/entry.ts'
import { isWebApplication } from '../media/web-application.ts'

export type ArtifactKind =
  | 'application'
  | 'note'
  | 'image'
  | 'audio'
  | 'video'
  | 'spreadsheet'
  | 'presentation'
  | 'page'
  | 'document'
  | 'file'

/** What the card of a delivered thing calls it. */
export function artifactKindOf({
  name,
  mediaType,
  semanticKind = '',
}: Pick<ConversationEntryArtifact, 'name' | 'mediaType' | 'semanticKind'>): ArtifactKind {
  const media = mediaType.trim().toLowerCase()
  const extension = /\.([^.]+)$/.exec(name)?.[1]?.toLowerCase() ?? ''
  if (isWebApplication(semanticKind, mediaType)) return 'application'
  if (semanticKind.trim().toLowerCase() === 'note') return 'note'
  const family = (['image', 'audio', 'video'] as const).find((each) => media.startsWith(`${each}/`))
  if (family) return family
  return KINDS.find(([, words, extensions]) => words.test(media) || extensions.has(extension))?.[0] ?? 'file'
}

/**
 * The first matching row wins, so `document` must stay last: `quotes.csv` with `text/csv` also
 * fits its `^text/`, and the media type of an xlsx file contains "document" as well as
 * "spreadsheet".
 */
const KINDS: ReadonlyArray<[ArtifactKind, RegExp, ReadonlySet<string>]> = [
  ['spreadsheet', /spreadsheet|excel/, new Set(['csv', 'tsv', 'xls', 'xlsx'])],
  ['presentation', /presentation|powerpoint/, new Set(['key', 'odp', 'ppt', 'pptx'])],
  ['page', /^text\/html\b/, new Set(['htm', 'html'])],
  ['document', /^text\/|document|pdf/, new Set(['doc', 'docx', 'md', 'pages', 'pdf', 'rtf', 'txt'])],
]
