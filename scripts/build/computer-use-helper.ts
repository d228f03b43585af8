import { chmod, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { rolldown } from 'rolldown'
import { ROOT } from '../setup/own-node.mjs'

const PROGRAM = 'quillstead-computer-use-helper'

/**
 * Bundles the program that looks at the desktop and acts there into one file. It knows X11 alone, so other systems get
 * none. Answers where it lies.
 */
export async function bundleComputerUseHelper(resources: string): Promise<string | null> {
  if (process.platform !== 'linux') return null
  const folder = path.join(resources, `${process.platform}-${process.arch}`)
  const file = path.join(folder, PROGRAM)
  const bundle = await rolldown({
    input: path.join(ROOT, 'platform/computer-use-helper/main.ts'),
    platform: 'node',
    logLevel: 'warn',
  })
  try {
    await bundle.write({ file, format: 'esm', banner: '#!/usr/bin/env node', codeSplitting: false })
  } finally {
    await bundle.close()
  }
  // A program's name tells nothing of its kind of module.
  await writeFile(path.join(folder, 'package.json'), '{ "type": "module" }\n')
  await chmod(file, 0o755)
  return file
}
