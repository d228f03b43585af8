import { BaseSequencer, type TestSpecification } from 'vitest/node'

/** They show dozens of screens, or do half a day's work. */
const LONGEST = [
  'shared-projects/service-away',
  'market/market-page',
  'shared-projects/projects-page',
  'shared-projects/drafts-in-windows',
  'agent-device/killed-device',
  'conversation/browser-beside',
  'package/package',
].map((name) => `/tests/${name}.test.ts`)

/**
 * Whoever begins last has all other processors idle. Where no times of an earlier run are known, Vitest takes long texts
 * for long tests, which these aren't.
 */
export default class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isLongest = ({ moduleId }: TestSpecification) => LONGEST.some((name) => moduleId.endsWith(name))
    const { true: first = [], false: others = [] } = Object.groupBy(
      await super.sort(files),
      (file) => `${isLongest(file)}`,
    )
    return [...first, ...others]
  }
}
