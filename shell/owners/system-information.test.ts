import { expect, it, vi } from 'vitest'
import { readDesktopSystemInformation } from './system-information.ts'

const answers: Record<string, string> = { '-productName': 'macOS\n', 'machdep.cpu.brand_string': 'Apple M9\n' }

it('asks the tools of macOS, and does without those that fail', async () => {
  const run = async (_file: string, args: string[]) => {
    const stdout = answers[args.at(-1) ?? '']
    if (stdout === undefined) throw new Error('timed out')
    return { stdout, stderr: '' }
  }
  const { application, system, hardware } = await readDesktopSystemInformation({
    applicationVersion: ' ',
    run,
    platform: 'darwin',
  })
  expect(application).toEqual({ name: 'Quillstead Desktop', version: 'unknown' })
  expect(system).toMatchObject({ platform: 'darwin', name: 'macOS', version: system.kernelVersion })
  expect(hardware.chip).toBe('Apple M9')
})

it('runs no tool elsewhere', async () => {
  const run = vi.fn()
  const { system } = await readDesktopSystemInformation({ applicationVersion: '1.0.0', run, platform: 'win32' })
  expect(run).not.toHaveBeenCalled()
  expect(system.version).toBe(system.kernelVersion)
})
