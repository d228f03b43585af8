/*
 * Decides how a text file is opened, from its extension and media type. chooseEditor brings both
 * into one form and then runs down a fixed row of tests, where the first hit ends the search and
 * one of two helpers fills in the rest: rendered for kinds with a view of their own, source for
 * those shown as written. The extension lists at the bottom feed these tests, and joined together
 * they answer isKnownTextExtension.
 */
import { isJsonMediaType, normalizeMediaType } from '@quillstead/artifact-contract/media-types'

/** How a text file is shown and edited. */
export interface EditorChoice {
  kind: 'markdown' | 'delimited-table' | 'html' | 'structured-text' | 'code' | 'plain-text'
  /** With "auto" the file name tells the language. */
  sourceLanguage: 'markdown' | 'text' | 'json' | 'auto'
  editable: boolean
  supportsRenderedView: boolean
  defaultView: 'rendered' | 'source'
}

/** Undefined for what is no text. */
export function chooseEditor(file: { extension: string; mimeType: string }): EditorChoice | undefined {
  const extension = file.extension.trim().toLowerCase()
  const mediaType = normalizeMediaType(file.mimeType)
  // The order matters, since the lists overlap: "html" and "json" have highlight languages too,
  // and would end up as code if that test came first.
  if (MARKDOWN.includes(extension) || mediaType === 'text/markdown') return rendered('markdown', 'markdown')
  if (DELIMITED.includes(extension) || DELIMITED_TYPES.includes(mediaType)) return rendered('delimited-table', 'text')
  if (HTML.includes(extension) || mediaType === 'text/html') return rendered('html', 'auto')
  if (JSON_LIKE.includes(extension) || isJsonMediaType(mediaType)) return source('structured-text', 'json')
  // Only "toml", "yaml" and "yml" get this far, as the JSON names in the list were caught above.
  if (STRUCTURED.includes(extension)) return source('structured-text', 'auto')
  if (hasHighlightLanguage(extension)) return source('code', 'auto')
  // text/plain counts last, so "rs" sent as text/plain is still code.
  if (PLAIN.includes(extension) || mediaType === 'text/plain') return source('plain-text', 'text')
  return undefined
}

/**
 * Goes by the extension alone: a text that only its media type gives away isn't found here.
 */
export function isKnownTextExtension(extension: string): boolean {
  return KNOWN_TEXTS.has(extension.trim().toLowerCase())
}

/** The extension has to be in lower case. */
export function hasHighlightLanguage(extension: string): boolean {
  return HIGHLIGHT_LANGUAGES.has(extension)
}

const MARKDOWN = ['md', 'markdown']
const PLAIN = ['txt', 'log', 'tex', 'bib', 'ini', 'cfg', 'conf', 'makefile', 'dockerfile']
const JSON_LIKE = ['json', 'jsonc', 'json5']
const STRUCTURED = [...JSON_LIKE, 'toml', 'yaml', 'yml']
const DELIMITED = ['csv', 'tsv']
const DELIMITED_TYPES = ['text/csv', 'text/tab-separated-values']
const HTML = ['htm', 'html']

/** By extension. */
const HIGHLIGHT_LANGUAGES: ReadonlyMap<string, string> = new Map([
  ['c', 'c'],
  ['cc', 'cpp'],
  ['cpp', 'cpp'],
  ['cs', 'csharp'],
  ['css', 'css'],
  ['go', 'go'],
  ['h', 'c'],
  ['hpp', 'cpp'],
  ['htm', 'html'],
  ['html', 'html'],
  ['java', 'java'],
  ['js', 'javascript'],
  ['jsx', 'javascript'],
  ['json', 'json'],
  ['kt', 'kotlin'],
  ['kts', 'kotlin'],
  ['mjs', 'javascript'],
  ['php', 'php'],
  ['py', 'python'],
  ['rb', 'ruby'],
  ['rs', 'rust'],
  ['scss', 'scss'],
  ['sh', 'bash'],
  ['sql', 'sql'],
  ['swift', 'swift'],
  ['ts', 'typescript'],
  ['tsx', 'typescript'],
  ['toml', 'ini'],
  ['vue', 'html'],
  ['xml', 'xml'],
  ['yaml', 'yaml'],
  ['yml', 'yaml'],
  ['zsh', 'bash'],
])

/**
 * Has to stand below the lists, which are read as the module loads. Names found in several of
 * them, such as "yaml", count once.
 */
const KNOWN_TEXTS: ReadonlySet<string> = new Set([
  ...MARKDOWN,
  ...PLAIN,
  ...STRUCTURED,
  ...DELIMITED,
  ...HTML,
  ...HIGHLIGHT_LANGUAGES.keys(),
])

function rendered(kind: EditorChoice['kind'], sourceLanguage: EditorChoice['sourceLanguage']): EditorChoice {
  return { kind, sourceLanguage, editable: true, supportsRenderedView: true, defaultView: 'rendered' }
}

function source(kind: EditorChoice['kind'], sourceLanguage: EditorChoice['sourceLanguage']): EditorChoice {
  return { kind, sourceLanguage, editable: true, supportsRenderedView: false, defaultView: 'source' }
}
