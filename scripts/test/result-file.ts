import { writeFileSync } from 'node:fs'
import type { Reporter, TestModule, Vitest } from 'vitest/node'

export interface TestResult {
  passed: number
  failed: number
  files: { path: string; seconds: number }[]
}

/** Writes a `TestResult` to the file that `--outputFile.result` names. */
export default class ResultFile implements Reporter {
  private file = ''

  onInit({ config }: Vitest): void {
    if (typeof config.outputFile === 'object') this.file = config.outputFile['result'] ?? ''
    if (!this.file) throw new Error('--outputFile.result is missing')
  }

  onTestRunEnd(modules: readonly TestModule[]): void {
    const count = (state: 'passed' | 'failed') =>
      modules.reduce((sum, { children }) => sum + [...children.allTests(state)].length, 0)
    const result: TestResult = {
      passed: count('passed'),
      failed: count('failed'),
      files: modules.map((module) => ({ path: module.relativeModuleId, seconds: secondsOf(module) })),
    }
    writeFileSync(this.file, JSON.stringify(result))
  }
}

/** From the start of its process, if it has one of its own, to the end of its last hook. */
function secondsOf(module: TestModule): number {
  const { prepareDuration, environmentSetupDuration, setupDuration, collectDuration, duration } = module.diagnostic()
  return (prepareDuration + environmentSetupDuration + setupDuration + collectDuration + duration) / 1000
}
