/*
 * Compares parts of a decoded command with the untyped request values that they have to echo, and
 * gives false where they differ. Content references of both sides are first brought to one
 * normalised form, since the protocol holds digests as bytes and requests hold them as text. That
 * step throws on a malformed reference, so a caller has to reckon with a refusal as well as with
 * false.
 */
import type { AttachmentRef, PresentationTemplateRef } from '@quillstead/agent-protocol/conversation_records'
import type { EnqueueRunControlCommand } from '@quillstead/agent-protocol/runtime'
import { ApprovalDecision, type InteractionResponse } from '@quillstead/agent-protocol/tool_records'
import {
  normalizedContentRef,
  normalizedWireContentRef,
  sameContentRef,
  type WireContentRef,
} from './content-references.ts'
import { isRecord, type WireId } from './primitives.ts'
import { normalizedAttachmentRef, normalizedRunControlContent } from './write-requests.ts'

/** Compare what a prepared command holds, on the left, with what the request asked for. */

/** What isn't there is no identifier, whatever the request lacks. */
export function sameId(id: WireId | undefined, expected: unknown): boolean {
  return id !== undefined && id.value === expected
}

/**
 * Unlike with sameId, two absent identifiers match. An identifier that is there with an empty text
 * doesn't match an absent one, because '' is not undefined.
 */
export function sameOptionalId(id: WireId | undefined, expected: unknown): boolean {
  return id?.value === expected
}

export function sameStringList(left: unknown, right: unknown): boolean {
  if (!Array.isArray(left) || !Array.isArray(right) || left.length !== right.length) return false
  // Order counts: ['a', 'b'] and ['b', 'a'] differ. The lengths are equal by now, so no surplus
  // item on the right goes unseen.
  return left.every((item, index) => item === right[index])
}

export function preparedPresentationTemplateMatches(
  template: PresentationTemplateRef | undefined,
  expected: unknown,
): boolean {
  // A request without a template record matches only a command that has none, so a template can't
  // slip in unasked.
  if (!isRecord(expected)) return template === undefined
  return (
    template !== undefined &&
    template.templateId === expected.template_id &&
    template.version === expected.version &&
    template.sha256 === expected.sha256
  )
}

/** A reference that is malformed in the command is refused as such. */
export function optionalWireContentRefMatches(reference: WireContentRef | undefined, expected: unknown): boolean {
  // With one side absent, the result is true only if the other is undefined too. A null in the
  // request isn't absence: it gives false here, or is refused below if the command has a
  // reference.
  if (reference === undefined || expected === undefined) return reference === expected
  return sameContentRef(normalizedWireContentRef(reference), normalizedContentRef(expected))
}

export function preparedRunControlContentMatches(
  content: EnqueueRunControlCommand['content'],
  expected: unknown,
): boolean {
  const request = normalizedRunControlContent(expected)
  // The request's kind decides which case the command must have, so a text never matches a
  // reference, whatever they hold.
  if (request.kind === 'text') return content.case === 'text' && content.value === request.text
  return content.case === 'contentRef' && sameContentRef(normalizedWireContentRef(content.value), request.contentRef)
}

export function preparedAttachmentRefsMatch(attachments: readonly AttachmentRef[], expected: unknown): boolean {
  if (!Array.isArray(expected) || attachments.length !== expected.length) return false
  // Pairs are formed by position, so the same attachments in another order don't match.
  return attachments.every(({ displayName, contentRef }, index) => {
    const request = normalizedAttachmentRef(expected[index])
    if (displayName !== request.displayName) return false
    return sameContentRef(normalizedWireContentRef(contentRef), request.contentRef)
  })
}

export function preparedInteractionResponseMatches(
  prepared: InteractionResponse | undefined,
  expected: unknown,
): boolean {
  const response = prepared?.response
  if (!response || !isRecord(expected)) return false
  if (expected.kind === 'approval') {
    return response.case === 'approval' && response.value === approvalDecision(expected.decision)
  }
  return (
    expected.kind === 'content' &&
    response.case === 'content' &&
    sameContentRef(normalizedWireContentRef(response.value), normalizedContentRef(expected.content_ref))
  )
}

/**
 * Whatever is neither 'approve' nor 'approve_session' counts as a denial. A misspelt 'aprove' thus
 * matches only a command that denies, and never one that approves.
 */
function approvalDecision(decision: unknown): ApprovalDecision {
  if (decision === 'approve') return ApprovalDecision.APPROVE
  return decision === 'approve_session' ? ApprovalDecision.APPROVE_SESSION : ApprovalDecision.DENY
}
