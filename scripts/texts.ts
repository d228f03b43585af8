// Finds desktop texts by their words: npm run texts -- "allow once" prints key, English and Chinese.
import { globSync, readFileSync } from 'node:fs'
import path from 'node:path'

type Texts = { [key: string]: string | Texts }

const catalogs = path.join(import.meta.dirname, '../renderer/locales/desktop')
const english = readTexts('en-US')
const chinese = readTexts('zh-CN')

/**
 * Words needn't be quoted, since they are joined by single spaces. Without any, the empty text is
 * found in every line and the whole catalog is printed.
 */
const wanted = process.argv.slice(2).join(' ').toLowerCase()
/**
 * English leads: a key that only the Chinese catalog has is not found, and one without Chinese
 * gets an empty text.
 */
const found = [...english]
  .map(([key, text]) => [key, text, chinese.get(key) ?? ''])
  .filter((line) => line.some((part) => part.toLowerCase().includes(wanted)))

for (const line of found) console.log(line.join('\n  '))
if (found.length === 0) {
  console.error(`No key and no text holds "${wanted}"`)
  process.exitCode = 1
}

function readTexts(locale: string): Map<string, string> {
  const folder = path.join(catalogs, locale)
  const files = globSync('**/*.json', { cwd: folder }).toSorted()
  return new Map(
    files.flatMap((file) => {
      const texts = JSON.parse(readFileSync(path.join(folder, file), 'utf8')) as Texts
      // The path of the file begins the key: `once` within `allow` in `chat/tools.json` becomes
      // `chat.tools.allow.once`.
      return textsBelow(texts, file.replace(/\.json$/, '').split(path.sep))
    }),
  )
}

function textsBelow(texts: Texts, place: string[]): Array<[key: string, text: string]> {
  return Object.entries(texts).flatMap(([key, text]): Array<[string, string]> => {
    const here = [...place, key]
    return typeof text === 'string' ? [[here.join('.'), text]] : textsBelow(text, here)
  })
}
