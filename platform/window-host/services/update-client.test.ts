import { spawn } from 'node:child_process'
import { createHash, generateKeyPairSync, randomBytes, sign } from 'node:crypto'
import { once } from 'node:events'
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { createServer, type Server } from 'node:http'
import { type AddressInfo, createServer as createTcpServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { createChildProcesses } from './child-processes.ts'
import { createUpdateClient, type UpdateClientDependencies } from './update-client.ts'
import { downloadPackage } from './update-package.ts'

const processes = createChildProcesses()
const { publicKey, privateKey } = generateKeyPairSync('ed25519')
const pem = publicKey.export({ type: 'spki', format: 'pem' }).toString()
const feedFile = `/latest-linux-${process.arch}.json`
const LARGE = 8 * 1024 * 1024
let root = ''
let feed: Server
let files: Record<string, string | Buffer> = {}

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'updates-'))
  await mkdir(join(root, 'app'))
  await writeFile(join(root, 'app', 'old.txt'), 'old')
  feed = createServer((request, response) => {
    const file = files[request.url ?? '']
    response.writeHead(file === undefined ? 404 : 200).end(file)
  }).listen(0, '127.0.0.1')
  await once(feed, 'listening')
})

afterEach(async () => {
  feed.close()
  await rm(root, { recursive: true, force: true })
})

/** Fills the feed with a release whose package holds one file, "new.txt". */
async function publish(version: string, changes: Record<string, unknown> = {}): Promise<void> {
  await mkdir(join(root, 'release'), { recursive: true })
  await writeFile(join(root, 'release', 'new.txt'), version)
  await processes.run('tar', ['-czf', join(root, 'package.tar.gz'), '-C', root, 'release'])
  const bytes = await readFile(join(root, 'package.tar.gz'))
  const sha256 = createHash('sha256').update(bytes).digest('hex')
  const release = { version, package: { url: 'package.tar.gz', size: bytes.length, sha256, ...changes } }
  const text = JSON.stringify(release)
  const signature = sign(null, Buffer.from(text), privateKey).toString('base64')
  files = { [feedFile]: text, [`${feedFile}.sig`]: signature, '/package.tar.gz': bytes }
}

function createClient(changes: Partial<UpdateClientDependencies> = {}) {
  const client = createUpdateClient({
    isPackaged: true,
    version: '1.9.0',
    applicationFolder: join(root, 'app'),
    publicKey: pem,
    relaunch: { file: '/bin/sh', args: ['-c', `cat "${root}"/app/*.txt > "${root}/relaunched"`], env: process.env },
    fetch,
    run: processes.run,
    quit: () => {},
    platform: 'linux',
    ...changes,
  })
  if (!client) throw new Error('There should be a client')
  const feedUrl = `http://127.0.0.1:${(feed.address() as AddressInfo).port}`
  client.configure({ feedUrl, autoDownload: false, installOnQuit: false })
  const heard: string[] = []
  for (const notice of ['checking', 'available', 'none', 'downloaded', 'error'] as const) {
    client.on(notice, () => heard.push(notice))
  }
  return { client, heard }
}

