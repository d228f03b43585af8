/*
 * Talks to a real bridge over its socket, as the device process would, with the shell's side
 * replaced by small fakes. `listen` starts the bridge and hands out both ends: `connectWith` opens
 * a connection and sends its first line, while `enabled`, `selections` and the mocks let a test
 * change what the shell says. The tests rely on the order of messages within one connection.
 */
import { once } from 'node:events'
import { connect } from 'node:net'
import type { FromApplication, ToApplication } from '@quillstead/agent-device/wire/application-channel'
import { readMessages } from '@quillstead/agent-device/wire/process-channel'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createQuillsteadBackendBridge } from './backend-bridge.ts'
import { ProductCapabilitySelectionRegistry } from './capability-selection-registry.ts'

async function listen() {
  const stopped = new Set<string>()
  const enabled = new Set(['browser_use'])
  const begun = vi.fn<(end: () => void) => void>()
  // A computer action stays pending until this calls the `resolve` that `begun` received as the
  // promise's executor.
  const stopComputerActions = vi.fn(() => begun.mock.lastCall![0]())
  const selections = new ProductCapabilitySelectionRegistry()
  const bridge = createQuillsteadBackendBridge({
    async handleCommand(command, payload) {
      if (command === 'computer_use_perform_action') await new Promise<void>(begun)
      // A `null` payload stands for a command that fails with a code of its own.
      if (payload === null) throw Object.assign(new Error('Nothing there'), { code: 'ELEMENT_GONE' })
      return { command, payload }
    },
    isEnabled: async (tool) => enabled.has(tool),
    stopReceipts: { add: async (id) => void stopped.add(id), has: async (id) => stopped.has(id) },
    stopComputerActions,
    selections,
    logger: console,
  })
  onTestFinished(bridge.close)
  const { endpoint, token } = await bridge.runtimeBinding()
  // Asking again must not open a second server with another token.
  expect(await bridge.runtimeBinding()).toEqual({ endpoint, token })

  function connectWith(firstLine: unknown) {
    const socket = connect(endpoint!)
    const next = readMessages(socket) as () => Promise<FromApplication | undefined>
    const send = (message: ToApplication) => void socket.write(`${JSON.stringify(message)}\n`)
    socket.write(`${JSON.stringify(firstLine)}\n`)
    // Takes the next message as the reply, whatever it is, so a test must have read everything
    // sent before it. The id can be the same each time because no two calls overlap.
    async function call(command: string, runId = 'run', payload: object | null = { a: 1 }) {
      send({ id: 7, runId, command, payload: payload! })
      return next()
    }
    return { socket, next, send, call }
  }
  return { connectWith, token, enabled, selections, begun, stopComputerActions }
}

const failure = (code: string) => ({ id: 7, error: { code, message: expect.any(String) } })

test('the device uses what is switched on, for runs that the user hasn’t stopped', async () => {
  const { connectWith, token, enabled, begun, stopComputerActions } = await listen()
  const { call, next, send } = connectWith(token)
  // The choices come first, before any command is sent, and have to be read off before `call` is
  // used.
  expect(await next()).toEqual({ computerConversationIds: [], chosenTools: {} })
  const observe = 'browser_use_observe_embedded'
  expect(await call(observe)).toEqual({ id: 7, value: { command: observe, payload: { a: 1 } } })
  expect(await call(observe, 'run', null)).toEqual(failure('ELEMENT_GONE'))
  expect(await call('hosted_device_resource_pick')).toMatchObject({ value: {} })
  // The first two sound like permitted commands but aren't listed. The third is a name that a
  // plain object would inherit, which a lookup in a `Map` doesn't find.
  for (const command of ['browser_use_clear_data', 'computer_use_request_permissions', 'constructor']) {
    expect(await call(command)).toEqual(failure('COMMAND_NOT_ALLOWED'))
  }
  expect(await call('computer_use_perform_action')).toEqual(failure('DEVICE_TOOL_DISABLED'))
  enabled.delete('browser_use')
  expect(await call(observe)).toEqual(failure('DEVICE_TOOL_DISABLED'))
  enabled.add('browser_use')

  // A stop gets no reply. The next call comes after it on the same socket, so it already finds the
  // run stopped.
  send({ stoppedRunId: 'run' })
  expect(await call(observe)).toEqual(failure('INTERACTION_STOPPED'))
  expect(await call(observe, 'other')).toMatchObject({ value: {} })

  enabled.add('computer_use')
  // Not awaited, since it can't end before the stop. The wait below makes sure that the action has
  // begun.
  const acting = call('computer_use_perform_action', 'other')
  await vi.waitFor(() => expect(begun).toHaveBeenCalled())
  // This run does nothing on the computer, so the action of `other` must go on. Only the next stop
  // ends it, which is why one call is expected.
  send({ stoppedRunId: 'third' })
  send({ stoppedRunId: 'other' })
  expect(await acting).toMatchObject({ id: 7, value: {} })
  expect(stopComputerActions).toHaveBeenCalledOnce()
})

test('the device hears what was chosen where, and strangers hear nothing', async () => {
  const { connectWith, token, selections } = await listen()
  const choose = (conversationId: string, pageId: number, ...capabilities: string[]) =>
    selections.set(
      { schemaVersion: 'quillstead.desktop.product-capability-selection.v1', conversationId, capabilities },
      pageId,
    )
  // Chosen before the device connects, so it has to arrive with the first message rather than as a
  // change.
  choose('a', 1, 'computer')
  const { next } = connectWith(token)
  expect(await next()).toEqual({ computerConversationIds: ['a'], chosenTools: { a: ['computer'] } })
  choose('b', 2, 'browser')
  const both = { a: ['computer'], b: ['browser'] }
  expect(await next()).toEqual({ computerConversationIds: ['a'], chosenTools: both })
  // An empty choice from another page takes away what page 1 chose for `a`.
  choose('a', 2)
  expect(await next()).toEqual({ computerConversationIds: [], chosenTools: { b: ['browser'] } })

  const stranger = connectWith('another token')
  // The bridge closes the connection without a word, so the reader finds its end and no message.
  await once(stranger.socket, 'close')
  expect(await stranger.next()).toBeUndefined()
})
