/*
 * Plays the life of a shared command against a home whose answers a test sets through
 * state.outcome. Each open is one page; handing its records, and where needed its draft, to the
 * next page stands for a restart with the same journal. A message goes from the draft into the
 * journal, then to the port, and its record leaves the journal once the outcome is known. The
 * tests lose or refuse the answer at the port and then look at the outcome, the records and the
 * draft.
 */
import { HostedCommandAdmissionState as State } from '@quillstead/agent-protocol/hosted_product_command'
import { sampleBinding } from '@quillstead/project-codec/records.fixture'
import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import type { SharedCommandRecord } from '../drafts/shared-command-records.ts'
import { FAILURE, SharedProjectError } from '../hosted/shared-errors.ts'
import { messageOf, sendMessage, stopRun } from './shared-commands.ts'
import { type CommandPort, useSharedCommands } from './use-shared-commands.ts'

const SEEN = { conversation_id: crypto.randomUUID(), home_epoch: '1', through_conversation_seq: '7' }

function open(records = new Map<string, SharedCommandRecord>(), draft = { text: '' }) {
  const state = { outcome: State.UNSEEN, isClosed: false }
  const status = async () => ({ state: state.outcome, residentActive: true })
  // Unless a test arranges something else, a submission answers with the outcome that status would
  // give.
  const submitExecution = vi.fn<(envelope: Uint8Array) => Promise<unknown>>(status)
  const cancelRun = vi.fn<() => Promise<unknown>>()
  const port = {
    binding: sampleBinding(),
    get closedReason() {
      return state.isClosed ? new Error('closed') : undefined
    },
    cancelRun,
    commands: { submitExecution, status, waitForAdmission: status },
  } as unknown as CommandPort
  const openJournal = async () => ({
    remember: async (record: SharedCommandRecord) => void records.set(record.commandId, record),
    list: async () => [...records.values()],
    forget: async (commandId: string) => void records.delete(commandId),
  })
  const drafts = {
    removeSent: (_: string, text: string) => void (draft.text = draft.text.replace(text, '')),
    giveBack: (_: string, text: string) => void (draft.text = text + draft.text),
  }
  const member = { principalId: crypto.randomUUID(), origin: 'https://cloud.example' }
  const commands = effectScope().run(() => useSharedCommands({ ...member, port, drafts, openJournal }))!
  return { ...commands, state, records, draft, submitExecution, cancelRun }
}

test('after a lost answer a command stays open until its outcome is known, and is sent again only by the member', async () => {
  const before = open()
  // A plain Error is no answer from the home, and status still says UNSEEN, so the command remains
  // open.
  before.submitExecution.mockRejectedValueOnce(new Error('lost'))
  before.state.isClosed = true
  expect(await before.send(sendMessage(SEEN, 'Hello'))).toBe('open')
  expect(before.open.value.map((record) => messageOf({ ...record, bytes: record.canonicalCommand }))).toEqual(['Hello'])

  const after = open(before.records)
  await after.check()
  expect(after.notice.value).toBe('sharedProject.commandUnseen')
  expect(after.submitExecution).not.toHaveBeenCalled()
  after.state.outcome = State.ACCEPTED
  await after.sendAgain(after.open.value[0]!)
  // Equal arguments show that the stored bytes went out again and no new command was built.
  expect(after.submitExecution.mock.calls).toEqual(before.submitExecution.mock.calls)
  expect(after.notice.value).toBe('sharedProject.commandAccepted')
  expect(after.records.size).toBe(0)
})

test('what the home refuses is over', async () => {
  const page = open()
  // A SharedProjectError on a connection that is still up counts as the home's no, although status
  // says UNSEEN: send throws it and forgets the record.
  page.cancelRun.mockRejectedValueOnce(new SharedProjectError(FAILURE.notAllowed))
  await expect(page.send(stopRun(SEEN, crypto.randomUUID()))).rejects.toMatchObject({ code: FAILURE.notAllowed })
  page.state.outcome = State.NOT_ACCEPTED
  expect(await page.send(sendMessage(SEEN, 'Hello'))).toBe('refused')
  expect(page.records.size).toBe(0)
  // The answer was lost, and yet it has happened.
  page.state.outcome = State.ACCEPTED
  page.submitExecution.mockRejectedValueOnce(new Error('lost'))
  expect(await page.send(sendMessage(SEEN, 'Hello'))).toBe('done')
  expect(page.open.value).toEqual([])
})

test('a message stands in its draft or among the open commands, and comes back when the home refuses it', async () => {
  const before = open(undefined, { text: 'Hello' })
  // Looks at the draft in the midst of sending: the text must have left it before the home is
  // reached, or it would stand in two places.
  before.submitExecution.mockImplementationOnce(async () => {
    expect(before.draft.text).toBe('')
    throw new Error('lost')
  })
  before.state.isClosed = true
  await before.send(sendMessage(SEEN, 'Hello'))
  expect(before.draft.text).toBe('')

  const after = open(before.records, before.draft)
  after.state.outcome = State.NOT_ACCEPTED
  await after.check()
  expect([after.draft.text, after.records.size]).toEqual(['Hello', 0])
  // The refused message leaves the draft and returns to it, from Hello to empty to Hello.
  await after.send(sendMessage(SEEN, 'Hello'))
  expect(after.draft.text).toBe('Hello')
  after.state.outcome = State.ACCEPTED
  await after.send(sendMessage(SEEN, 'Hello'))
  expect(after.draft.text).toBe('')
})
