/*
 * Works out what the workbench can open for a tool call. The tool's presentation tells the kind of
 * surface; ids, path and title are then searched for in the arguments and the answer, and a target
 * that lacks what its kind requires is dropped. A preview starts from the same target, but waits
 * until the call is complete and may turn it into a diff or a file. Produced artifacts go their
 * own way, straight from outputArtifacts.
 */
import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { translate } from '../../shell/text/translate.ts'
import { isCompletedToolCall } from './call-view.ts'
import { applicationBuildExecutionRecord, pythonFileExecutionRecord } from './execution-records.ts'
import { resolveToolPresentation } from './presentations.ts'
import type {
  ToolCallView,
  ToolOutputArtifact,
  ToolPresentation,
  ToolSurfaceKind,
  ToolSurfaceTarget,
} from './types/calls.ts'
import { lastSegment } from './values/names.ts'
import { isPositiveInteger } from './values/numbers.ts'
import { firstTrimmedText, recordOrEmpty } from './values/readers.ts'

/** What the call works with, as soon as it is known. */
export function toolSurfaceTarget(call: ToolCallView): ToolSurfaceTarget | undefined {
  // The state of the call isn't checked here, so a running call can have a target from its
  // arguments alone.
  const entry = resolveToolPresentation(call.name, call.presentationAlias)
  if (!entry?.surfaceKind) return undefined
  if (entry.surfaceKind === 'execution') return executionTarget(call, entry)
  const target = withoutAbsent<ToolSurfaceTarget>({
    kind: entry.surfaceKind,
    sourceToolCallId: call.toolCallId,
    ...readTarget(call, entry, entry.surfaceKind),
  })
  return isOpenable(target) ? target : undefined
}

/** What a click on a finished call opens: the change, the file or the result. */
export function toolPreviewTarget(call: ToolCallView): ToolSurfaceTarget | undefined {
  const previewKind = resolveToolPresentation(call.name, call.presentationAlias)?.previewKind
  // Nothing opens executions yet.
  if (!previewKind || previewKind === 'execution' || call.error || call.executionStatus !== 'complete') return undefined
  // A diff alone isn't enough for a preview: without an openable surface target nothing opens.
  const target = toolSurfaceTarget(call)
  if (!target) return undefined
  const { artifactId, resourceId, path, title } = target
  if (previewKind === 'artifact') return artifactId ? target : undefined
  if (previewKind === 'skill-package') return resourceId ? target : undefined
  const name = path ? lastSegment(path) : title
  // A diff of nothing but white space counts as none, and the call goes on to open its file.
  if (previewKind === 'change-or-file' && call.inlineDiff?.trim()) {
    return withoutAbsent<ToolSurfaceTarget>({
      kind: 'diff',
      sourceToolCallId: call.toolCallId,
      resourceId: call.id,
      path,
      title: name || translate('desktop.toolResults.files.viewChange'),
    })
  }
  // Tested again because the kind has changed. A kind that REQUIRED doesn't list passes the first
  // test without any id, but as a file it needs one of the ids or a path.
  const file = withoutAbsent<ToolSurfaceTarget>({ ...target, kind: 'files', title: name })
  return isOpenable(file) ? file : undefined
}

/** The first thing that the call has produced. */
export function toolOutputArtifactTarget(call: ToolCallView): ToolSurfaceTarget | undefined {
  const artifacts = call.outputArtifacts?.filter(({ availability }) => availability === 'available') ?? []
  const [first] = artifacts
  if (!first || !isCompletedToolCall(call)) return undefined
  // Kind and title come from the first artifact, while artifactIds lists all the available ones in
  // their order.
  return withoutAbsent<ToolSurfaceTarget>({
    kind: surfaceKindOf(first),
    sourceToolCallId: call.toolCallId,
    resourceId: first.id,
    artifactId: first.id,
    artifactIds: artifacts.map(({ id }) => id),
    title: first.name,
  })
}

/** Empty when the target has no name for people. */
export function surfaceTargetTitle({ title, path = '' }: ToolSurfaceTarget): string {
  // An empty title falls back to the path as well, which ?? would not do: "docs/a.md" gives
  // "a.md".
  return title || lastSegment(path)
}

/** Of these kinds, a target must have one of the members. */
const REQUIRED: Partial<Record<ToolSurfaceTarget['kind'], ReadonlyArray<keyof ToolSurfaceTarget>>> = {
  files: ['artifactId', 'fileId', 'runtimeContentId', 'resourceNodeId', 'path'],
  activity: ['resourceId'],
  'skill-package': ['resourceId'],
  terminal: ['resourceId'],
}

function isOpenable(target: ToolSurfaceTarget): boolean {
  // Kinds that aren't listed can be opened as they are. For the others an empty string counts as
  // absent.
  return REQUIRED[target.kind]?.some((member) => target[member]) ?? true
}

function executionTarget(call: ToolCallView, { canonicalKey }: ToolPresentation): ToolSurfaceTarget | undefined {
  // Whatever isn't this build is read as a Python run, so a further execution tool needs its own
  // branch here.
  const isBuild = canonicalKey === 'application.web.build@1'
  const execution = isBuild ? applicationBuildExecutionRecord(call) : pythonFileExecutionRecord(call)
  if (!execution) return undefined
  return withoutAbsent<ToolSurfaceTarget>({
    kind: 'execution',
    sourceToolCallId: call.toolCallId,
    resourceId: execution.executionId,
    title: execution.source.entrypoint,
    execution,
  })
}

