import { Type } from '@sinclair/typebox'
import { readTextFile } from '../../files/text-file.ts'
import { defineTool } from '../../tool-contract/tool.ts'
import { leaveToRead, locate, placeToRead } from '../../tool-contract/workplace.ts'
import { differenceOf } from './difference.ts'

export const diffFilesTool = defineTool({
  key: 'device.workspace.file.diff@2',
  name: 'diff_files',
  description: 'Shows how one text file differs from another.',
  parameters: Type.Object({
    path: Type.String({ minLength: 1 }),
    to_path: Type.String({ minLength: 1 }),
  }),

  leave: async ({ path, to_path }, workplace) =>
    leaveToRead(await locate(path, workplace), await locate(to_path, workplace)),

  async run({ path, to_path }, workplace, { isAllowed }) {
    const from = await placeToRead(path, workplace, isAllowed)
    const to = await placeToRead(to_path, workplace, isAllowed)
    const [before, after] = [await readTextFile(from), await readTextFile(to)]
    if (before.text === after.text) return { files: [] }
    return {
      files: [{ operation: 'update', path: from.shown, to_path: to.shown }],
      ...differenceOf({ name: from.shown, text: before.text }, { name: to.shown, text: after.text }),
    }
  },

  tell: ({ files, diff = 'The files differ too much to show it.' }) =>
    files.length === 0 ? 'The files are the same.' : diff,
})
