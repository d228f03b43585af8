/*
 * Shows the installation of sandbox packages as a single progress block, and supplies the short
 * text beside the tool's step. Both uses first check that the call belongs to the sandbox tools
 * and then decode its payload. The status is mapped to a progress state, while the newest progress
 * entry supplies phase, package and download size. The step text borrows the title of the block,
 * so the two always agree.
 */
import type { JsonObject } from '@quillstead/types/json-object'
import { listOrEmpty } from '@quillstead/types/untested-values'
import { translate, translateValue } from '../../../shell/text/translate.ts'
import { resolveToolPresentation } from '../presentations.ts'
import type { Family, ProgressBlock } from '../types/blocks.ts'
import type { ToolCallView } from '../types/calls.ts'
import { clipStatusWord, clipText } from '../values/clipping.ts'
import { counted, formatByteAmount, joinParts, listSeparator } from '../values/formats.ts'
import { payloadData } from '../values/json.ts'
import { isPositiveInteger, nonNegativeInteger } from '../values/numbers.ts'
import { recordOrEmpty } from '../values/readers.ts'

// Before scripts can run, their packages are installed, which may take a while.

const MAX_REQUIREMENTS = 180

/**
 * Also serves as the list of known statuses: a result whose status is missing here gets no
 * progress block. Several statuses share a state, such as resource_exceeded and failed.
 */
const STATES: ReadonlyMap<string, ProgressBlock['state']> = new Map([
  ['accepted', 'pending'],
  ['queued', 'pending'],
  ['installing', 'pending'],
  ['cancel_requested', 'paused'],
  ['ready', 'complete'],
  ['failed', 'failed'],
  ['cancelled', 'cancelled'],
  ['resource_exceeded', 'failed'],
  ['indeterminate', 'paused'],
])

function isSandboxTool({ name, presentationAlias }: ToolCallView): boolean {
  // The comparison with true turns the undefined of an unresolved call into false.
  return resolveToolPresentation(name, presentationAlias)?.canonicalKey.startsWith('sandbox.') === true
}

/** How far the installation is. */
export const sandboxResultBlocks: Family = (call, value) => {
  if (!isSandboxTool(call)) return null
  const payload = payloadData(value)
  return STATES.has(clipStatusWord(payload.status)) ? [dependencyInstallProgressBlock(payload)] : null
}

/** What stands beside the step. Nothing for other tools. */
export function sandboxToolDetail(call: ToolCallView): string | undefined {
  if (!isSandboxTool(call)) return undefined
  const payload = payloadData(call.result ?? call.resultText)
  // As soon as there is a status, it is shown. Before that, the step names the packages that were
  // asked for, leaving out values that are not strings.
  if (payload.status) return dependencyInstallProgressBlock(payload).title
  const names = listOrEmpty(call.arguments?.requirements).filter((name) => typeof name === 'string')
  return clipText(names.join(listSeparator()), MAX_REQUIREMENTS)
}

export function dependencyInstallProgressBlock(payload: JsonObject): ProgressBlock {
  const status = clipStatusWord(payload.status)
  // The fallback matters for the step text, which comes here without checking that the status is
  // known.
  const state = STATES.get(status) ?? 'pending'
  // The last entry counts as the newest. With no progress at all this is an empty record, so the
  // reads below find nothing but don't fail.
  const latest = recordOrEmpty(listOrEmpty(payload.progress).at(-1))
  // A finished installation is full by definition, so the fraction is 1 whatever the last progress
  // entry said. Without a package list, the detail says that scripts can run instead of counting 0
  // packages.
  if (state === 'complete') {
    const packages = listOrEmpty(recordOrEmpty(payload.environment).packages).length
    return {
      kind: 'progress',
      state,
      title: titleOf(status, ''),
      fraction: 1,
      detail: packages > 0 ? counted('packages', packages) : translate('desktop.toolResults.sandbox.canRun'),
      measureLabel: translate('desktop.toolResults.sandbox.installed'),
    }
  }
  const phase = clipStatusWord(latest.phase)
  // With an indeterminate status the last package may be out of date, so the detail is marked as
  // last known.
  const isOld = status === 'indeterminate'
  const detail = joinParts(
    isOld ? translate('desktop.toolResults.sandbox.lastKnown') : undefined,
    clipStatusWord(latest.package_name),
  )
  return {
    kind: 'progress',
    state,
    title: titleOf(status, phase),
    ...(detail && { detail }),
    ...(phase === 'downloading' && downloadOf(latest)),
    measureLabel: translate('desktop.toolResults.sandbox.download'),
  }
}

/**
 * The fallbacks are nested. While installing, a known phase gives the title. An unknown phase
 * falls back to the title of the status, and an unknown status to the general one.
 */
function titleOf(status: string, phase: string): string {
  const other = translate('desktop.toolResults.sandbox.states.other')
  const title = translateValue('desktop.toolResults.sandbox.states', status, undefined, other)
  return status === 'installing' ? translateValue('desktop.toolResults.sandbox.phases', phase, undefined, title) : title
}

function downloadOf({ transferred_bytes, total_bytes }: JsonObject): Pick<ProgressBlock, 'fraction' | 'amount'> {
  const transferred = nonNegativeInteger(transferred_bytes)
  if (transferred === undefined) return {}
  const amount = formatByteAmount(transferred)
  // A total that is missing, 0 or smaller than what has arrived gives no fraction, so it never
  // exceeds 1 and nothing is divided by 0. With 50 of 200 bytes the fraction is 0.25.
  return isPositiveInteger(total_bytes) && total_bytes >= transferred
    ? { fraction: transferred / total_bytes, amount: `${amount} / ${formatByteAmount(total_bytes)}` }
    : { amount }
}
