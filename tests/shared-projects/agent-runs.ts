/*
 * Has a member start a run: the text is packed into an encoded envelope, submitted over the
 * member's connection, and the run is then looked up in the device's store. The message id, made
 * up here, is the link between what was sent and the run it started.
 */
import { randomUUID } from 'node:crypto'
import { create, toBinary } from '@bufbuild/protobuf'
import { SharedExecutionEnvelopeSchema } from '@quillstead/agent-protocol/hosted_product_command'
import type { TestHome } from '../../platform/agent-device/src/projects/home/home.fixture.ts'
import type { SharedProjectConnection } from '../../renderer/features/shared-projects/hosted/session/shared-project-connection.ts'

/** How members have the agent work. */

export const commandFor = (conversationId: string) => ({
  commandId: { value: randomUUID() },
  conversationGuard: { conversationId: { value: conversationId } },
})

/** An encoded `SharedExecutionEnvelope`, which may be sent several times. */
export function messageIn(conversationId: string, text: string): { messageId: string; envelope: Uint8Array } {
  // Made once for each envelope, so sending the same bytes again repeats the message and doesn't
  // make a new one.
  const messageId = { value: randomUUID() }
  // Protobuf's form for a choice between fields: `case` names the one that is set.
  const content = { case: 'text' as const, value: text }
  const startRun = { submission: { metadata: commandFor(conversationId), messageId, content } }
  const envelope = create(SharedExecutionEnvelopeSchema, { startRun })
  return { messageId: messageId.value, envelope: toBinary(SharedExecutionEnvelopeSchema, envelope) }
}

/** Answers the run. */
export async function say(
  { device }: TestHome,
  member: SharedProjectConnection,
  chat: string,
  text: string,
): Promise<string> {
  const { messageId, envelope } = messageIn(chat, text)
  await member.commands.submitExecution(envelope)
  // Asked once and without waiting, so the run must be stored by the time the submission is
  // answered; otherwise this throws.
  return device.store.first<{ id: string }>('SELECT id FROM run WHERE message = ?', messageId)!.id
}
