/*
 * Holds one fixed table of media types and answers two questions from it: how to treat a file of a
 * given type, and whether a path's extension means text or binary. A type is normalised before it
 * is looked up, and one cautious policy stands in for types without an entry. The constants below
 * the functions are shared bases that are spread into the entries, so a later property overrides
 * the base.
 */
import { normalizeMediaType } from '@quillstead/artifact-contract/media-types'

/** How files of shared projects are kept, shown and changed. */
export interface SharedMediaPolicy {
  readonly representation: 'text' | 'binary'
  readonly authoring: { readonly kind: 'text' | 'delimited_table' | 'workbook' | 'replace_only' }
  readonly preview: 'text' | 'application' | 'image' | 'spreadsheet' | 'none'
  readonly maximumBytes: number
  /** Without their dots. None for types that this application doesn't know. */
  readonly extensions: readonly string[]
}

/**
 * Gives a policy for unlisted types too. Callers tell those by their empty extensions, as
 * checkSourceFile does.
 */
export function sharedMediaPolicy(mediaType: string): SharedMediaPolicy {
  return POLICIES.get(normalizeMediaType(mediaType)) ?? UNKNOWN
}

/** What a file called like that must be. */
export function representationOfPath(path: string): SharedMediaPolicy['representation'] | undefined {
  // Takes what follows the last dot of the last path part, in lower case: 'a/LOGO.PNG' gives
  // 'png', while 'v1.2/readme' gives nothing because a slash can't follow the dot.
  const extension = /\.([^./]+)$/.exec(path)?.[1]?.toLowerCase()
  // Undefined means that the name says nothing about the content, which callers must not take for
  // a conflict.
  return [...POLICIES.values()].find(({ extensions }) => extension && extensions.includes(extension))?.representation
}

const MIB = 1024 * 1024

const TEXT = { representation: 'text', authoring: { kind: 'text' } } as const
const TABLE = { representation: 'text', authoring: { kind: 'delimited_table' }, preview: 'spreadsheet' } as const
const WORKBOOK = { representation: 'binary', authoring: { kind: 'workbook' }, preview: 'spreadsheet' } as const
const BINARY = { representation: 'binary', authoring: { kind: 'replace_only' } } as const

/**
 * The empty list marks the type as unknown, so an entry in the table needs at least one extension
 * to count as known.
 */
const UNKNOWN: SharedMediaPolicy = { ...BINARY, preview: 'none', maximumBytes: 10 * MIB, extensions: [] }

const SCRIPT = { ...TEXT, preview: 'text', maximumBytes: 2 * MIB } as const
const JAVASCRIPT: SharedMediaPolicy = { ...SCRIPT, extensions: ['js', 'mjs', 'cjs'] }
const TYPESCRIPT: SharedMediaPolicy = { ...SCRIPT, extensions: ['ts', 'tsx'] }

/**
 * Keys have to be in normalised form, lower case and without parameters, or no lookup finds them.
 */
const POLICIES: ReadonlyMap<string, SharedMediaPolicy> = new Map<string, SharedMediaPolicy>([
  ['text/plain', { ...TEXT, preview: 'text', maximumBytes: MIB, extensions: ['txt'] }],
  ['text/markdown', { ...SCRIPT, extensions: ['md', 'markdown'] }],
  ['text/x-python', { ...SCRIPT, extensions: ['py'] }],
  ['text/html', { ...SCRIPT, preview: 'application', extensions: ['html', 'htm'] }],
  ['text/css', { ...SCRIPT, extensions: ['css'] }],
  ['text/javascript', JAVASCRIPT],
  ['application/javascript', JAVASCRIPT],
  ['text/typescript', TYPESCRIPT],
  ['application/typescript', TYPESCRIPT],
  ['application/json', { ...TEXT, preview: 'text', maximumBytes: 5 * MIB, extensions: ['json'] }],
  ['image/svg+xml', { ...TEXT, preview: 'image', maximumBytes: 5 * MIB, extensions: ['svg'] }],
  ['text/csv', { ...TABLE, maximumBytes: 50 * MIB, extensions: ['csv'] }],
  ['text/tab-separated-values', { ...TABLE, maximumBytes: 50 * MIB, extensions: ['tsv'] }],
  [
    'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
    { ...WORKBOOK, maximumBytes: 50 * MIB, extensions: ['xlsx'] },
  ],
  ['image/png', { ...BINARY, preview: 'image', maximumBytes: 20 * MIB, extensions: ['png'] }],
  ['image/jpeg', { ...BINARY, preview: 'image', maximumBytes: 20 * MIB, extensions: ['jpg', 'jpeg'] }],
  ['application/zip', { ...BINARY, preview: 'none', maximumBytes: 100 * MIB, extensions: ['zip'] }],
])
