import { textOrEmpty } from '@quillstead/types/untested-values'
import type { DiffBlock, Family } from '../types/blocks.ts'
import type { ToolCallView } from '../types/calls.ts'
import { looksLikeDiff, parseUnifiedDiff } from '../unified-diff.ts'
import { dataRecord, firstRawText, firstTrimmedText } from '../values/readers.ts'

/** A change in the unified form, file by file. */
export function diffBlock({ arguments: args }: ToolCallView, text: string): DiffBlock {
  const path = firstTrimmedText(args?.path, args?.file_path, args?.filename) || undefined
  return { kind: 'diff', titleKey: 'diff', files: parseUnifiedDiff(text, path) }
}

/** The change that a tool has answered, alone or with other things. */
export const resultDiffBlocks: Family = (call, value) => {
  const { diff, patch, inline_diff, inlineDiff, unified_diff, unifiedDiff } = dataRecord(value) ?? {}
  const told = firstRawText(diff, patch, inline_diff, inlineDiff, unified_diff, unifiedDiff)
  const text = [textOrEmpty(value), told].find(looksLikeDiff)
  return text ? [diffBlock(call, text)] : null
}
