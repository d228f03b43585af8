import path from 'node:path'
import { build, type Plugin } from 'vite'
import { pageConfig } from '../../scripts/build/page-bundle.ts'

const FOLDER = 'conversation-probe'

/** Builds the probe pages beside the built application, which shows them when the environment asks for that. */
export async function buildProbePages(root: string): Promise<void> {
  const config = pageConfig(root)
  const pages = path.join(root, 'tests/conversation-probe/page')
  await build({
    ...config,
    root: pages,
    base: `/${FOLDER}/`,
    publicDir: path.join(root, 'renderer/public'),
    // What it links to lies where the application's own page is.
    plugins: config.plugins!.filter((plugin) => (plugin as Plugin).name !== 'early-links'),
    // The shell's own bridge can't be replaced, so the screens get another one, which has the samples.
    define: { ...config.define, 'window.__QUILLSTEAD_DESKTOP__': 'window.sampleShell' },
    logLevel: 'error',
    build: {
      ...config.build,
      outDir: path.join(root, 'dist/page', FOLDER),
      emptyOutDir: true,
      rolldownOptions: {
        input: ['conversation-performance-probe.html', 'conversation-workbench-performance-probe.html'].map((file) =>
          path.join(pages, file),
        ),
        // Each page runs its own module only.
        output: { codeSplitting: { groups: [{ name: 'shared', tags: ['$initial'], minShareCount: 2 }] } },
      },
    },
  })
}
