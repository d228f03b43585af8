import { spawn } from 'node:child_process'
import { once } from 'node:events'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'

const HELPER = path.join(import.meta.dirname, 'endless-helper.fixture.ts')

test('a helper ends when whoever has started it is gone before it looks', async () => {
  const starter = spawn(process.execPath, [HELPER], { stdio: ['ignore', 'pipe', 'inherit'] })
  const output = starter.stdout.setEncoding('utf8')
  const ended = once(output, 'end')
  const [helper] = (await once(output, 'data')) as [string]
  onTestFinished(() => {
    if (!output.readableEnded) process.kill(Number(helper))
  })
  expect(await once(starter, 'exit')).toEqual([null, 'SIGKILL'])
  // The helper holds it open as long as it lives.
  await ended
})
