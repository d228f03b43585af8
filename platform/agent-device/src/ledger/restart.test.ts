/*
 * Checks what becomes of runs when the device is killed and started again on what it had kept. A
 * test drives a run into some state through the chat and the journal, calls afterKill, and then
 * looks at which runs the new device gave to its agent and how the journal tells the old one.
 */
import { randomUUID } from 'node:crypto'
import { ErrorCategory, ErrorCode } from '@quillstead/agent-protocol/common'
import { OutputChannel } from '@quillstead/agent-protocol/records'
import { afterEach, beforeEach, expect, test } from 'vitest'
import {
  openTestDevice,
  projectionOf,
  requestTool,
  startConversation,
  type TestDevice,
  type userOf,
} from '../conversations.fixture.ts'

let device: TestDevice
/**
 * Every test has to set this itself, because the cleanup closes both devices.
 */
let restarted: TestDevice
let chat: ReturnType<typeof userOf>
beforeEach(async () => {
  device = openTestDevice()
  chat = await startConversation(device.port)
})
afterEach(() => {
  device.close()
  restarted.close()
})

test('a run that was killed at its work keeps its text, repeats nothing, and lets the next one begin', async () => {
  const { journal } = device
  const run = await chat.say('Tidy up')
  const next = await chat.say('And then rest')
  journal.begin(run)
  const output = { channel: OutputChannel.ASSISTANT_TEXT, messageId: randomUUID(), outputId: randomUUID() }
  journal.openOutput(run, output).write('I begin')
  // Two calls are requested but one is started. The started one may have had its effect before the
  // kill, so its result is unknown; the other never began and counts as cancelled.
  const [started, requested] = [requestTool(journal, run), requestTool(journal, run)]
  journal.append(run, { case: 'toolInvocationStarted', value: { invocationId: { value: started } } })

  restarted = device.afterKill()
  expect(restarted.given).toEqual([next])
  expect(restarted.journal.read(run)).toMatchObject({
    status: 'interrupted',
    replies: [{ messageId: output.messageId }],
    toolCalls: [
      { invocationId: started, status: 'result_unknown' },
      { invocationId: requested, status: 'cancelled' },
    ],
  })
  // The same ending again, as a reader of the conversation gets it through the port.
  const { messages } = await projectionOf(restarted.port, chat.id)
  expect(messages).toContainEqual(expect.objectContaining({ status: 'partial', partial_reason: 'interrupted' }))
})

test('a run that was killed while it was called off ends as cancelled', async () => {
  const run = await chat.say('Tidy up')
  device.journal.begin(run)
  await chat.cancel(run)
  restarted = device.afterKill()
  expect(restarted.journal.read(run)).toMatchObject({ status: 'cancelled' })
})

test('a pause before a repetition goes on, until its time or the user comes', async () => {
  const run = await chat.say('Tidy up')
  device.journal.begin(run)
  const error = {
    code: ErrorCode.DEPENDENCY_UNAVAILABLE,
    category: ErrorCategory.GENERAL,
    safeMessage: 'The model is busy.',
    retryable: true,
  }
  // A minute ahead, so that the time cannot come during the test and the empty list below shows
  // that the pause outlived the kill.
  device.journal.retryLater(run, error, new Date(Date.now() + 60_000))
  restarted = device.afterKill()
  expect(restarted.given).toEqual([])
  // The request names attempt 1, the one that failed; beginning again afterwards makes it attempt
  // 2.
  const request = { ...(await chat.head()), expected_attempt_number: 1, action: 'retry_dependency' }
  await restarted.port.resumeRun(run, request, 'resume')
  expect(restarted.given).toEqual([run])
  restarted.journal.begin(run)
  expect(restarted.journal.read(run)).toMatchObject({ status: 'running', attempt: 2 })
})