describe.skipIf(process.platform === 'win32')('with a packaged application', () => {
  test('an update takes the place of the application once that has ended', async () => {
    await publish('1.10.0')
    const application = spawn(process.execPath, ['-e', 'process.stdin.resume()'])
    const quit = vi.fn<() => void>(() => void application.kill())
    const { client, heard } = createClient({ quit, processId: application.pid })
    const percents: number[] = []
    client.on('progress', (progress) => percents.push((progress as { percent: number }).percent))

    expect(await client.check()).toMatchObject({ version: '1.10.0' })
    await client.download()
    expect(heard).toEqual(['checking', 'available', 'downloaded'])
    expect(percents.at(-1)).toBe(100)
    expect(await readdir(join(root, 'app'))).toEqual(['old.txt'])

    client.quitAndInstall({ silent: false, relaunch: true })
    await vi.waitFor(async () => expect(await readFile(join(root, 'relaunched'), 'utf8')).toBe('1.10.0'))
    expect(quit).toHaveBeenCalledOnce()
    expect(await readdir(join(root, 'app'))).toEqual(['new.txt'])
    expect(await readdir(join(root, 'app.update/old'))).toEqual(['old.txt'])
    await createClient().client.confirmVersion()
    expect(await readdir(root)).not.toContain('app.update')
  })

  test('an update without room names the folder on whose disk it is missing, and leaves nothing there', async () => {
    await publish('1.10.0')
    const { client } = createClient({
      run: () => processes.run('/bin/sh', ['-c', 'echo "tar: a: Cannot write: No space left on device" >&2; exit 2']),
    })
    await client.check()
    await expect(client.download()).rejects.toMatchObject({ code: 'UPDATE_WITHOUT_ROOM', fullFolder: root })
    expect(await readdir(root)).not.toContain('app.update')
  })

  test('a version that fails before its first window gives way to the old one', async () => {
    await publish('2.0.0')
    const start = `cat "${root}"/app/*.txt >> "${root}/starts"; [ -e "${root}/app/old.txt" ]`
    const relaunch = { file: '/bin/sh', args: ['-c', start], env: process.env }
    // No process has this number.
    const { client } = createClient({ relaunch, processId: 2 ** 30 })
    await client.check()
    await client.download()
    client.quitAndInstall({ silent: false, relaunch: true })
    await vi.waitFor(async () => expect(await readFile(join(root, 'starts'), 'utf8')).toBe('2.0.0old'))
    expect(await readdir(join(root, 'app'))).toEqual(['old.txt'])
  })

  test('a server that closes its connection behind the package, or within it, ends nothing but that', async () => {
    const large = randomBytes(LARGE)
    let sent = LARGE
    const closing = createTcpServer((socket) => {
      socket.on('error', () => {})
      socket.once('data', () => {
        socket.end(
          Buffer.concat([Buffer.from(`HTTP/1.1 200 OK\r\ncontent-length: ${LARGE}\r\n\r\n`), large.subarray(0, sent)]),
        )
      })
    }).listen(0, '127.0.0.1')
    await once(closing, 'listening')
    onTestFinished(() => void closing.close())
    const url = new URL(`http://127.0.0.1:${(closing.address() as AddressInfo).port}`)
    const sha256 = createHash('sha256').update(large).digest('hex')
    for (let trial = 0; trial < 20; trial++)
      await downloadPackage(fetch, { url, size: LARGE, sha256 }, join(root, 'got'), () => {})
    expect(large.equals(await readFile(join(root, 'got')))).toBe(true)
    sent = LARGE / 2
    await expect(downloadPackage(fetch, { url, size: LARGE, sha256 }, join(root, 'got'), () => {})).rejects.toThrow()
  })

  test.each([
    ['changed', { sha256: '0'.repeat(64) }],
    ['cut', { size: 100_000 }],
    ['longer than promised', { size: 10 }],
  ])('a package that was %s is never installed', async (_, changes) => {
    await publish('2.0.0', changes)
    const { client, heard } = createClient()
    await client.check()
    await expect(client.download()).rejects.toMatchObject({ code: 'UPDATE_DAMAGED' })
    expect(() => client.quitAndInstall({ silent: false, relaunch: true })).toThrow('No update has been downloaded')
    expect(heard).not.toContain('downloaded')
    expect(await readdir(root)).not.toContain('app.update')
  })

  test.each(['1.9.0', '1.8.7', '1.9.0-beta.1'])('version %s is no update of 1.9.0', async (version) => {
    await publish(version)
    const { client, heard } = createClient()
    await client.check()
    expect(heard).toEqual(['checking', 'none'])
    await expect(client.download()).rejects.toMatchObject({ code: 'UPDATE_NOT_FOUND' })
  })

  test("only what was signed with the build's key counts, and a build without one takes nothing", async () => {
    await publish('2.0.0')
    expect(await createClient().client.check()).toMatchObject({ version: '2.0.0' })
    files[feedFile] = String(files[feedFile]).replace('2.0.0', '2.0.1')
    await expect(createClient().client.check()).rejects.toMatchObject({ code: 'UPDATE_NOT_SIGNED' })
    delete files[`${feedFile}.sig`]
    await expect(createClient().client.check()).rejects.toMatchObject({ code: 'UPDATE_FEED_FAILED' })
    expect(() => createClient({ publicKey: null })).toThrow('There should be a client')
  })
})

test('neither feed nor package come over plain HTTP from elsewhere', async () => {
  const far = vi.fn<typeof fetch>()
  const { client } = createClient({ fetch: far })
  client.configure({ feedUrl: 'http://updates.example.com', autoDownload: false, installOnQuit: false })
  await expect(client.check()).rejects.toMatchObject({ code: 'UPDATE_ADDRESS_REFUSED' })
  expect(far).not.toHaveBeenCalled()

  await publish('2.0.0', { url: 'http://updates.example.com/package.tar.gz' })
  const near = createClient().client
  await near.check()
  await expect(near.download()).rejects.toMatchObject({ code: 'UPDATE_ADDRESS_REFUSED' })
})
