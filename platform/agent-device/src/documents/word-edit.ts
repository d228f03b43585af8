import { ToolFailure } from '../tools/tool-failure.ts'
import type { Passage, Written } from './document-writer.ts'

/** Changes a passage of a Word document that somebody else has saved, and nothing besides. */
export async function editWord(_file: Uint8Array, _passage: Passage): Promise<Written> {
  throw new ToolFailure('Word documents that somebody else has saved can’t be changed yet')
}
