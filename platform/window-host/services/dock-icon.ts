/*
 * Reads an image file, checks that it starts like a PNG and hands it over as base64. The answer is
 * synchronous, so true means only that the image was handed over: a later rejection of
 * `setDockTile` just reaches the log.
 */
import { readFileSync } from 'node:fs'
import type { HostApp } from '../../../shell/host/desktop-host.ts'

export interface DockIconDependencies {
  /** Hands a PNG, as base64 text, to whoever owns the tile in the dock: the page engine. */
  setDockTile(image: string): Promise<unknown>
  log(message: string): void
  platform?: NodeJS.Platform
}

export function createDockIcon(dependencies: DockIconDependencies): HostApp['setDockIcon'] {
  const { setDockTile, log, platform = process.platform } = dependencies

  return (imagePath) => {
    if (platform !== 'darwin') return false
    try {
      const image = readFileSync(imagePath)
      if (!image.subarray(0, PNG_START.length).equals(PNG_START)) throw new Error(`${imagePath} is no PNG image`)
      setDockTile(image.toString('base64')).catch(complain)
      return true
    } catch (error) {
      complain(error)
      return false
    }
  }

  function complain(error: unknown): void {
    log(`The dock keeps its icon: ${String(error)}`)
  }
}

/**
 * `latin1` makes each character one byte; UTF-8 would turn `\x89` into two.
 */
const PNG_START = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1')
