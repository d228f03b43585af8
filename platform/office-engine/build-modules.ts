/*
 * Compiles the raster module from its AssemblyScript source, then merges the HarfBuzz binary with
 * two small text modules into a second one. Both tools run through npx in a temporary folder that
 * is removed even when a step fails.
 */
import { execFileSync } from 'node:child_process'
import { copyFileSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { ASSEMBLY_SCRIPT, sourceDigest } from './module-sources.ts'

// Makes raster.wasm and text.wasm, which are committed: `node platform/office-engine/build-modules.ts`. Their compiler is
// large and hardly ever needed, so only this fetches it.

const here = import.meta.dirname
const folder = mkdtempSync(path.join(tmpdir(), 'modules-'))
const run = (tool: string, ...args: string[]): void => {
  // `--yes` keeps npx from asking before it installs, and what follows `--` is the tool with its
  // own arguments.
  const npx = ['--yes', '--package', `assemblyscript@${ASSEMBLY_SCRIPT}`, '--', tool, ...args]
  execFileSync('npx', npx, { cwd: folder, stdio: 'inherit' })
}

try {
  const source = path.join(folder, 'compositor.ts')
  copyFileSync(path.join(here, 'raster/compositor.as'), source)
  const flags = ['-O3', '--runtime', 'minimal', '--use', 'abort=']
  run('asc', source, ...flags, '--outFile', path.join(here, 'raster/raster.wasm'))

  const harfbuzz = fileURLToPath(import.meta.resolve('harfbuzzjs/dist/harfbuzz.wasm'))
  const [traps, exitTrap, merged] = ['traps.wat', 'exit-trap.wat', 'text.wasm'].map((file) =>
    path.join(here, 'text', file),
  )
  const parts = [harfbuzz, 'harfbuzz', traps!, 'env', exitTrap!, 'wasi_snapshot_preview1']
  run('wasm-merge', '-all', ...parts, '-o', merged!)

  // Comes last: a tool that fails throws first, so the stored digest changes only after both
  // modules were written.
  writeFileSync(path.join(here, 'modules.sha256'), `${sourceDigest()}\n`)
} finally {
  rmSync(folder, { recursive: true })
}
