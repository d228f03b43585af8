import { readFileSync } from 'node:fs'
import path from 'node:path'
import { PAGE_TEXTS } from './import-table.ts'
import { sourceFiles } from './source-files.ts'

const TEXT_ROOMS = Object.values(PAGE_TEXTS)

/** The page looks up its texts in one place, whose keys are typed: the library's own functions accept any key. */
export function checkTexts(root: string): string[] {
  const files = sourceFiles(root, 'renderer').filter((file) => !TEXT_ROOMS.some((room) => file.startsWith(room)))
  return files.flatMap((file) =>
    readFileSync(path.join(root, file), 'utf8')
      .split('\n')
      .flatMap((text, index) => {
        const found = text.match(/\buseI18n\b|\$tc?\(/)
        return found ? `${file}:${index + 1} uses ${found[0]}: take the functions of ${PAGE_TEXTS.room}` : []
      }),
  )
}
