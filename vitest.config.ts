import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'
import { scriptText } from './scripts/build/script-text.ts'

const everywhere = ['**/node_modules/**', '**/dist/**', '**/gen/**']

// Agent devices would outlive the tests that start them.
const env = { QUILLSTEAD_AGENT_DEVICE_LINGER_MS: '0' }

export default defineConfig({
  test: {
    globalSetup: 'scripts/test/generate.ts',
    projects: [
      {
        plugins: [scriptText()],
        test: {
          name: 'shell',
          env,
          include: ['{shell,platform,packages,scripts}/**/*.test.ts'],
          exclude: [...everywhere, 'platform/window-host/in-page/**'],
          // The first test to load much of the shell waits for all of it, on a busy machine for seconds.
          testTimeout: 20_000,
          isolate: false,
          setupFiles: 'scripts/test/fresh-start.ts',
        },
      },
      {
        plugins: [vue()],
        test: {
          name: 'page',
          include: ['renderer/**/*.test.ts', 'platform/window-host/in-page/**/*.test.ts'],
          exclude: everywhere,
          environment: 'happy-dom',
          setupFiles: 'scripts/test/end-of-page.ts',
        },
      },
      {
        plugins: [scriptText()],
        test: {
          name: 'end-to-end',
          env,
          include: ['tests/**/*.test.ts'],
          exclude: everywhere,
          testTimeout: 60_000,
          hookTimeout: 60_000,
          fileParallelism: false,
        },
      },
    ],
  },
})
