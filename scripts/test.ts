import { prepareBuild } from './setup/build.mjs'
import { prepareEngine } from './setup/engine.mjs'
import type { TestFile, TestResult } from './test/result-file.ts'
import { check, countOf, runTests, tryAgain } from './test/steps.ts'

// Words behind the command choose tests by their path, and leave the rest out.
const filters = process.argv.slice(2)

const NODE_FOLDERS = ['shell', 'platform', 'packages', 'tests', 'scripts']
const SLOWEST = 10
const UNITS = ['shell', 'page']

await prepareEngine()
await prepareBuild()

if (filters.length > 0) tell(await runTests('Tests', { filters }))
else await runEverything()

async function runEverything(): Promise<void> {
  const [units, ...checks] = await Promise.all([
    runTests('Unit tests', { projects: UNITS }),
    // The linter's own type check is the native compiler, but it can't read components.
    check('Lint and types', 'oxlint', '--format=unix', '--type-check', ...NODE_FOLDERS),
    check('Lint of the page', 'oxlint', '--format=unix', 'renderer'),
    check('Types of the page', 'node', 'scripts/page-types.ts'),
    check('Imports and texts', 'node', 'scripts/lint.ts'),
    check('Format (`npm run format` mends it)', 'oxfmt', '--check', '**/*.{ts,mjs,vue}'),
    check('Protocol schemas', 'buf', 'lint', 'protocol'),
  ])
  // Not beside the others: pages that wait go on drawing, and the longer they wait, the more it costs.
  const endToEnd = await runTests('End-to-end tests', { projects: ['end-to-end'] })
  const tests = [
    await tryAgain('End-to-end tests, second attempt', ['end-to-end'], endToEnd),
    await tryAgain('Unit tests, second attempt', UNITS, units),
  ]
  const results = [...tests, ...checks]
  printSlowest(results.flatMap(({ files }) => files))
  for (const name of tests.flatMap(({ chances }) => chances)) console.log(`Passed at the second attempt: ${name}`)
  tell(...results)
}

function tell(...results: TestResult[]): void {
  const { passed, failed } = countOf({
    files: results.flatMap(({ files }) => files),
    otherFaults: results.reduce((sum, { otherFaults }) => sum + otherFaults, 0),
  })
  if (failed > 0 || passed === 0) process.exitCode = 1
  console.log(`${passed} passed, ${failed} failed`)
}

function printSlowest(files: TestFile[]): void {
  const slowest = files.toSorted((one, other) => other.seconds - one.seconds).slice(0, SLOWEST)
  console.log('Files that took longest:')
  for (const { path, seconds } of slowest) console.log(`${seconds.toFixed(1).padStart(7)} s  ${path}`)
}
