/*
 * Enters what a message has brought into a map of artifacts that its callers share, and returns
 * the ids concerned. One function takes the artifacts listed in the message itself, the other
 * derives workspace files from its completed tool calls. The first has to run before the second on
 * the same map: a published file counts only if its artifact is already there. Entries are
 * replaced as a whole, and a file that is gone stays in the map marked as missing.
 */
import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import { isJsonObject, type JsonObject, membersOrNone } from '@quillstead/types/json-object'
import { listOrEmpty, textOrEmpty } from '@quillstead/types/untested-values'
import { fileNameOfPath, normalizePathSlashes } from '../../artifacts/model/artifact-paths.ts'
import { type ActivityId, ArtifactId, type RunId } from '../domain/identifiers.ts'
import type { ConversationArtifact } from '../domain/snapshot.ts'
import type { ChatStreamItem, LedgerMessage } from './ledger-message.ts'
import { ledgerText } from './ledger-texts.ts'
import type { ArtifactMap } from './message-cache.ts'
import { membersOrUndefined, someTextOf } from './wire-readers.ts'

/** Who has produced something, and when. */
export interface ArtifactOrigin {
  messageId: string
  runId?: RunId
  activityId?: ActivityId
  /**
   * Stands in where an entry or a tool call has no readable time of its own.
   */
  time: number
}

/** Everything that the message has brought, besides files of the workspace. */
export function projectMessageArtifacts(
  { artifacts: entries = [] }: LedgerMessage,
  { runId, activityId, time }: ArtifactOrigin,
  artifacts: ArtifactMap,
): ArtifactId[] {
  return entries.flatMap((entry) => {
    // An entry without either id is skipped, since nothing could refer to it.
    const name = someTextOf(entry.artifact_id) ?? someTextOf(entry.output_id)
    if (!name) return []
    const id = ArtifactId(name)
    // Links of the entry itself go before those within its content; the two aren't merged.
    const links = membersOrUndefined(entry.links) ?? membersOrUndefined(membersOrUndefined(entry.content)?.links)
    const source = links && remoteSourceOf(links)
    const preview = membersOrUndefined(entry.preview_descriptor)
    const authoring = membersOrUndefined(entry.authoring)
    // A later entry with the same id replaces the earlier one. For the media type the preview goes
    // first, then the kind, then the unknown type. An unreadable time counts as 0, so the later of
    // the two times wins, and if both are 0 the time of the origin is taken.
    artifacts.set(
      id,
      withoutAbsent<ConversationArtifact>({
        id,
        name: textOrEmpty(entry.title).trim() || ledgerText('results.title'),
        semanticKind: someTextOf(entry.kind),
        source,
        links: links && shownLinks(links),
        canonicalIdentity: `agent-runtime:${name}`,
        previewDescriptor: preview,
        mediaType:
          someTextOf(preview?.media_type) ?? MEDIA_TYPES_OF_KINDS.get(textOrEmpty(entry.kind)) ?? UNKNOWN_MEDIA_TYPE,
        availability: entry.status === 'failed' ? 'missing' : 'available',
        draftText: authoring?.status === 'generating' ? textOrEmpty(authoring.content) : undefined,
        runId,
        activityId,
        provenance: source
          ? { sourceKind: 'materialized_remote_media', sourceUrl: source }
          : { sourceKind: 'rust_agent_v1' },
        updatedAt: Math.max(timeOf(entry.updated_at, 0), timeOf(entry.committed_at, 0)) || time,
      }),
    )
    return [id]
  })
}

/** The files that tools have written or published. What they have deleted or moved away isn't there any more. */
export function projectToolFileArtifacts(
  { tool_results = {} }: LedgerMessage,
  streamItems: readonly ChatStreamItem[],
  { messageId, runId, activityId, time }: ArtifactOrigin,
  artifacts: ArtifactMap,
): ArtifactId[] {
  // A set, since several calls may write the same file: its id is returned once, at the place of
  // the first write.
  const written = new Set<ArtifactId>()
  // The order of the stream matters: a file written and then deleted ends up missing, one deleted
  // and then written is available again.
  for (const { type, tool_call: call, timestamp } of streamItems) {
    const tool = textOrEmpty(call?.function_name)
    if (type !== 'tool_call' || !call || !FILE_WRITING_TOOLS.has(tool)) continue
    const result = tool_results[call.tool_call_id]?.result
    // Only a call that has completed without an error and has an object as its result is taken to
    // have changed files.
    if (call.status !== 'completed' || call.error || !isJsonObject(result)) continue
    const updatedAt = timeOf(call.end_time ?? timestamp, time)
    // This call does more than answer: it also writes the path into the published artifact. If it
    // says no, no workspace file is entered for the publication.
    if (tool === PUBLISHING_TOOL && !isCopyOf(result, artifacts)) continue
    for (const { path, removed } of listPatchedFiles(tool, result)) {
      // The identity knows only the path, while the id below also holds the run or message. That
      // is how a deletion finds the same file as entered by other runs.
      const canonicalIdentity = `workspace-file:${path}`
      if (removed) {
        // Setting a key that exists adds no entry, so the map can be changed while it is walked
        // through.
        for (const [id, artifact] of artifacts) {
          if (artifact.canonicalIdentity !== canonicalIdentity) continue
          artifacts.set(id, { ...artifact, availability: 'missing', updatedAt })
        }
        continue
      }
      // Half of a character can't be encoded.
      const id = ArtifactId(`rust-workspace-file:${runId ?? messageId}:${encodeURIComponent(path.toWellFormed())}`)
      // The same path in the same run gives the same id, so a second write replaces the entry
      // instead of adding one.
      written.add(id)
      artifacts.set(
        id,
        withoutAbsent<ConversationArtifact>({
          id,
          canonicalIdentity,
          name: fileNameOfPath(path),
          source: path,
          mediaType: mediaTypeFromExtension(path),
          availability: 'available',
          runId,
          activityId,
          provenance: { sourceKind: 'rust_tool_result', toolName: tool },
          updatedAt,
        }),
      )
    }
  }
  return [...written]
}

