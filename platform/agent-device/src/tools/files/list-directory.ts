import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { Type } from '@sinclair/typebox'
import { defineTool } from '../../tool-contract/tool.ts'
import { leaveToRead, locate, placeToRead } from '../../tool-contract/workplace.ts'

const MAX_ENTRIES = 500

export const listDirectoryTool = defineTool({
  key: 'device.workspace.file.list@2',
  name: 'list_directory',
  description: 'Lists the files and folders in a folder.',
  parameters: Type.Object({
    path: Type.Optional(Type.String({ description: 'Default: the workspace folder.' })),
  }),

  leave: async ({ path: name = '.' }, workplace) => leaveToRead(await locate(name, workplace)),

  async run({ path: name = '.' }, workplace, { isAllowed }) {
    const { real, shown } = await placeToRead(name, workplace, isAllowed)
    const found = await readdir(real, { withFileTypes: true })
    const entries = found
      .map((entry) => ({
        path: shown === '.' ? entry.name : path.posix.join(shown, entry.name),
        kind: entry.isDirectory() ? 'directory' : 'file',
      }))
      .sort((one, other) => (one.path < other.path ? -1 : 1))
    return {
      path: shown,
      entries: entries.slice(0, MAX_ENTRIES),
      result_truncated: entries.length > MAX_ENTRIES,
    }
  },

  tell: ({ entries, result_truncated }) =>
    [
      ...entries.map((entry) => (entry.kind === 'directory' ? `${entry.path}/` : entry.path)),
      ...(entries.length === 0 ? ['The folder is empty.'] : []),
      ...(result_truncated ? ['[There are more]'] : []),
    ].join('\n'),
})
