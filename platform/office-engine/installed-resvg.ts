import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import { openResvg } from './open-resvg.ts'

/** The library as it is installed, or lies beside the bundle. */
export async function openInstalledResvg(): Promise<void> {
  await openResvg(await readFile(fileURLToPath(import.meta.resolve('@resvg/resvg-wasm/index_bg.wasm'))))
}
