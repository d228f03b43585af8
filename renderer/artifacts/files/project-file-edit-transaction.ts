/*
 * Replaces the whole text of a runtime file in three calls: begin opens a session, apply leaves a
 * checkpoint, and finalize turns that into a version. The results of begin and apply are kept in
 * the closure, so another `commit` after a passing failure resumes behind the last step that
 * succeeded. A lasting failure is remembered and the session is aborted, unless finalize had
 * already been answered. After a success or a lasting failure, `commit` repeats that outcome
 * without calling the port.
 */
import { sha256Hex } from '@quillstead/types/digests'
import type { ResourcePort } from '@quillstead/types/product-port'
import type { ContentRef, ProductRecord } from '@quillstead/types/product-record'
import type { ProductEditCheckpointReceipt, ProductFileEditSession } from '@quillstead/types/resources'
import { utf8Length } from '@quillstead/types/utf8'
import { ArtifactFailure, artifactFailureText } from '../model/artifact-failure.ts'
import { createFileEditingTrace, errorLogFields, type FileEditingTrace } from './file-editing-trace.ts'
import { classifySaveFailure, QuillsteadArtifactSaveConflictError } from './save-failure.ts'

export type FileEditPort = Pick<ResourcePort, 'beginFileEdit' | 'applyFileEdits' | 'finalizeFileEdit' | 'abortFileEdit'>

export interface FileEditInputs {
  port: FileEditPort
  /** The conversation. */
  scopeId: string
  nodeId: string
  /** From which the text was read. */
  baseVersion: string
  /**
   * Its UTF-8 bytes are hashed and measured, and must match what the runtime holds before anything
   * is applied.
   */
  baseText: string
  text: string
  /**
   * Looked at when an attempt starts and when one fails. It isn't handed to the port, so a call
   * under way isn't interrupted by it.
   */
  signal: AbortSignal
  trace?: FileEditingTrace
  expectedArtifactId?: string
  /** The edit is over, but the runtime hasn't heard of it. */
  onCleanupFailure?(error: unknown, editSessionId: string): void
}

export interface CommittedFileEdit {
  version: string
  artifactVersionId?: string
  contentRef: ContentRef
}

/**
 * Brings one text into a file of the agent runtime. What fails for a moment can be committed again: whatever was done
 * by then isn't done twice. Any other failure is for good.
 */
export interface ProjectFileEditTransaction {
  readonly state: 'pending' | 'committed' | 'failed'
  /** The runtime no longer takes it, and hasn't been asked to finish it. */
  readonly isExpired: boolean
  commit(): Promise<CommittedFileEdit>
}

/**
 * 30 * 60,000 is 1,800,000 ms, or half an hour. The same span sets `expires_at` for the runtime
 * and `isExpired` here.
 */
const LIFETIME_MS = 30 * 60_000

