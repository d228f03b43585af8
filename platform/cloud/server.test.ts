/*
 * Tests the cloud through its real port: a restart, a database that can't be opened at first, and
 * accounts that outlive a killed process. The first two tests run it inside the test process. The
 * third starts a child process and reads the port and the mailed codes from its output, line by
 * line in the order they appear.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { createInterface } from 'node:readline'
import { expect, it, onTestFinished } from 'vitest'
import { createCloud, type CloudOptions } from './server.ts'
import { temporaryFolder } from './service.fixture.ts'

async function startCloud(options: Pick<CloudOptions, 'dir'> & Partial<CloudOptions>) {
  const cloud = await createCloud({ pageOrigins: [], version: '1.2.3', deliver() {}, log: console, ...options })
  // Runs even when a test has closed the cloud itself, so close has to bear a second call.
  onTestFinished(cloud.close)
  return cloud
}

it('can be stopped and started again on its port while callers hold connections', async () => {
  const dir = temporaryFolder()
  const first = await startCloud({ dir })
  const { port } = first
  const ask = () => fetch(`http://127.0.0.1:${port}/desktop-updates/stable/linux/latest-linux-x64.json`)
  expect(await (await ask()).json()).toEqual({ version: '1.2.3' })
  // The fetch before may keep its connection open for reuse; close has to cut it, or the port
  // would stay taken.
  await first.close()
  await expect(ask()).rejects.toThrow()
  await startCloud({ dir, port })
  expect((await ask()).status).toBe(200)
})

it('is unavailable while it cannot open its database, and mends itself', async () => {
  const logged: unknown[][] = []
  const dir = path.join(temporaryFolder(), 'cloud')
  // A file where the service needs a folder keeps the store from opening.
  writeFileSync(dir, 'in the way')
  const cloud = await startCloud({ dir, log: { error: (...words) => void logged.push(words) } })
  const ask = async () => (await fetch(`http://127.0.0.1:${cloud.port}/api/v1/auth/me`)).status
  expect(await ask()).toBe(503)
  expect(logged).not.toEqual([])
  // The same cloud goes on. A failed start is forgotten, so the next request starts the service
  // anew, and 401 shows that it answers a caller without a login.
  rmSync(dir)
  expect(await ask()).toBe(401)
})

it('has an account and a new password on the disk before it says so', async () => {
  const folder = temporaryFolder()
  const email = 'ada@example.com'

  let service = await launch()
  await service.ask('send-code', { email, scene: 'register' })
  const code = await service.nextCode()
  expect(await service.ask('register', { email, code, password: 'first1', password_confirm: 'first1' })).toBe(200)
  // SIGKILL leaves no time to write anything on the way out. What the next process finds was
  // stored before the 200.
  await service.kill()

  service = await launch()
  expect(await service.ask('login', { email, password: 'first1' })).toBe(200)
  await service.ask('send-code', { email, scene: 'reset_password' })
  const passwords = { new_password: 'second2', new_password_confirm: 'second2' }
  expect(await service.ask('reset-password', { email, code: await service.nextCode(), ...passwords })).toBe(200)
  await service.kill()

  service = await launch()
  expect(await service.ask('login', { email, password: 'second2' })).toBe(200)

  /** A process of its own, as it is started during development. */
  async function launch() {
    const child = spawn(process.execPath, [path.join(import.meta.dirname, 'main.ts'), folder, '0'], {
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    const kill = async () => {
      // After a kill by signal exitCode stays null and only signalCode is set. Without checking
      // both, the second call at the end of the test could wait for an exit that is already over.
      if (child.exitCode === null && child.signalCode === null && child.kill('SIGKILL')) await once(child, 'exit')
    }
    onTestFinished(kill)
    const lines = createInterface({ input: child.stdout })[Symbol.asyncIterator]()
    // Takes one line and the digits at its end: "port 8123" would give "8123". Each call uses up a
    // line, so a code has to be requested before it is read.
    const nextNumber = async () => /\d+$/.exec((await lines.next()).value as string)![0]
    const port = await nextNumber()
    return {
      kill,
      nextCode: nextNumber,
      async ask(action: string, body: object) {
        const response = await fetch(`http://127.0.0.1:${port}/api/v1/auth/email/${action}`, {
          method: 'POST',
          headers: { 'content-type': 'application/json' },
          body: JSON.stringify(body),
        })
        return response.status
      },
    }
  }
})
