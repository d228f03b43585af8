/*
 * Runs command-line tools and turns their outcomes into `TestResult`s that can be added up.
 * `check` goes by the exit code alone, while `runTests` has Vitest's reporter write a file and
 * reads that back. `tryAgain` takes a first result, hands its faulty files to `runTests` and
 * merges both. They share `runStep`, which holds a tool's output back until its outcome is
 * reported.
 */
import { mkdir, readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import { OWN_NODE, ROOT } from '../setup/own-node.mjs'
import { run } from '../setup/processes.mjs'
import type { TestFile, TestResult } from './result-file.ts'

/** Starts in half the time that the device's sources take. */
const BUILT_DEVICE = path.join(ROOT, 'dist/device/quillstead-agent-device')

/** More than that don't fail by chance. */
const MAX_CHANCES = 10

/** Runs a tool that finds fault with the sources, which counts as one failure. */
export async function check(name: string, tool: string, ...args: string[]): Promise<TestResult> {
  const step = await runStep(name, tool, args)
  const otherFaults = step.code === 0 ? 0 : 1
  step.report(otherFaults ? 'found faults' : 'no faults')
  return { files: [], otherFaults }
}

export async function runTests(
  name: string,
  { projects = [], filters = [] }: { projects?: string[]; filters?: string[] },
): Promise<TestResult> {
  // Projects `shell` and `page` share `shell-page.json`, so runs of the same projects must follow
  // one another. A second attempt overwrites the file only after the first was read.
  const resultFile = path.join(ROOT, `node_modules/.cache/tests/${projects.join('-') || 'chosen'}.json`)
  await mkdir(path.dirname(resultFile), { recursive: true })
  // Otherwise a run that ends before its reporter writes would pass off the earlier result as its
  // own.
  await rm(resultFile, { force: true })
  const args = [
    'run',
    '--passWithNoTests',
    '--reporter=minimal',
    '--reporter=./scripts/test/result-file.ts',
    `--outputFile.result=${resultFile}`,
    ...projects.map((project) => `--project=${project}`),
    ...filters,
  ]
  const step = await runStep(name, 'vitest', args)
  const result = await readResult(resultFile)
  // Vitest may fail without naming a culprit, or before it writes anything. The exit code then
  // counts as one failure, or the step would look passed.
  if (step.code !== 0 && countOf(result).failed === 0) result.otherFaults = 1
  const { passed, failed } = countOf(result)
  step.report(`${passed} passed, ${failed} failed`)
  return result
}

/** Files in which something failed run once more. `chances` names what failed only the first time. */
export async function tryAgain(
  name: string,
  projects: string[],
  first: TestResult,
): Promise<TestResult & { chances: string[] }> {
  const faulty = first.files.filter(isFaulty)
  // Faults outside test files name nothing to run again, so they alone cause no second attempt.
  if (faulty.length === 0 || faulty.length > MAX_CHANCES) return { ...first, chances: [] }
  const filters = faulty.map(({ path: file }) => path.join(ROOT, file))
  const second = await runTests(name, { projects, filters })
  const stillFaulty = second.files.filter(isFaulty).map((file) => file.path)
  // Faulty files give way to their second results, so no test counts twice. Other faults of both
  // runs add up: a good second attempt doesn't erase them. A file that fails again adds nothing to
  // `chances`, even if a different test failed.
  return {
    files: [...first.files.filter((file) => !isFaulty(file)), ...second.files],
    otherFaults: first.otherFaults + second.otherFaults,
    chances: faulty.filter((file) => !stillFaulty.includes(file.path)).flatMap(({ failures }) => failures),
  }
}

export function countOf({ files, otherFaults }: TestResult): { passed: number; failed: number } {
  // Files with one and two failures beside one other fault make four failed.
  return {
    passed: files.reduce((sum, file) => sum + file.passed, 0),
    failed: files.reduce((sum, { failures }) => sum + failures.length, otherFaults),
  }
}

async function runStep(name: string, tool: string, args: string[]) {
  const start = performance.now()
  let output = ''
  // The undefined value replaces a `FORCE_COLOR` that the spread of `process.env` would pass on.
  const colour = process.stdout.isTTY ? { FORCE_COLOR: '1' } : { NO_COLOR: '1', FORCE_COLOR: undefined }
  // Tools find Node by the PATH, and the machine's own may be another one.
  const PATH = [path.dirname(OWN_NODE), process.env.PATH].join(path.delimiter)
  const env = { ...process.env, ...colour, PATH, QUILLSTEAD_TEST_DEVICE: BUILT_DEVICE }
  const code = await run(path.join(ROOT, 'node_modules/.bin', tool), args, { env }, (text) => (output = text))
  const seconds = ((performance.now() - start) / 1000).toFixed(1)
  return {
    code,
    // Both lines are printed without a pause between them, so steps that run side by side don't
    // mix their output.
    report(outcome: string) {
      if (code !== 0) console.log(output.trimEnd())
      console.log(`${name}: ${outcome} (${seconds} s)`)
    },
  }
}

async function readResult(file: string): Promise<TestResult> {
  // A missing file gives an empty result, which `runTests` then judges by the exit code. A damaged
  // one still throws.
  const text = await readFile(file, 'utf8').catch(() => null)
  return text === null ? { files: [], otherFaults: 0 } : (JSON.parse(text) as TestResult)
}

function isFaulty({ failures }: TestFile): boolean {
  return failures.length > 0
}
