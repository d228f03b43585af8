/*
 * Checks what the setter from `createDockIcon` answers for a good, an empty and a missing image,
 * with real files in a temporary folder and mocks for the dock and the log.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { createDockIcon } from './dock-icon.ts'

const folder = mkdtempSync(join(tmpdir(), 'dock-icon-'))
afterEach(() => rmSync(folder, { recursive: true }))

test('only an image that can be shown counts as applied, and only on macOS', () => {
  const [good, bad] = [join(folder, 'good.png'), join(folder, 'bad.png')]
  // The signature is all that gets checked, so dots can stand for the picture.
  const png = Buffer.from('\x89PNG\r\n\x1a\n...', 'latin1')
  writeFileSync(good, png)
  writeFileSync(bad, '')
  const setDockTile = vi.fn<(image: string) => Promise<void>>(async () => {})
  const log = vi.fn<(message: string) => void>()
  const setOnMac = createDockIcon({ setDockTile, log, platform: 'darwin' })

  expect([good, bad, join(folder, 'missing.png')].map(setOnMac)).toEqual([true, false, false])
  expect(createDockIcon({ setDockTile, log, platform: 'linux' })(good)).toBe(false)
  expect(setDockTile).toHaveBeenCalledExactlyOnceWith(png.toString('base64'))
  // Once for the empty file and once for the missing one; the refusal on Linux is silent.
  expect(log).toHaveBeenCalledTimes(2)
})
