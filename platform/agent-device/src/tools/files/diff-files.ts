import { Type } from '@sinclair/typebox'
import type { KeptTexts } from '../../files/kept-texts.ts'
import { readWholeFile } from '../../files/text-file.ts'
import { defineTool, type Tool } from '../../tool-contract/tool.ts'
import { leaveToRead, locate, type Place, placeToRead } from '../../tool-contract/workplace.ts'
import { differenceOf } from './difference.ts'
import { readText } from './readable-text.ts'

export function createDiffFilesTool(texts: KeptTexts): Tool {
  async function textOf(place: Place, signal: AbortSignal): Promise<string> {
    return readText((await readWholeFile(place)).bytes, place.shown, texts, signal)
  }

  return defineTool({
    key: 'device.workspace.file.diff@2',
    name: 'diff_files',
    description: 'Shows how the text of one file differs from that of another, as read_file reads them.',
    parameters: Type.Object({
      path: Type.String({ minLength: 1 }),
      to_path: Type.String({ minLength: 1 }),
    }),

    leave: async ({ path, to_path }, workplace) =>
      leaveToRead(await locate(path, workplace), await locate(to_path, workplace)),

    async run({ path, to_path }, workplace, { isAllowed, signal }) {
      const from = await placeToRead(path, workplace, isAllowed)
      const to = await placeToRead(to_path, workplace, isAllowed)
      const [before, after] = [await textOf(from, signal), await textOf(to, signal)]
      if (before === after) return { files: [] }
      return {
        files: [{ operation: 'update', path: from.shown, to_path: to.shown }],
        ...differenceOf({ name: from.shown, text: before }, { name: to.shown, text: after }),
      }
    },

    tell: ({ files, diff = 'The files differ too much to show it.' }) =>
      files.length === 0 ? 'The files are the same.' : diff,
  })
}
