/*
 * Runs real Node programs through one shared instance and checks their output, arguments, failures
 * and time limit. The last test watches a grandchild through a network connection, since its end
 * can't be seen from the result of `run`.
 */
import { once } from 'node:events'
import { createServer, type AddressInfo, type Socket } from 'node:net'
import { afterEach, expect, test } from 'vitest'
import { createChildProcesses } from './child-processes.ts'

const processes = createChildProcesses()
const node = (script: string, options = {}) => processes.run(process.execPath, ['-e', script], options)

// Ends whatever a failed test has left running; the instance can be used again afterwards.
afterEach(() => processes.close())

test('answers both streams, with characters that arrive in pieces', async () => {
  // Each of the two characters takes three bytes, so the first write stops inside the first one.
  // Decoding chunk by chunk would garble it; `run` joins the chunks before decoding.
  const script = `
    const bytes = Buffer.from('日本')
    process.stdout.write(bytes.subarray(0, 2), () => setTimeout(() => process.stdout.write(bytes.subarray(2)), 20))
    process.stdin.on('data', (text) => process.stderr.write(text))`
  expect(await node(script, { input: 'in' })).toEqual({ stdout: '日本', stderr: 'in' })
})

test('hands arguments over as they are', async () => {
  // A shell would replace, split or drop each of these.
  const odd = ['$(id)', '"; ls', '*', '']
  const { stdout } = await processes.run(process.execPath, ['-p', 'JSON.stringify(process.argv.slice(1))', ...odd], {})
  expect(JSON.parse(stdout)).toEqual(odd)
})

test.each([
  ['a bad end', "console.error('no disk'); process.exit(3)", {}, { code: 'PROGRAM_FAILED', exitCode: 3 }],
  ['too much output', "console.log('x'.repeat(9999))", { maxBytes: 5000 }, { code: 'PROGRAM_OUTPUT_TOO_LARGE' }],
])('rejects after %s', async (_, script, options, failure) => {
  await expect(node(script, options)).rejects.toMatchObject(failure)
})

test('a missing program rejects with the error of the system', async () => {
  await expect(processes.run('no-such-program', [], {})).rejects.toMatchObject({ code: 'ENOENT' })
})

test('the time limit also ends what the program has started', async () => {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const grandchild = `require('node:net').connect(${port}, '127.0.0.1')`
  const script = `
    require('node:child_process').spawn(process.execPath, ['-e', ${JSON.stringify(grandchild)}], { stdio: 'inherit' })
    setInterval(() => {}, 1000)`
  // The expectation is attached before the wait for the connection, so that the rejection has a
  // listener whenever it comes. Both programs must have started within the 1500 ms.
  const failure = expect(node(script, { timeoutMs: 1500 })).rejects.toMatchObject({ code: 'PROGRAM_TIMED_OUT' })
  const [socket] = (await once(server, 'connection')) as [Socket]
  // A killed process may reset the connection, and an `error` event without a listener would be
  // thrown.
  socket.on('error', () => {})
  // The socket closes only when the grandchild is gone. `resume` lets the stream reach its end,
  // without which `close` might not come.
  await Promise.all([failure, once(socket.resume(), 'close')])
  server.close()
})
