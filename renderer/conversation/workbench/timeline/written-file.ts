import { toolWireName } from '../../../workbench-surfaces/tool-results/presentations.ts'
import type { ToolCallView } from '../../../workbench-surfaces/tool-results/types/calls.ts'

export interface WrittenFile {
  readonly path: string
  readonly name: string
  readonly lines: readonly string[]
}

/** What a call writes into a file. Nothing for other calls, and for an empty text. */
export function writtenFileOf(call: ToolCallView): WrittenFile | undefined {
  if (toolWireName(call) !== 'write_file') return undefined
  const content = firstText(call, ['content', 'new_content', 'newContent'])
  if (!content) return undefined
  const path = firstText(call, ['path', 'file_path', 'filePath', 'filename']) ?? call.detail ?? ''
  // The end of the last line begins no further one.
  const lines = content.replace(/\r?\n$/, '').split(/\r?\n/)
  return { path, name: path.replaceAll('\\', '/').split('/').at(-1) || path, lines }
}

function firstText({ arguments: args }: ToolCallView, names: readonly string[]): string | undefined {
  return names.map((name) => args?.[name]).find((value): value is string => typeof value === 'string' && !!value.trim())
}
