/*
 * A scripted home answers recovery requests here, and the tests alter one part of the answer at a
 * time to see it refused. The binding and the command share context revision 7, so the unaltered
 * answers pass. Code 2 marks an answer that belongs to something else, code 5 a command from an
 * older context.
 */
import { create } from '@bufbuild/protobuf'
import { decodeReply } from '@quillstead/agent-protocol/codec'
import { HostedRecoveryCommandSchema } from '@quillstead/agent-protocol/hosted_product_recovery'
import { WorkspaceHomeBindingSchema } from '@quillstead/agent-protocol/hosted_project'
import { RunRecoveryAction } from '@quillstead/agent-protocol/run_records'
import { id, SAMPLE_SCOPE, sampleBinding } from '@quillstead/project-codec/records.fixture'
import { expect, test } from 'vitest'
import { scriptedHome } from '../lanes/product-requests.fixture.ts'
import { SharedExecutionRecovery } from './shared-execution-recovery.ts'

const binding = decodeReply(WorkspaceHomeBindingSchema, sampleBinding({ contextRevision: 7n }))
const command = create(HostedRecoveryCommandSchema, {
  commandId: id(20),
  conversationId: id(21),
  runId: id(22),
  expectedContextRevision: 7n,
  action: 1,
})

test('only an answer about the same execution of the same project counts', async () => {
  // The changes are laid over a matching answer, so each refusal is due to the one field that
  // differs.
  const observe = (changes = {}) => {
    const value = { scope: SAMPLE_SCOPE, conversationId: id(21), runId: id(22), contextRevision: 7n, ...changes }
    const { requests } = scriptedHome(() => ({ case: 'recovery', value }))
    return new SharedExecutionRecovery(requests, binding).observe(id(21).value, id(22).value)
  }
  expect((await observe()).runId?.value).toBe(id(22).value)
  for (const changes of [{ runId: id(9) }, { contextRevision: 6n }, { scope: { ...SAMPLE_SCOPE, projectId: id(9) } }]) {
    await expect(observe(changes)).rejects.toMatchObject({ code: 2 })
  }
})

test('a command comes back as it was sent, or its result belongs to another', async () => {
  // The home hands out this object by reference, so changing it later changes the next answer.
  const answered = { ...command }
  const { requests, kinds } = scriptedHome(() => ({
    case: 'recoveryCommand',
    value: { scope: SAMPLE_SCOPE, currentContextRevision: 7n, command: answered },
  }))
  const recovery = new SharedExecutionRecovery(requests, binding)
  await recovery.submit(command)
  await recovery.status(command)
  await recovery.close(command)
  // The three methods share their checks but have to send three different operations.
  expect(kinds()).toEqual(['recoverExecution', 'recoveryCommandStatus', 'closeRecovery'])

  // The command sent stays the same and only its echo differs, which is enough for a refusal.
  answered.action = RunRecoveryAction.UNSPECIFIED
  await expect(recovery.status(command)).rejects.toMatchObject({ code: 2 })
  await expect(recovery.submit({ ...command, expectedContextRevision: 6n })).rejects.toMatchObject({ code: 5 })
  // Three accepted requests and the refused status make four. The command for revision 6 was
  // turned down before anything was sent.
  expect(kinds()).toHaveLength(4)
})
