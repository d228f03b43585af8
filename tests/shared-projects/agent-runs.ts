import { randomUUID } from 'node:crypto'
import { create, toBinary } from '@bufbuild/protobuf'
import { SharedExecutionEnvelopeSchema } from '@quillstead/agent-protocol/hosted_product_command'
import type { TestHome } from '../../platform/agent-device/src/projects/home.fixture.ts'
import type { SharedProjectConnection } from '../../renderer/features/shared-projects/hosted/shared-project-connection.ts'

/** How members have the agent work. */

export const commandFor = (conversationId: string) => ({
  commandId: { value: randomUUID() },
  conversationGuard: { conversationId: { value: conversationId } },
})

/** Answers the run. */
export async function say(
  { device }: TestHome,
  member: SharedProjectConnection,
  chat: string,
  text: string,
): Promise<string> {
  const messageId = { value: randomUUID() }
  const submission = { metadata: commandFor(chat), messageId, content: { case: 'text' as const, value: text } }
  const envelope = create(SharedExecutionEnvelopeSchema, { startRun: { submission } })
  await member.commands.submitExecution(toBinary(SharedExecutionEnvelopeSchema, envelope))
  return device.store.first<{ id: string }>('SELECT id FROM run WHERE message = ?', messageId.value)!.id
}
