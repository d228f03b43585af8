/*
 * Decodes and checks product requests, their replies and notices of change, all under the same
 * size limit. A request has its version and identifier checked before `checkOperation` turns to
 * the rules of its kind. A reply must first belong to the request the caller names, and then
 * `checkResult` looks at what it says.
 */
import { HostedProductChangedSchema } from '@quillstead/agent-protocol/hosted_product_read'
import {
  type HostedProductReply,
  HostedProductReplySchema,
  type HostedProductRequest,
  HostedProductRequestSchema,
} from '@quillstead/agent-protocol/hosted_product_transfer'
import {
  CATALOG_PAGE,
  MAX_HOME_ACTIVITY_PROJECTS,
  MAX_REQUEST_BYTES,
  WORKSPACE_CHUNK_BYTES,
} from '@quillstead/types/shared-project-limits'
import { ensureScope } from './home-binding.ts'
import { ensure, ensureIds, readRecord } from './records.ts'

export function checkProductRequest(bytes: Uint8Array): void {
  const { schemaVersion, requestId, operation } = readRecord(HostedProductRequestSchema, bytes, MAX_REQUEST_BYTES)
  ensure(schemaVersion === 1, 'another version of the request')
  ensureIds('a request', requestId)
  checkOperation(operation)
}

export function checkProductReply(bytes: Uint8Array, requestId: string): void {
  const reply = readRecord(HostedProductReplySchema, bytes, MAX_REQUEST_BYTES)
  // The caller passes the identifier it is waiting for, so an absent one fails here like a
  // different one.
  ensure(reply.requestId?.value === requestId, 'a reply to another request')
  checkResult(reply.result)
}

/** Lanes carry no empty record. Where anything may have changed, the conversation's identifier is there and empty. */
export function checkProductChanged(bytes: Uint8Array): void {
  readRecord(HostedProductChangedSchema, bytes, MAX_REQUEST_BYTES)
}

/** What a command must hold is for the home to say, which answers with a failure. */
function checkOperation(operation: HostedProductRequest['operation']): void {
  switch (operation.case) {
    case undefined:
      return ensure(false, 'a request asks for nothing')
    case 'catalog':
      // A limit of 0 is refused, so a request has to state how much it wants.
      return ensure(operation.value.limit >= 1 && operation.value.limit <= CATALOG_PAGE, 'a page of another size')
    case 'homeActivity': {
      const { projects } = operation.value
      ensure(projects.length >= 1 && projects.length <= MAX_HOME_ACTIVITY_PROJECTS, 'too many projects at once')
      for (const { scope, accessProof } of projects) {
        // Each project brings a scope and a proof of its own, and a single bad one refuses the
        // whole request.
        ensureScope(scope)
        ensure(accessProof.length > 0, 'a project without a proof')
      }
      return
    }
    case 'openContent':
      return ensureIds('a content', operation.value.snapshotTransferId, operation.value.transferId)
    case 'writeCommand':
      // Only the upper bound is checked, so an empty piece passes.
      ensure(operation.value.content.length <= WORKSPACE_CHUNK_BYTES, 'a piece is too large')
      return ensureIds('an upload', operation.value.transferId)
    case 'openSnapshot':
    case 'read':
    case 'close':
    case 'beginCommand':
    case 'finishCommand':
    case 'discardCommand':
      return ensureIds('a transfer', operation.value.transferId)
    // Other operations pass with no more than the version, the identifier and the encoding
    // checked.
    default:
  }
}

function checkResult(result: HostedProductReply['result']): void {
  // Failures and pieces have rules of their own. Of other results it is only asked that one is
  // set, as with 'watching'.
  if (result.case === 'failure') ensure(result.value.code > 0, 'a failure without a code')
  else if (result.case === 'chunk') ensure(result.value.content.length <= WORKSPACE_CHUNK_BYTES, 'a piece is too large')
  else ensure(result.case, 'a reply says nothing')
}