export function createProjectFileEditTransaction(inputs: FileEditInputs): ProjectFileEditTransaction {
  const { baseText, baseVersion, expectedArtifactId, nodeId, port, scopeId, signal, text } = inputs
  // These ids are made once for each transaction and not for each attempt. They go into the
  // idempotency keys, so a repeated call carries the same key as the one whose answer was lost.
  const editSessionId = crypto.randomUUID()
  const operationId = crypto.randomUUID()
  const artifactVersionId = crypto.randomUUID()
  const abortId = crypto.randomUUID()
  const createdAt = Date.now()
  const baseBytes = new TextEncoder().encode(baseText)
  const beginRequest = {
    ...PRODUCT_RECORD,
    session_id: editSessionId,
    file_node_id: nodeId,
    base_version: baseVersion,
    format_adapter: 'text.utf8@1',
    expires_at: new Date(createdAt + LIFETIME_MS).toISOString(),
  }
  const trace = (inputs.trace ?? createFileEditingTrace()).child({
    editSessionId,
    scopeId,
    nodeId,
    artifactId: expectedArtifactId,
    baseVersion,
    baseBytes: baseBytes.length,
    editedBytes: utf8Length(text),
  })

  let attempt = 0
  let running: Promise<CommittedFileEdit> | undefined
  // Set once begin has succeeded. Together with `checkpoint` it decides where the next attempt
  // resumes.
  let session: ProductFileEditSession | undefined
  let checkpoint: ProductEditCheckpointReceipt | undefined
  // `sent` means that the outcome is unknown: the runtime may have committed although no answer
  // came. Only `unsent` lets the transaction expire, and only `answered` makes a failure skip the
  // abort.
  let finalizing: 'unsent' | 'sent' | 'answered' = 'unsent'
  // Stays undefined while the edit can still be committed, which includes the time after a
  // cancelled attempt or one worth retrying.
  let outcome: { committed: CommittedFileEdit } | { error: unknown } | undefined

  async function begin(): Promise<ProductFileEditSession> {
    const ask = () => port.beginFileEdit(scopeId, beginRequest, `project-file-edit:begin:${editSessionId}`)
    return trace.step('begin', ask, { attempt }, ({ session_revision, state }) => ({
      sessionRevision: session_revision,
      state,
    }))
  }

  /** The runtime has to edit the very text that the user saw. */
  function checkBase(
    { base_version, checkpoint_ref, file_artifact_id, file_node_id }: ProductFileEditSession,
    digest: string,
  ) {
    // The runtime's checkpoint is compared by hash and by length, the length as a decimal string.
    // The artifact counts as matching when no id was expected.
    const matches = {
      nodeMatches: file_node_id === nodeId,
      versionMatches: base_version === baseVersion,
      artifactMatches: !expectedArtifactId || file_artifact_id === expectedArtifactId,
      contentMatches: checkpoint_ref.sha256 === digest,
      byteLengthMatches: checkpoint_ref.byte_length === String(baseBytes.length),
    }
    if (Object.values(matches).every(Boolean)) return
    // The separate flags are logged because the error that follows doesn't say which of them
    // failed.
    trace.event('transaction.base_mismatch', matches, 'warn')
    throw new QuillsteadArtifactSaveConflictError(artifactFailureText('editBaseMismatch'))
  }

  // The revision and sequence come from the session that begin returned, so the runtime can tell
  // when the session has moved on since.
  async function apply({ next_sequence, session_revision }: ProductFileEditSession, digest: string) {
    const request = {
      ...PRODUCT_RECORD,
      operation_id: operationId,
      expected_session_revision: session_revision,
      expected_sequence: next_sequence,
      operations: [fileEditOperation(baseBytes.length, digest, text)],
    }
    const key = `project-file-edit:apply:${operationId}`
    const ask = () => port.applyFileEdits(scopeId, editSessionId, request, key)
    return trace.step('apply', ask, { attempt, operationId }, ({ duplicate, session_revision: sessionRevision }) => ({
      sessionRevision,
      duplicate,
    }))
  }

  async function finalize({ checkpoint_ref, session_revision }: ProductEditCheckpointReceipt) {
    const request = {
      ...PRODUCT_RECORD,
      artifact_version_id: artifactVersionId,
      expected_session_revision: session_revision,
    }
    const key = `project-file-edit:finalize:${artifactVersionId}`
    // Must be set before the call. If the answer gets lost, the transaction then no longer counts
    // as expired, and a retry asks again under the same key instead of starting a second edit.
    finalizing = 'sent'
    const receipt = await trace.step(
      'finalize',
      () => port.finalizeFileEdit(scopeId, editSessionId, request, key),
      { attempt, artifactVersionId },
      ({ duplicate, file_version, session_revision: sessionRevision, state }) => ({
        sessionRevision,
        state,
        version: file_version,
        duplicate,
      }),
    )
    finalizing = 'answered'
    // An answer in any other state is treated as a conflict. By now `finalizing` is `answered`, so
    // no abort follows.
    if (receipt.state !== 'committed') {
      throw new QuillsteadArtifactSaveConflictError(artifactFailureText('changedDuringSave'))
    }
    if (!receipt.file_version) throw new ArtifactFailure('noSavedVersion')
    return { version: receipt.file_version, artifactVersionId: receipt.artifact_version_id, contentRef: checkpoint_ref }
  }

  async function run(): Promise<CommittedFileEdit> {
    attempt += 1
    const resumed = { resumedSession: session !== undefined, resumedCheckpoint: checkpoint !== undefined }
    trace.event('transaction.started', { attempt, ...resumed })
    try {
      signal.throwIfAborted()
      const digest = await sha256Hex(baseBytes)
      session ??= await begin()
      // Checked again on a resumed attempt too, which costs no call because it uses the stored
      // session.
      checkBase(session, digest)
      // A checkpoint from an earlier attempt is reused, so the text isn't applied a second time
      // when just finalize had failed.
      checkpoint ??= await apply(session, digest)
      const committed = await finalize(checkpoint)
      outcome = { committed }
      const { version } = committed
      trace.event('transaction.committed', { attempt, version, artifactVersionId: committed.artifactVersionId })
      return committed
    } catch (error) {
      // Awaited before the error is thrown on, so the abort has been tried by the time the caller
      // hears of the failure.
      await failed(error)
      throw error
    }
  }

  async function failed(error: unknown): Promise<void> {
    const { disposition } = classifySaveFailure(error)
    const terminal = finalizing === 'answered'
    const fields = { ...errorLogFields(error), attempt, disposition, cancelled: signal.aborted, terminal }
    if (signal.aborted) trace.event('transaction.cancelled', fields)
    else trace.event('transaction.failed', fields, 'warn')
    // Without an outcome the state stays `pending`, and session and checkpoint are kept for the
    // next attempt.
    if (signal.aborted || disposition === 'retry') return
    outcome = { error }
    if (session && !terminal) await abort(session)
  }

  async function abort({ session_revision }: ProductFileEditSession): Promise<void> {
    // The checkpoint carries the revision after apply, so it takes precedence over the one from
    // begin.
    const expected_session_revision = checkpoint?.session_revision ?? session_revision
    const request = { ...PRODUCT_RECORD, expected_session_revision }
    const key = `project-file-edit:abort:${abortId}`
    try {
      await trace.step('abort', () => port.abortFileEdit(scopeId, editSessionId, request, key))
    } catch (error) {
      // A failing abort is reported here and not thrown, so `commit` still rejects with the error
      // that ended the edit.
      if (inputs.onCleanupFailure) inputs.onCleanupFailure(error, editSessionId)
      else trace.event('transaction.cleanup_deferred', errorLogFields(error), 'warn')
    }
  }

  return {
    get state() {
      if (!outcome) return 'pending'
      return 'committed' in outcome ? 'committed' : 'failed'
    },
    get isExpired() {
      // Once finalize has been sent this is false however old the edit is, because the text may
      // already be saved.
      return !outcome && finalizing === 'unsent' && Date.now() - createdAt >= LIFETIME_MS
    },
    async commit() {
      if (outcome && 'committed' in outcome) return outcome.committed
      if (outcome) throw outcome.error
      // Calls that overlap share one attempt. It is cleared when settled, so that a later call can
      // start the next.
      running ??= run().finally(() => (running = undefined))
      return running
    },
  }
}

const PRODUCT_RECORD: ProductRecord = { schema_version: 'quillstead.product.agent.v1' }

/** Puts the text in the place of all that is there. */
function fileEditOperation(baseLength: number, baseSha256: string, text: string) {
  // An empty base has no range to replace, so the text goes in at 0. With a base of 5 bytes, a new
  // text replaces bytes 0 to 5 and an empty one deletes them.
  if (baseLength === 0) return { operation: 'insert', byte_offset: '0', text }
  const whole = { start_byte: '0', end_byte: String(baseLength), expected_sha256: baseSha256 }
  return text ? { operation: 'replace', ...whole, text } : { operation: 'delete', ...whole }
}
