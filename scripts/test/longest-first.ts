import { BaseSequencer, type TestSpecification } from 'vitest/node'

/** They show dozens of screens, do half a day's work or start many processes. */
const LONGEST = [
  'platform/agent-device/src/channels/channels',
  'platform/agent-device/src/loop/context/condensing',
  'platform/agent-device/src/loop/habits',
  'platform/agent-device/src/loop/leave',
  'platform/agent-device/src/tools/presentations/kill',
  'platform/agent-device/src/tools/presentations/presentation-tools',
  'platform/native-device-host/runtime/background-device-runtime',
  'platform/feishu-connector/src/connector',
  'platform/office-engine/deck/draw-deck',
  'shell/start-up/start-shell',
  'shell/state/quillstead-namespace-migration',
  'tests/agent-device/killed-device',
  'tests/agent-device/templates',
  'tests/artifact-preview/artifact-preview',
  'tests/conversation/by-keyboard',
  'tests/conversation/decisions',
  'tests/conversation/files-made',
  'tests/conversation/nothing-lost',
  'tests/conversation/strange-sites',
  'tests/conversation/tools-beside',
  'tests/conversation/undisturbed',
  'tests/market/market-page',
  'tests/package/package',
  'tests/settings/sections',
  'tests/shared-projects/left-work',
  'tests/shared-projects/two-windows',
  'tests/shared-projects/projects-page',
  'tests/shared-projects/service-away',
  'tests/shell/damaged-data',
  'tests/sign-in/sign-in',
  'tests/web-sites/delivered-site',
  'tests/week/short-week',
].map((name) => `/${name}.test.ts`)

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
