import { spawn } from 'node:child_process'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createSystemUpdates } from './system-updates.ts'
import type { UpdateInfo } from './update-feed.ts'

test.skipIf(process.platform === 'win32')('a version that the system has installed needs only a restart', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'updates-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  const install = (version: string) => writeFile(join(folder, 'package.json'), JSON.stringify({ version }))
  await install('1.9.0')
  const application = spawn(process.execPath, ['-e', 'process.stdin.resume()'])
  const quit = vi.fn<() => void>(() => void application.kill())
  const client = createSystemUpdates({
    version: '1.9.0',
    applicationFolder: folder,
    relaunch: { file: '/bin/sh', args: ['-c', `cp "${folder}/package.json" "${folder}/relaunched"`], env: process.env },
    quit,
    ...(application.pid && { processId: application.pid }),
  })
  const heard: string[] = []
  for (const notice of ['none', 'downloaded'] as const) {
    client.on(notice, (info) => heard.push(`${notice} ${(info as UpdateInfo).version}`))
  }

  await client.check()
  // Its files are away for a moment while they are replaced.
  await rm(join(folder, 'package.json'))
  await client.check()
  await install('1.10.0')
  await client.check()
  await client.check()
  expect(heard).toEqual(['none 1.9.0', 'none 1.9.0', 'downloaded 1.10.0'])

  client.quitAndInstall({ silent: true, relaunch: true })
  await vi.waitFor(async () => expect(await readFile(join(folder, 'relaunched'), 'utf8')).toContain('1.10.0'))
  expect(quit).toHaveBeenCalledOnce()
})
