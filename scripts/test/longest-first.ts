import { BaseSequencer, type TestSpecification } from 'vitest/node'

/** They show dozens of screens, or do half a day's work. */
const LONGEST = [
  'agent-device/killed-device',
  'agent-device/templates',
  'artifact-preview/artifact-preview',
  'conversation/browser-beside',
  'conversation/documents-made',
  'conversation/lost-device',
  'market/market-page',
  'package/package',
  'settings/sections',
  'shared-projects/two-windows',
  'shared-projects/projects-page',
  'shared-projects/service-away',
  'web-sites/delivered-site',
  'week/short-week',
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