/** Tools name the same things in many ways, some in their arguments, some in their answers. */
function readTarget(call: ToolCallView, { canonicalKey }: ToolPresentation, kind: ToolSurfaceKind) {
  const args = call.arguments ?? {}
  // The result wins over its text, which is read only when the result is null or undefined. The
  // text may be JSON, such as {"data": {"preview_id": "p1"}}.
  const answer = recordOrEmpty(call.result ?? call.resultText)
  // An answer may be wrapped twice, as in {result: {data: {…}}}. Where a wrapper is missing, the
  // record above it is used, so the three layers can be one and the same record.
  const inner = isJsonObject(answer.result) ? answer.result : answer
  const data = isJsonObject(inner.data) ? inner.data : inner
  // The innermost comes first, because the first layer that has a name wins.
  const layers = [data, inner, answer]
  const part = (name: string): JsonObject => layers.map((layer) => layer[name]).find(isJsonObject) ?? {}
  const artifact = part('artifact')
  const attachment = part('attachment')
  const session = part('session')

  if (kind === 'terminal') return readTerminal(args, data, session)
  // For these tools a file_id is the id of an artifact and comes with a node id. For others it
  // stays a fileId, so a call never has both readings.
  const isResourceFile = canonicalKey.startsWith('resource.file.')
  const resourceFileId = isResourceFile ? named(['file_id', 'fileId'], ...layers, args) : undefined
  // A bare id is accepted only inside the artifact record; in the data it serves merely as the
  // last resort for resourceId.
  const artifactId =
    named(['artifact_id', 'artifactId'], data) ?? named(['artifact_id', 'artifactId', 'id'], artifact) ?? resourceFileId
  const fileId = isResourceFile ? undefined : named(['file_id', 'fileId'], args, data)
  const resourceNodeId = isResourceFile ? named(['file_node_id', 'fileNodeId'], ...layers) : undefined
  const runtimeContentId = named(['attachment_id', 'attachmentId'], args, data, attachment)
  // What was asked for goes before what was answered, whereas the title prefers the answer and
  // takes the arguments last.
  const path = named(['path', 'file_path', 'filePath', 'filename'], args, data)
  const title =
    named(['title'], artifact) ??
    named(['title', 'name', 'file_name', 'filename'], data) ??
    named(['name'], attachment) ??
    named(['title', 'name'], args)
  const activityId = present(call.dispatchActivityId) ?? named(['activity_id', 'activityId'], data)
  // A kind listed here uses its own value even if that is undefined. An activity whose answer is
  // {id: 'x'} thus gets no resourceId and no target, instead of one with an unrelated id.
  const resourceIds: Partial<Record<ToolSurfaceKind, string | undefined>> = {
    activity: activityId,
    'skill-package': named(['preview_id', 'previewId'], data, answer),
  }
  // The order decides which id stands for the target. With "docs/a.md" and no ids, the path itself
  // becomes the resourceId.
  const anyId = artifactId ?? fileId ?? runtimeContentId ?? resourceNodeId ?? path ?? activityId
  return {
    resourceId: kind in resourceIds ? resourceIds[kind] : (anyId ?? named(['resource_id', 'resourceId', 'id'], data)),
    artifactId,
    resourceNodeId,
    fileId,
    runtimeContentId,
    path,
    title: kind === 'files' && path ? lastSegment(path) : title,
    line: [args.line, args.start_line, args.line_start, data.line, data.start_line].find(isPositiveInteger),
  }
}

/** Nothing once the terminal has ended. */
function readTerminal(args: JsonObject, data: JsonObject, session: JsonObject) {
  // The session's state goes before that of the answer. Once it has ended, the empty record leaves
  // the target without a resourceId, so isOpenable drops it even if the arguments name a session.
  const hasEnded = /^(closing|closed|failed)$/i.test(named(['state'], session, data) ?? '')
  const resourceId =
    named(['session_id', 'sessionId'], args) ??
    named(['terminal_session_id', 'terminalSessionId', 'session_id', 'sessionId'], data) ??
    named(['session_id', 'sessionId'], session)
  const program = named(['program'], session, data, args)
  // "/bin/zsh" gives the title "zsh"; without a program the title stays absent.
  return hasEnded ? {} : { resourceId, title: program && lastSegment(program) }
}

/** The first text under one of the names, in the first record that has one. */
function named(names: readonly string[], ...records: readonly JsonObject[]): string | undefined {
  // Tries all names in one record before the next record, so the order of records weighs more than
  // that of names: ['a', 'b'] in {b: 'x'}, {a: 'y'} gives "x".
  return present(...records.flatMap((record) => names.map((name) => record[name])))
}

function present(...candidates: unknown[]): string | undefined {
  // An empty text becomes undefined, so that the ?? chains of the callers move on to their next
  // source.
  return firstTrimmedText(...candidates) || undefined
}

/**
 * An image type wins even over the semantic kind 'presentation', and whatever fits none of the
 * kinds opens as a file.
 */
function surfaceKindOf({ semanticKind = '', mediaType }: ToolOutputArtifact): ToolSurfaceKind {
  const kind = semanticKind.trim().toLowerCase()
  const type = mediaType.toLowerCase()
  if (kind === 'image' || type.startsWith('image/')) return 'image'
  if (kind === 'presentation') return 'presentation'
  return kind === 'video' || type.startsWith('video/') ? 'video' : 'files'
}
