import type { FileEntry } from '@quillstead/types/file-reference'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { isAbortError } from '../../shell/diagnostics/ui-error.ts'

export type LogFields = Record<string, unknown>

/** Tells the log of each step in which a file is opened, read, edited or saved. Nothing of its content is in there. */
export interface FileEditingTrace {
  event(name: string, fields?: LogFields, level?: 'info' | 'warn'): void
  /** Adds fields to those of this trace. */
  child(fields: LogFields): FileEditingTrace
  /** Does the work, and tells how it went and how long it took. */
  step<Result>(
    stage: string,
    work: () => Promise<Result>,
    fields?: LogFields,
    summarize?: (result: Result) => LogFields,
  ): Promise<Result>
}

export function createFileEditingTrace(base: LogFields = {}): FileEditingTrace {
  const trace: FileEditingTrace = {
    event(name, fields = {}, level = 'info') {
      try {
        getLogger('FileEditing')[level](name, { ...base, ...fields })
      } catch {
        // A file is saved even when nobody can be told of it.
      }
    },
    child: (fields) => createFileEditingTrace({ ...base, ...fields }),
    async step(stage, work, fields = {}, summarize) {
      const startedAt = performance.now()
      const end = () => ({ stage, elapsedMs: Math.round(performance.now() - startedAt) })
      trace.event('stage.started', { ...fields, stage })
      try {
        const result = await work()
        trace.event('stage.succeeded', { ...fields, ...summarize?.(result), ...end() })
        return result
      } catch (error) {
        const [name, level] = isAbortError(error)
          ? (['stage.cancelled', 'info'] as const)
          : (['stage.failed', 'warn'] as const)
        trace.event(name, { ...fields, ...errorLogFields(error), ...end() }, level)
        throw error
      }
    },
  }
  return trace
}

/** What may be told of an error: codes, never texts. */
export function errorLogFields(error: unknown): LogFields {
  const { name, code, runtimeCode, status, retryable, correlationId, details } = membersOf(error)
  const detail = membersOf(details)
  return withoutAbsent({
    errorName: tokenOf(name),
    code: tokenOf(code) ?? tokenOf(detail.code),
    runtimeCode: tokenOf(runtimeCode),
    category: tokenOf(detail.category),
    status: typeof status === 'number' ? status : undefined,
    retryable: [retryable, detail.retryable].find((value) => typeof value === 'boolean'),
    correlationId: tokenOf(correlationId) ?? tokenOf(detail.correlation_id),
  })
}

/** Which file it is, without its name or place. */
export function fileLogFields(file: FileEntry): LogFields {
  const { file_ref, availability, semantic_kind, media_type, byte_length } = file
  const { scope, workspace_id, conversation_id, source, revision } = file_ref
  return withoutAbsent({
    scope,
    workspaceId: workspace_id,
    conversationId: conversation_id,
    sourceKind: source.kind,
    revision,
    availability,
    semanticKind: semantic_kind,
    mediaType: media_type,
    byteLength: byte_length,
    artifactId: source.kind === 'artifact' ? source.artifact_id : undefined,
    nodeId: source.kind === 'resource' ? source.node_id : undefined,
  })
}

function membersOf(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}
}

/** Texts that look like a code. Whatever else stands there may be private. */
function tokenOf(value: unknown): string | undefined {
  return typeof value === 'string' && /^[A-Za-z0-9_.:-]{1,160}$/.test(value) ? value : undefined
}

function withoutAbsent(fields: LogFields): LogFields {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined))
}
