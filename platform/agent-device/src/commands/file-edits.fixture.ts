/*
 * Drives one editing session on a text file through the product port. It begins the session on the
 * file's current version and returns functions that share its id and latest revision. Each write
 * stores the revision from its receipt, so that finish and abort refer to the state after it.
 */
import { randomUUID } from 'node:crypto'
import type { RuntimeProductPort } from '../../../../shell/agent-runtime-device/product-port/runtime-product-port.ts'

const SCHEMA = { schema_version: 'quillstead.product.agent.v1' }
const MINUTES_30 = 30 * 60 * 1000

/** Begins to change a file of a conversation at its current version, as the page's editor does. */
export async function editFile(port: RuntimeProductPort, conversationId: string, fileId: string, now = Date.now()) {
  const { nodes } = await port.listResourceChildren(conversationId)
  // The file must be among the conversation's direct children, or the access throws.
  const { artifact } = await port.getArtifact(nodes.find(({ node_id }) => node_id === fileId)!.file_artifact_id)
  const sessionId = randomUUID()
  const begun = await port.beginFileEdit(
    conversationId,
    {
      ...SCHEMA,
      session_id: sessionId,
      file_node_id: fileId,
      base_version: artifact.current_version,
      format_adapter: 'text.utf8@1',
      expires_at: new Date(now + MINUTES_30).toISOString(),
    },
    `begin:${sessionId}`,
  )
  const { byte_length, sha256 } = begun.checkpoint_ref
  let revision = begun.session_revision

  return {
    begun,
    /** In place of the whole text. */
    async write(text: string, key: string = randomUUID()) {
      const whole = { start_byte: '0', end_byte: byte_length, expected_sha256: sha256 }
      // An empty file has no bytes to replace, so the text is inserted at 0. With 12 bytes the
      // range is 0 to 12, guarded by their hash.
      const operation =
        byte_length === '0' ? { operation: 'insert', byte_offset: '0' } : { operation: 'replace', ...whole }
      // Revision and sequence are those from the beginning, so a write builds on the file as it
      // was then.
      const request = {
        ...SCHEMA,
        operation_id: key,
        expected_session_revision: begun.session_revision,
        expected_sequence: begun.next_sequence,
        operations: [{ ...operation, text }],
      }
      const receipt = await port.applyFileEdits(conversationId, sessionId, request, `apply:${key}`)
      revision = receipt.session_revision
      return receipt
    },
    finish(versionId: string = randomUUID()) {
      const request = { ...SCHEMA, artifact_version_id: versionId, expected_session_revision: revision }
      return port.finalizeFileEdit(conversationId, sessionId, request, `finalize:${versionId}`)
    },
    abort: () =>
      port.abortFileEdit(conversationId, sessionId, { ...SCHEMA, expected_session_revision: revision }, sessionId),
    resume: () => port.resumeFileEdit(conversationId, sessionId),
  }
}
