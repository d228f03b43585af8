import { LanguageDescription, type LanguageSupport } from '@codemirror/language'
import { languages } from '@codemirror/language-data'

/** What the source editor knows of the language that a file of this name is written in. */
export async function loadSourceLanguage(fileName: string): Promise<LanguageSupport | undefined> {
  const name = fileName.replace(/\.zsh$/i, '.sh')
  const description =
    LanguageDescription.matchFilename(languages, name) ??
    LanguageDescription.matchFilename(languages, name.toLowerCase())
  return description?.load()
}