export interface PatchedFile {
  path: string
  removed?: boolean
}

/**
 * A patch reports a list of files, the other tools one path on the result itself. A rename from
 * "a.md" to "b.md" gives two entries, first "a.md" as removed, then "b.md" as written.
 */
export function listPatchedFiles(toolName: string, result: JsonObject): PatchedFile[] {
  if (toolName !== 'apply_file_patch') return patched(result.path)
  return listOrEmpty(result.files).flatMap((file) => {
    const { operation, path, to_path } = membersOrNone(file)
    if (operation === 'delete') return patched(path, true)
    return operation === 'rename' ? [...patched(path, true), ...patched(to_path)] : patched(path)
  })
}

/**
 * "Notes.MD" gives "md" and so text/markdown. Without a dot the whole path is looked up, so
 * "Makefile" comes out as the unknown type.
 */
export function mediaTypeFromExtension(path: string): string {
  const extension = path.slice(path.lastIndexOf('.') + 1).toLowerCase()
  return MEDIA_TYPES.get(extension) ?? UNKNOWN_MEDIA_TYPE
}

/**
 * Milliseconds since 1970. Anything that isn't a readable date gives the fallback, never NaN,
 * which would spoil the comparison of times above.
 */
export function timeOf(time: unknown, fallback: number): number {
  const milliseconds = Date.parse(textOrEmpty(time))
  return Number.isNaN(milliseconds) ? fallback : milliseconds
}

const PUBLISHING_TOOL = 'device.workspace.file.publish@1'
const FILE_WRITING_TOOLS: ReadonlySet<string> = new Set([
  'write_file',
  'edit_file',
  'apply_file_patch',
  PUBLISHING_TOOL,
])
const UNKNOWN_MEDIA_TYPE = 'application/octet-stream'

/**
 * Asked only when the preview names no media type.
 */
const MEDIA_TYPES_OF_KINDS = new Map([
  ['note', 'text/markdown'],
  ['presentation', 'application/vnd.openxmlformats-officedocument.presentationml.presentation'],
  ['image', 'image/png'],
  ['video', 'video/mp4'],
  ['application', 'text/html'],
])

/**
 * A key may hold several extensions with spaces between them, and each becomes an entry: "js mjs
 * cjs" makes three. They have to be in lower case and without a dot, as that is how they are
 * looked up.
 */
const MEDIA_TYPES = new Map(
  Object.entries({
    'md markdown': 'text/markdown',
    'txt log csv': 'text/plain',
    json: 'application/json',
    'html htm': 'text/html',
    css: 'text/css',
    'js mjs cjs': 'text/javascript',
    'ts tsx': 'text/typescript',
    png: 'image/png',
    'jpg jpeg': 'image/jpeg',
    gif: 'image/gif',
    svg: 'image/svg+xml',
    pdf: 'application/pdf',
    docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
    xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
    pptx: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  }).flatMap(([extensions, mediaType]) => extensions.split(' ').map((extension) => [extension, mediaType] as const)),
)

/** Notes down where the published file lies. A presentation goes its own way from then on, and is no copy. */
function isCopyOf({ artifact_id, path }: JsonObject, artifacts: ArtifactMap): boolean {
  const id = ArtifactId(textOrEmpty(artifact_id))
  const published = artifacts.get(id)
  const materializedFrom = normalizePathSlashes(textOrEmpty(path))
  if (!published || !materializedFrom || published.semanticKind === 'presentation') return false
  artifacts.set(id, { ...published, provenance: { ...published.provenance, materializedFrom } })
  return true
}

/**
 * A list of one or none, so that callers can join the results without a test: a path that is empty
 * or no text simply disappears.
 */
function patched(path: unknown, removed?: true): PatchedFile[] {
  const normalized = normalizePathSlashes(textOrEmpty(path))
  return normalized ? [withoutAbsent<PatchedFile>({ path: normalized, removed })] : []
}

/**
 * Undefined rather than an empty object if there is neither an asset nor a thumbnail.
 */
function shownLinks(links: JsonObject): ConversationArtifact['links'] {
  const assets = listOrEmpty(links.assets).filter((asset) => typeof asset === 'string')
  const thumbnail = someTextOf(links.thumbnail)
  return assets.length > 0 || thumbnail ? { assets, ...(thumbnail && { thumbnail }) } : undefined
}

/**
 * The first link over http or https wins, with source before url before the assets. Others, such
 * as local paths, are passed over.
 */
function remoteSourceOf(links: JsonObject): string | undefined {
  return [links.source, links.url, ...listOrEmpty(links.assets)]
    .map(textOrEmpty)
    .find((link) => /^https?:\/\//i.test(link))
}
