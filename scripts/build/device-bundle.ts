import { chmod, cp, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { rolldown, type RolldownOutput } from 'rolldown'
import { ROOT } from '../setup/own-node.mjs'
import { asciiCode } from './ascii-code.ts'
import { builtinModules } from './builtin-modules.ts'
import { libraryMessages } from './library-messages.ts'
import { wasmFiles } from './wasm-files.ts'

/** The application takes no other name for the program of its agent device. */
export const DEVICE_PROGRAM = 'quillstead-agent-device'

/** Where the shell that starts it keeps its own. */
const KEEP_COMPILED_CODE =
  'process.getBuiltinModule("node:module").enableCompileCache(' +
  'process.env.QUILLSTEAD_COMPILED_CODE || `${import.meta.dirname}/../compiled`);'

/** Connects bots of Feishu and Lark; the device starts it. */
const FEISHU_CONNECTOR = 'quillstead-feishu-connector'

/** Bundles the agent device into a program of its own. What only some of its sub-commands need gets chunks. */
export async function bundleDevice(outputFolder: string): Promise<RolldownOutput> {
  const output = await bundleProgram(DEVICE_PROGRAM, 'platform/agent-device/src/main.ts', outputFolder)
  // The templates and the skill with which the agent makes presentations.
  await cp(path.join(ROOT, 'resources/presentations'), path.join(outputFolder, 'presentations'), { recursive: true })
  return output
}

export function bundleFeishuConnector(outputFolder: string): Promise<RolldownOutput> {
  return bundleProgram(FEISHU_CONNECTOR, 'platform/feishu-connector/src/main.ts', outputFolder)
}

async function bundleProgram(name: string, main: string, outputFolder: string): Promise<RolldownOutput> {
  const bundle = await rolldown({
    input: { [name]: path.join(ROOT, main) },
    platform: 'node',
    plugins: [wasmFiles(), libraryMessages(), builtinModules(), asciiCode()],
    logLevel: 'warn',
  })
  try {
    const output = await bundle.write({
      dir: outputFolder,
      format: 'esm',
      sourcemap: true,
      banner: (chunk) => (chunk.isEntry ? `#!/usr/bin/env node\n${KEEP_COMPILED_CODE}` : ''),
      entryFileNames: '[name]',
      chunkFileNames: 'chunks/[name]-[hash].js',
    })
    // A program's name tells nothing of its kind of module.
    await writeFile(path.join(outputFolder, 'package.json'), '{ "type": "module" }\n')
    await chmod(path.join(outputFolder, name), 0o755)
    return output
  } finally {
    await bundle.close()
  }
}
