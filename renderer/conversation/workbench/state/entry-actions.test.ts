import { beforeEach, expect, test, vi } from 'vitest'
import { effectScope, ref, shallowRef } from 'vue'
import type { KeepDraft, TurnTarget } from '../../../agent-runtime/session/turn-recall.ts'
import type { ConversationController } from '../../../agent-runtime/open-conversation/conversation-controller.ts'
import { clientFeedback } from '../../../shell/feedback/client-feedback.ts'
import { anEntry, aQuestion } from '../../projections/entry.fixture.ts'
import { useConversationWorkbenchActions } from './use-entry-actions.ts'

const [first, answer, last] = [aQuestion('1', { turnId: 't1' }), anEntry('2'), aQuestion('3', { turnId: 't3' })]
const confirm = vi.spyOn(clientFeedback, 'confirmAsync')
beforeEach(() => void confirm.mockReset())

function open() {
  const held = {
    id: 'c',
    recallTurn: vi.fn(async (_turn: TurnTarget, keep: KeepDraft) => keep({ text: 'Hello', attachments: [] })),
    retry: vi.fn(async () => {}),
    resume: vi.fn(async () => {}),
  }
  const controller = shallowRef<ConversationController | undefined>(held as unknown as ConversationController)
  const [errorMessage, restoreRecalledDraft] = [ref(''), vi.fn()]
  const actions = effectScope().run(() =>
    useConversationWorkbenchActions({
      binding: { controller, whileOpen: (_held, work) => work() },
      entries: shallowRef([first, answer, last]),
      errorMessage,
      restoreRecalledDraft,
    }),
  )!
  return { ...actions, held, controller, errorMessage, restoreRecalledDraft }
}

test('asks before a message takes others with it', async () => {
  const { recall, held, restoreRecalledDraft } = open()
  await recall(last)
  expect(confirm).not.toHaveBeenCalled()
  expect(restoreRecalledDraft).toHaveBeenCalledWith('c', { text: 'Hello', attachments: [] })
  confirm.mockResolvedValueOnce(false)
  await recall(first)
  expect(held.recallTurn).toHaveBeenCalledOnce()
})

test('takes a message back once at a time, and gives it to the conversation that was left meanwhile', async () => {
  const { recall, held, controller, recallingEntryIds, restoreRecalledDraft, errorMessage } = open()
  const opened = Promise.withResolvers<void>()
  held.recallTurn.mockImplementationOnce(async (_turn, keep) => {
    await opened.promise
    keep({ text: 'Hello', attachments: [] })
  })
  const recalling = recall(last)
  await recall(last)
  expect([held.recallTurn.mock.calls.length, recallingEntryIds.value]).toEqual([1, ['3']])
  controller.value = undefined
  opened.resolve()
  await recalling
  expect([restoreRecalledDraft.mock.calls.length, recallingEntryIds.value]).toEqual([1, []])

  controller.value = held as unknown as ConversationController
  held.recallTurn.mockRejectedValueOnce(new Error('It is gone'))
  await recall(last)
  expect(errorMessage.value).toBe('It is gone')
})

test('what has paused goes on, and what has failed begins anew', async () => {
  const { retry, held } = open()
  const failed = anEntry('f', { runAttempt: 2 })
  await retry(failed)
  expect(held.retry).toHaveBeenCalledWith('run', 2)
  await retry({ ...failed, runRecovery: { action: 'retry_dependency' } })
  expect(held.resume).toHaveBeenCalledWith('run', 2, 'retry_dependency')
})
