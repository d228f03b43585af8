import path from 'node:path'
import { Type } from '@sinclair/typebox'
import { walk, type WalkedFile } from '../../files/walk.ts'
import { defineTool } from '../../tool-contract/tool.ts'
import { leaveToRead, locate, placeToRead } from '../../tool-contract/workplace.ts'
import { filesNamed } from './patterns.ts'

const MAX_FILES = 500
const MAX_VISITED = 200_000

export const findFilesTool = defineTool({
  key: 'device.workspace.file.find@2',
  name: 'find_files',
  description: 'Finds files by their names. Leaves out what Git ignores.',
  parameters: Type.Object({
    glob: Type.String({ minLength: 1, description: 'Such as *.md or src/**/*.{ts,js}' }),
    path: Type.Optional(Type.String({ description: 'Where to look. Default: the workspace folder.' })),
  }),

  leave: async ({ path: name = '.' }, workplace) => leaveToRead(await locate(name, workplace)),

  async run({ glob, path: name = '.' }, workplace, { isAllowed, signal }) {
    const { real, shown } = await placeToRead(name, workplace, isAllowed)
    let visited = 0
    async function* visitedFiles(): AsyncGenerator<WalkedFile> {
      for await (const file of walk(real, workplace)) {
        signal.throwIfAborted()
        if (visited === MAX_VISITED) return
        visited += 1
        yield file
      }
    }

    const files: { path: string }[] = []
    for await (const { relative } of filesNamed(glob, visitedFiles())) {
      if (files.length === MAX_FILES) break
      files.push({ path: path.posix.join(shown, relative) })
    }
    return { files, result_truncated: files.length === MAX_FILES, scan_truncated: visited === MAX_VISITED }
  },

  tell: ({ files, result_truncated, scan_truncated }) =>
    [
      ...files.map((file) => file.path),
      ...(files.length === 0 ? ['No file has such a name.'] : []),
      ...(result_truncated || scan_truncated ? ['[There may be more]'] : []),
    ].join('\n'),
})
