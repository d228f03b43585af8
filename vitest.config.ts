import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'
import { scriptText } from './scripts/build/script-text.ts'
import { engineProgram } from './scripts/test/engine-program.ts'
import LongestFirst from './scripts/test/longest-first.ts'

const everywhere = ['**/node_modules/**', '**/dist/**', '**/gen/**']

/** For what hangs. All else may take as long as it needs: other processes may keep the machine busy. */
const MAX_MS = 120_000
const patience = {
  // They wait for one thing after the other, each of which may take its time.
  testTimeout: 3 * MAX_MS,
  hookTimeout: 3 * MAX_MS,
  // Tells what it waited for, so it comes first.
  expect: { poll: { timeout: MAX_MS - 10_000 } },
}

// Agent devices would outlive the tests that start them.
const env = { QUILLSTEAD_AGENT_DEVICE_LINGER_MS: '0', ...engineProgram() }

export default defineConfig({
  test: {
    globalSetup: 'scripts/test/generate.ts',
    sequence: { sequencer: LongestFirst },
    projects: [
      {
        plugins: [scriptText()],
        test: {
          name: 'shell',
          env,
          include: ['{shell,platform,packages,scripts}/**/*.test.ts'],
          exclude: [...everywhere, 'platform/window-host/in-page/**'],
          ...patience,
          isolate: false,
          setupFiles: ['scripts/test/fresh-start.ts', 'scripts/test/patience.ts'],
        },
      },
      {
        plugins: [vue()],
        test: {
          name: 'page',
          include: ['renderer/**/*.test.ts', 'platform/window-host/in-page/**/*.test.ts'],
          exclude: everywhere,
          ...patience,
          environment: 'happy-dom',
          isolate: false,
          setupFiles: ['tests/page/end-of-page.ts', 'scripts/test/fresh-start.ts', 'scripts/test/patience.ts'],
        },
      },
      {
        test: {
          name: 'end-to-end',
          env,
          include: ['tests/**/*.test.ts'],
          exclude: everywhere,
          ...patience,
          // They share processes, and the engine that shows sample pages.
          isolate: false,
          environment: './tests/shell/end-of-process.ts',
          setupFiles: ['scripts/test/fresh-start.ts', 'scripts/test/patience.ts', 'scripts/test/node-sources.ts'],
          globalSetup: ['scripts/test/script-texts.ts', 'scripts/test/bundled-application.ts'],
          // Node loads the sources itself: through Vite that takes each of these processes some seconds.
          experimental: { viteModuleRunner: false, nodeLoader: false },
          execArgv: ['--import', './scripts/test/compile-cache.mjs'],
          // An application is many processes: half as many workers as processors keep them all busy. Some tests wait, though.
          maxWorkers: '75%',
          // A group of their own, since only projects with as many workers run together.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
