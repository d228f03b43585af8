import { builtinEnvironments, type Environment } from 'vitest/runtime'

const ends = new AsyncDisposableStack()

/** Ends what the test files of a process share after the last of them. */
export function afterAllFiles(end: () => Promise<void>): void {
  ends.defer(end)
}

const { node } = builtinEnvironments

/** That of Node, whose end is the only thing that Vitest tells of the end of a process. */
export default {
  ...node,
  async setup(global, options) {
    const { teardown } = await node.setup(global, options)
    return {
      async teardown() {
        await ends.disposeAsync()
        await teardown(global)
      },
    }
  },
} satisfies Environment
