import { writeFileSync } from 'node:fs'
import type { Reporter, SerializedError, TestModule, Vitest } from 'vitest/node'

export interface TestResult {
  files: TestFile[]
  /** What failed beside them. */
  otherFaults: number
}

export interface TestFile {
  path: string
  seconds: number
  passed: number
  /** The names of tests, or of the file if something else in it failed. */
  failures: string[]
}

/** Writes a `TestResult` to the file that `--outputFile.result` names. */
export default class ResultFile implements Reporter {
  private file = ''

  onInit({ config }: Vitest): void {
    if (typeof config.outputFile === 'object') this.file = config.outputFile['result'] ?? ''
    if (!this.file) throw new Error('--outputFile.result is missing')
  }

  onTestRunEnd(modules: readonly TestModule[], errors: readonly SerializedError[]): void {
    const pathOf = (error: SerializedError) => error['VITEST_TEST_PATH'] as string | undefined
    const files = modules.map((module) => ({
      path: module.relativeModuleId,
      seconds: secondsOf(module),
      passed: [...module.children.allTests('passed')].length,
      failures: failuresOf(
        module,
        errors.some((error) => pathOf(error) === module.moduleId),
      ),
    }))
    // The end of a test's process comes without its path.
    const unfinished = modules.filter((module) => !isFinished(module)).length
    const otherFaults = Math.max(0, errors.filter((error) => !pathOf(error)).length - unfinished)
    writeFileSync(this.file, JSON.stringify({ files, otherFaults } satisfies TestResult))
  }
}

/** Without a failed test it may be a hook, a rejection that nobody observed or the end of the process. */
function failuresOf(module: TestModule, hasErrors: boolean): string[] {
  const tests = [...module.children.allTests('failed')].map(({ fullName }) => `${module.relativeModuleId}: ${fullName}`)
  const isSound = isFinished(module) && module.ok() && !hasErrors
  return isSound || tests.length > 0 ? tests : [module.relativeModuleId]
}

function isFinished(module: TestModule): boolean {
  return ['passed', 'failed', 'skipped'].includes(module.state())
}

/** From the start of its process, if it has one of its own, to the end of its last hook. */
function secondsOf(module: TestModule): number {
  const { prepareDuration, environmentSetupDuration, setupDuration, collectDuration, duration } = module.diagnostic()
  return (prepareDuration + environmentSetupDuration + setupDuration + collectDuration + duration) / 1000
}
