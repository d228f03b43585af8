/*
 * Tests the device's side of the connection to the application against a real socket server that
 * stands in for it. The server collects what it hears, and the tests send the answers themselves,
 * so they decide what is still open when a connection ends or a run is stopped.
 */
import { createServer, type Socket } from 'node:net'
import { setTimeout as delay } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ApplicationCall, FromApplication } from '../../wire/application-channel.ts'
import { readMessages } from '../../wire/process-channel.ts'
import { createSocketPlace } from '../../wire/socket-place.ts'
import { createApplication } from './application.ts'

/** An application that keeps what it hears, and answers by hand. */
async function startApplication() {
  const place = await createSocketPlace('test')
  const heard: unknown[] = []
  const sockets: Socket[] = []
  const server = createServer(async (socket) => {
    sockets.push(socket)
    // Without a listener, an error on a socket would be thrown and end the test process.
    socket.on('error', () => {})
    const next = readMessages(socket)
    for (let message; (message = await next()) !== undefined;) heard.push(message)
  })
  await new Promise<void>((resolve) => server.listen(place.socketPath('s'), resolve))
  async function end() {
    // Closing the server only stops new connections; those that are open have to be destroyed for
    // the device to notice.
    for (const socket of sockets) socket.destroy()
    server.close()
    await place.remove()
  }
  onTestFinished(end)
  return {
    bootstrap: {
      desktopBridge: { endpoint: place.socketPath('s'), token: 'token' },
      deviceProviders: [{ id: 'browser_use' }],
    },
    heard,
    // Goes to the newest connection. The line break marks the end of a message.
    tell: (message: FromApplication) => void sockets.at(-1)!.write(`${JSON.stringify(message)}\n`),
    end,
  }
}

test('calls end with the application, and the next one takes them', async () => {
  const device = createApplication()
  onTestFinished(device.close)
  const run = { runId: 'run', signal: new AbortController().signal }
  // No address has been given yet, so the call fails without trying to connect.
  await expect(device.call('look', {}, run)).rejects.toThrow('not running')

  const first = await startApplication()
  device.update(first.bootstrap)
  expect([device.offers('browser_use'), device.offers('computer_use')]).toEqual([true, false])
  const looking = device.call('look', { at: 'it' }, run)
  await vi.waitFor(() =>
    expect(first.heard).toEqual(['token', { id: 1, runId: 'run', command: 'look', payload: { at: 'it' } }]),
  )
  // Sent before the value on the same socket, so the choices have surely arrived once the call has
  // its answer.
  first.tell({ computerConversationIds: ['talk'], chosenTools: { talk: ['computer', 'terminal'] } })
  first.tell({ id: 1, value: 'seen' })
  expect(await looking).toBe('seen')
  expect(device.isComputerChosen('talk')).toBe(true)
  expect(device.chosenTools('talk')).toEqual(['computer', 'terminal'])

  // The expectation is attached before the application ends, so the rejection never goes
  // unhandled.
  const failing = expect(device.call('look', {}, run)).rejects.toThrow('not running')
  // The token and two calls make three. Only then is the second call known to be waiting on the
  // other side.
  await vi.waitFor(() => expect(first.heard).toHaveLength(3))
  await first.end()
  await failing
  expect([device.isComputerChosen('talk'), device.chosenTools('talk')]).toEqual([false, []])
  await expect(device.call('look', {}, run)).rejects.toThrow('not running')

  const second = await startApplication()
  device.update(second.bootstrap)
  const again = expect(device.call('look', {}, run)).rejects.toThrow('Nothing there')
  // The new connection starts with the token again, so the call is the second message. Its number
  // is read from there, as numbers count by connection.
  await vi.waitFor(() => expect(second.heard).toHaveLength(2))
  second.tell({ id: (second.heard[1] as ApplicationCall).id, error: { code: 'GONE', message: 'Nothing there' } })
  await again
})

test('the application hears which runs the user stops, but not that the device ends', async () => {
  const application = await startApplication()
  const device = createApplication()
  device.update(application.bootstrap)
  const [stopped, left] = [new AbortController(), new AbortController()]
  const calls = [
    device.call('act', {}, { runId: 'stopped', signal: stopped.signal }),
    device.call('act', {}, { runId: 'left', signal: left.signal }),
  ]
  // Takes in both rejections from the start, before either signal is aborted.
  const outcomes = Promise.allSettled(calls)
  stopped.abort()
  await vi.waitFor(() => expect(application.heard).toContainEqual({ stoppedRunId: 'stopped' }))
  // Must come before the abort: once closed, the device has no connection left through which the
  // stop could be told.
  device.close()
  left.abort()
  expect((await outcomes).map(({ status }) => status)).toEqual(['rejected', 'rejected'])
  // Gives a message that must not come a little time to arrive.
  await delay(10)
  expect(application.heard).not.toContainEqual({ stoppedRunId: 'left' })
})
