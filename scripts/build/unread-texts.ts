import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { Plugin } from 'vite'
import { inAscii } from './ascii-code.ts'

/** Leaves each file of a catalog unread until one of its texts is shown: the first screen needs a few among thousands. */
export function unreadTexts(root: string): Plugin {
  const reader = path.join(root, 'renderer/locales/read-when-needed.ts')
  return {
    name: 'unread-texts',
    apply: 'build',
    enforce: 'pre',
    async resolveId(source, importer) {
      if (!source.endsWith('.json')) return null
      const file = await this.resolve(source, importer, { skipSelf: true })
      return file && TEXT_FILE.test(file.id) ? file.id + SUFFIX : null
    },
    async load(id) {
      if (!id.endsWith(SUFFIX)) return null
      const texts: unknown = JSON.parse(await readFile(id.slice(0, -SUFFIX.length), 'utf8'))
      const json = inAscii(JSON.stringify(texts))
      // A reader for each language: one for all would be a further file to wait for.
      return `import { readWhenNeeded } from ${JSON.stringify(`${reader}?${TEXT_FILE.exec(id)![1]}`)}
        export default readWhenNeeded(${JSON.stringify(json)})`
    },
  }
}

const TEXT_FILE = /\/locales\/desktop\/([^/]+)\/.+\.json/
/** Keeps the bundler from taking it for data. */
const SUFFIX = '.unread.js'
