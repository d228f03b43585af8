/*
 * Launches the whole application as a process of its own and judges it from outside, by its exit
 * code, its output, the files it leaves and the processes that belong to its folder. Each test has
 * a new folder, by which its processes are told from those of others. Most wait for a sign that
 * the start is over before they send a signal, and endsOn then checks the code and that nothing
 * lives on.
 */
import { once } from 'node:events'
import { access, readFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { beforeAll, expect, it, onTestFinished, vi } from 'vitest'
import { CLOUD_ORIGIN } from '../../platform/cloud/origin.ts'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import {
  enginesOf,
  launchApplication,
  processesOf,
  type RunningApplication,
  temporaryFolder,
} from './running-application.ts'

const INTERACTIVE = 'Quillstead is open.'

beforeAll(prepareBuild)

it('shows its page, and measures how long that took', async () => {
  const folder = await temporaryFolder()
  const image = path.join(folder, 'start.png')
  const application = launchApplication(folder, {
    env: { QUILLSTEAD_VNEXT_BASELINE: '1', QUILLSTEAD_VNEXT_BASELINE_SCREENSHOT_PATH: image },
  })
  // Nobody asks it to quit: with these settings it measures, takes the picture and ends by itself.
  expect(await application.ended).toBe(0)
  expect(application.output()).toContain('"metric":"cold_start_renderer_ready"')
  // A PNG file begins with one byte that is no letter, followed by these three.
  expect((await readFile(image)).subarray(1, 4).toString()).toBe('PNG')
})

it('reaches its service from the page and through the shell, and goes on when nobody reads its log', async () => {
  const told = Promise.withResolvers<string>()
  const address = await servePage((words) => told.resolve(words))
  const folder = await temporaryFolder()
  const { process: child, ended } = launchApplication(folder, { env: { QUILLSTEAD_DEV_SERVER_URL: address } })
  // With the reading ends gone, whatever the application logs from here on meets a closed pipe,
  // and it has to live with that.
  child.stdout?.destroy()
  child.stderr?.destroy()
  // Nobody has signed in, so the service refuses both requests. That it answers at all shows that
  // both ways reach it.
  expect(await told.promise).toBe('401,401')
  // What it makes last. Signals are heard long before that.
  await vi.waitFor(() => access(path.join(folder, 'cloud/grants.key')))
  await endsOn('SIGTERM', 143, folder, { process: child, ended })
})

it('ends with everything that belongs to it', async () => {
  const folder = await temporaryFolder()
  const application = launchApplication(folder)
  await application.printed(INTERACTIVE)
  await endsOn('SIGINT', 130, folder, application)
})

it('gets another page engine when that dies, and ends with code 1 when the next one dies at once', async () => {
  const folder = await temporaryFolder()
  const application = launchApplication(folder, { env: { QUILLSTEAD_IPC_TRACE: '1' } })
  await application.printed(INTERACTIVE)
  const [first = 0] = enginesOf(folder)
  process.kill(first, 'SIGKILL')
  // The replacement is known by its different process id. It is killed as soon as it is found,
  // which makes it one that dies at once.
  const next = await vi.waitFor(() => {
    const found = enginesOf(folder).find((engine) => engine !== first)
    expect(found).toBeDefined()
    return found!
  })
  process.kill(next, 'SIGKILL')
  expect(await application.ended).toBe(1)
  expect(application.output()).toContain('[shutdown] Quillstead cleanup completed')
})

it('runs once, however often it is launched', async () => {
  const folder = await temporaryFolder()
  const launches = [launchApplication(folder), launchApplication(folder)]
  // Either of the two launches may win, so the one that ends first is taken for the second.
  const second = await Promise.race(
    launches.map((launch) => launch.ended.then((exitCode) => ({ launch, exitCode, output: launch.output() }))),
  )
  expect(second.exitCode).toBe(0)
  expect(second.output).toContain('Quillstead is already open.')
  const [first] = launches.filter((launch) => launch !== second.launch)
  await first?.printed(INTERACTIVE)

  // One launch without arguments and one with a link: both hand over to the running application
  // and end well.
  for (const args of [[], ['quillstead://task/1']]) expect(await launchApplication(folder, { args }).ended).toBe(0)
  // Three launches have been turned away by now, the first of them perhaps too early to be noted,
  // so two entries are enough.
  await vi.waitFor(async () => {
    const log = await readFile(path.join(folder, 'diagnostics/desktop.jsonl'), 'utf8')
    // The very first may have come before anybody could note it.
    expect(log.match(/second_launch/g)?.length).toBeGreaterThanOrEqual(2)
  })
  await endsOn('SIGHUP', 129, folder, first!)
})

/**
 * A process that a signal ends reports 128 plus the number of the signal: 129 for SIGHUP (1), 130
 * for SIGINT (2), 143 for SIGTERM (15).
 */
async function endsOn(
  signal: NodeJS.Signals,
  exitCode: number,
  folder: string,
  { process: child, ended }: Pick<RunningApplication, 'process' | 'ended'>,
): Promise<void> {
  // Without this, the last check would also pass if processesOf found nothing at all.
  expect(processesOf(folder)).not.toEqual([])
  child.kill(signal)
  expect(await ended).toBe(exitCode)
  // Helpers may take a moment longer than the main process, so the list is polled until it is
  // empty.
  await vi.waitFor(() => expect(processesOf(folder)).toEqual([]))
}

/** A page that asks the service who has signed in, in both ways, and tells how that ended. */
async function servePage(tell: (words: string) => void): Promise<string> {
  // Every address gets the same page. The page joins its two status codes to the path, so
  // /told/401,401 arrives here and "401,401" is passed on.
  const server = createServer(({ url = '' }, response) => {
    if (url.startsWith('/told/')) tell(url.slice('/told/'.length))
    response.setHeader('content-type', 'text/html').end(`<script type="module">
      __QUILLSTEAD_DESKTOP__.reportShellInteractive()
      const url = '${CLOUD_ORIGIN}/api/v1/auth/me'
      const straight = await fetch(url)
      const throughShell = await __QUILLSTEAD_DESKTOP__.invoke('desktop_http_fetch', { url })
      await fetch('/told/' + [straight.status, throughShell.status])
    </script>`)
  })
  onTestFinished(() => {
    // Closing only keeps new connections out. Those that the page holds open have to be cut as
    // well.
    server.close()
    server.closeAllConnections()
  })
  // Port 0 lets the system choose a free one, which is known only after "listening".
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return `http://localhost:${(server.address() as AddressInfo).port}/`
}
