import { mkdir, readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import { OWN_NODE, ROOT } from '../setup/own-node.mjs'
import { run } from '../setup/processes.mjs'
import type { TestResult } from './result-file.ts'

const NOTHING: TestResult = { passed: 0, failed: 0, files: [] }

/** Runs a tool that finds fault with the sources, which counts as one failure. */
export async function check(name: string, tool: string, ...args: string[]): Promise<TestResult> {
  const step = await runStep(name, tool, args)
  const failed = step.code === 0 ? 0 : 1
  step.report(failed ? 'found faults' : 'no faults')
  return { ...NOTHING, failed }
}

export async function runTests(name: string, projects: string[], filters: string[] = []): Promise<TestResult> {
  const resultFile = path.join(ROOT, `node_modules/.cache/tests/${projects.join('-') || 'chosen'}.json`)
  await mkdir(path.dirname(resultFile), { recursive: true })
  await rm(resultFile, { force: true })
  const step = await runStep(name, 'vitest', [
    'run',
    '--passWithNoTests',
    '--reporter=minimal',
    '--reporter=./scripts/test/result-file.ts',
    `--outputFile.result=${resultFile}`,
    ...projects.map((project) => `--project=${project}`),
    ...filters,
  ])
  const { passed, failed, files } = await readResult(resultFile)
  // A file that can't be loaded or a rejection that nobody observed fails the run, but no single test.
  const result = { passed, failed: step.code === 0 ? failed : Math.max(failed, 1), files }
  step.report(`${result.passed} passed, ${result.failed} failed`)
  return result
}

async function runStep(name: string, tool: string, args: string[]) {
  const start = performance.now()
  let output = ''
  const colour = process.stdout.isTTY ? { FORCE_COLOR: '1' } : { NO_COLOR: '1', FORCE_COLOR: undefined }
  // Tools find Node by the PATH, and the machine's own may be another one.
  const PATH = [path.dirname(OWN_NODE), process.env.PATH].join(path.delimiter)
  const env = { ...process.env, ...colour, PATH }
  const code = await run(path.join(ROOT, 'node_modules/.bin', tool), args, { env }, (text) => (output = text))
  const seconds = ((performance.now() - start) / 1000).toFixed(1)
  return {
    code,
    report(outcome: string) {
      if (code !== 0) console.log(output.trimEnd())
      console.log(`${name}: ${outcome} (${seconds} s)`)
    },
  }
}

async function readResult(file: string): Promise<TestResult> {
  const text = await readFile(file, 'utf8').catch(() => null)
  return text === null ? NOTHING : (JSON.parse(text) as TestResult)
}
