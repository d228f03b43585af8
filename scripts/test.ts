import { prepareBuild } from './setup/build.mjs'
import { prepareEngine } from './setup/engine.mjs'
import { check, runTests, type Result } from './test/steps.ts'

// Words behind the command choose tests by their path, and leave the rest out.
const filters = process.argv.slice(2)

const NODE_FOLDERS = ['shell', 'platform', 'packages', 'tests', 'scripts']
const PAGE_TYPES = 'node_modules/.cache/page.tsbuildinfo'

await prepareEngine()
await prepareBuild()

const results = filters.length > 0 ? [await runTests('Tests', [], filters)] : await runEverything()
const passed = results.reduce((sum, result) => sum + result.passed, 0)
const failed = results.reduce((sum, result) => sum + result.failed, 0)
if (failed > 0 || passed === 0) process.exitCode = 1
console.log(`${passed} passed, ${failed} failed`)

async function runEverything(): Promise<Result[]> {
  const quick = await Promise.all([
    // The linter's own type check is the native compiler, but it can't read components.
    check('Lint and types', 'oxlint', '--format=unix', '--type-check', ...NODE_FOLDERS),
    check('Lint of the page', 'oxlint', '--format=unix', 'renderer'),
    check('Types of the page', 'vue-tsc', '-p', 'renderer', '--incremental', '--tsBuildInfoFile', PAGE_TYPES),
    check('Imports and texts', 'node', 'scripts/lint.ts'),
    check('Format (`npm run format` mends it)', 'oxfmt', '--check', '**/*.{ts,mjs,vue}'),
    check('Protocol schemas', 'buf', 'lint', 'protocol'),
    runTests('Unit tests', ['shell', 'page']),
  ])
  // By themselves, since a busy machine would make them slow.
  return [...quick, await runTests('End-to-end tests', ['end-to-end'])]
}
