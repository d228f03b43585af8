import path from 'node:path'
import { rolldown, type RolldownOutput } from 'rolldown'
import { scriptText } from './script-text.ts'

/**
 * Bundles what runs in Node. What the sources import only when they need it (most of the shell, while the engine
 * starts) gets chunks of its own.
 */
export async function bundleShell(root: string, outputFolder: string): Promise<RolldownOutput> {
  const bundle = await rolldown({
    cwd: root,
    input: { main: path.join(root, 'shell/main.ts') },
    platform: 'node',
    plugins: [scriptText()],
    logLevel: 'warn',
  })
  try {
    return await bundle.write({
      dir: outputFolder,
      format: 'esm',
      sourcemap: true,
      entryFileNames: '[name].js',
      chunkFileNames: 'chunks/[name]-[hash].js',
    })
  } finally {
    await bundle.close()
  }
}
