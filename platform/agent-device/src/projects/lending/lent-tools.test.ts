/*
 * Runs the two tools against a made-up lender instead of another computer. open wires the tools to
 * a list of lenders and a project shown only in the conversation "shared"; use then picks a tool
 * by name, runs it and returns the text that the agent would see. The tests cover naming and
 * reading, stopping in the middle of a file, and when the tools are offered at all.
 */
import { create } from '@bufbuild/protobuf'
import { DeviceResourceKind as Kind } from '@quillstead/agent-protocol/hosted_device_resource'
import {
  HostedDeviceResourceFailureCode as Failure,
  HostedDeviceResourcePeerReplySchema,
  LentDirectoryEntryKind as Entry,
} from '@quillstead/agent-protocol/hosted_device_resource_transfer'
import { expect, test } from 'vitest'
import type { KeptTexts } from '../../files/kept-texts.ts'
import type { ToolCall, ToolRound } from '../../tool-contract/tool.ts'
import type { Workplace } from '../../tool-contract/workplace.ts'
import { HomeRefusal } from '../contract.ts'
import type { Lender } from './lenders.ts'
import { createLentTools } from './lent-tools.ts'

/** Has more than one piece. */
const DIARY = Buffer.from(`${'A long day\n'.repeat(4000)}The last line\n`)

/** Lends a file by the grant "b", a folder of the same name by "a", and one that is really called like a second one. */
function lender(principalId: string): Lender {
  // The grant ids settle the order in which names are given, so "b" becomes "Diary (2)" and "c",
  // whose name is then taken, "Diary (2) (2)".
  const resources = [
    ['a', Kind.DIRECTORY, 'Diary'],
    ['b', Kind.FILE, 'Diary'],
    ['c', Kind.DIRECTORY, 'Diary (2)'],
  ] as const
  const entries = resources.map(([grant, kind, displayName]) => ({
    displayName,
    facts: { grantId: { value: grant }, resource: { kind, bindingDigest: { value: new Uint8Array(32) } } },
  }))
  return {
    id: principalId,
    projectId: 'novel',
    principalId,
    async ask({ case: name, value }) {
      if (name === 'catalog')
        return create(HostedDeviceResourcePeerReplySchema, { result: { case: 'catalog', value: { entries } } }).result
      if (name === 'list') {
        // Only the top of the folder can be listed. Below it the lender answers as if the grant
        // were over.
        if (value.relativePath !== '') throw new HomeRefusal(Failure.DENIED)
        const directory = {
          entries: [
            { name: 'May.txt', kind: Entry.FILE },
            { name: 'old', kind: Entry.DIRECTORY },
          ],
        }
        return create(HostedDeviceResourcePeerReplySchema, { result: { case: 'directory', value: directory } }).result
      }
      // Whatever is neither a catalog nor a list is taken as a read. Past the end subarray gives a
      // shorter or empty piece, by which the reader knows that it is done.
      const { offset, maxBytes } = value as { offset: bigint; maxBytes: number }
      const content = DIARY.subarray(Number(offset), Number(offset) + maxBytes)
      return create(HostedDeviceResourcePeerReplySchema, { result: { case: 'chunk', value: { offset, content } } })
        .result
    },
  }
}

function open(lenders: Lender[]) {
  const { tools } = createLentTools({
    lenders: { of: () => lenders },
    projects: {
      showing: (conversation) => (conversation === 'shared' ? ({ id: 'novel' } as never) : undefined),
      storeOf: () => ({ members: () => [{ principalId: 'bea', name: 'Bea' }] }) as never,
    },
    texts: {} as KeptTexts,
  })
  const toolsFor = (conversationId: string, isShared = true) => tools({ conversationId, isShared } as ToolRound)
  const stopping = new AbortController()
  const call = { conversationId: 'shared', signal: stopping.signal } as ToolCall
  return {
    stop: () => stopping.abort(),
    toolsFor,
    // Looks the tool up in the conversation "shared" each time, and passes the signal that stop()
    // aborts.
    async use(name: string, args: object) {
      const tool = toolsFor('shared').find((one) => one.name === name)!
      return tool.tell(await tool.run(args, {} as Workplace, call))
    },
  }
}

test('the agent finds and reads what members lend, and nothing else', async () => {
  const { use } = open([lender('bea')])
  expect(await use('list_lent_files', {})).toBe(
    'Diary/ (lent by Bea)\nDiary (2) (lent by Bea)\nDiary (2) (2)/ (lent by Bea)',
  )
  expect(await use('list_lent_files', { path: 'Diary/' })).toBe('Diary/May.txt\nDiary/old/')
  expect(await use('read_lent_file', { path: 'Diary (2)', line_start: 4001 })).toBe('4001\tThe last line')
  await expect(use('read_lent_file', { path: '/etc/passwd' })).rejects.toThrow('Nobody lends /etc/passwd')
  await expect(use('list_lent_files', { path: 'Diary/old' })).rejects.toThrow('Diary/old is not lent any more')
})

test('nothing more is asked of a member’s computer once the work is stopped', async () => {
  const bea = lender('bea')
  const { use, stop } = open([bea])
  const { ask } = bea
  const asked: (string | undefined)[] = []
  bea.ask = async (operation) => {
    asked.push(operation.case)
    // Stops while the first piece is on its way, and still delivers it: the loop gets its answer
    // and has to notice the signal by itself.
    if (operation.case === 'read') stop()
    return ask(operation)
  }
  await expect(use('read_lent_file', { path: 'Diary (2)' })).rejects.toThrow('aborted')
  // The tool has rejected already, but its loop may still be running. This gives it time to ask
  // for a second piece, which would then show up in `asked`.
  await new Promise(setImmediate)
  expect(asked).toEqual(['catalog', 'read'])
})

test('the tools are there for members only, and while somebody lends something', () => {
  expect(open([]).toolsFor('shared')).toEqual([])
  const { toolsFor } = open([lender('bea')])
  // In turn: a shared round with a lender, a round that isn't shared, and a conversation that
  // shows no project.
  expect([toolsFor('shared'), toolsFor('shared', false), toolsFor('other')].map(({ length }) => length)).toEqual([
    2, 0, 0,
  ])
})
