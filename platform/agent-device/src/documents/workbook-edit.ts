import { ToolFailure } from '../tools/tool-failure.ts'
import type { Passage, Written } from './document-writer.ts'

/** Changes cells of a workbook that somebody else has saved, and nothing besides. */
export async function editWorkbook(_file: Uint8Array, _passage: Passage): Promise<Written> {
  throw new ToolFailure('Workbooks that somebody else has saved can’t be changed yet')
}
