export type DocumentKind = 'pdf' | 'word' | 'sheet' | 'slides'

export interface DocumentText {
  /** In lines. Pages, sheets and slides begin with a line that names them. */
  text: string
  /** Such as "200 pages". */
  extent: string
}

/** Nothing is wrong with such a document. */
export class NoText extends Error {
  constructor() {
    super('There is no text in it: its pages seem to be pictures.')
  }
}

/** Of documents that consist of more than text. A file of the folder has only its name to go by. */
export function documentKindOf(name: string, mediaType = ''): DocumentKind | null {
  const extension = /\.(\w+)$/.exec(name)?.[1]?.toLowerCase() ?? ''
  return KINDS_BY_TYPE.get(mediaType) ?? KINDS_BY_EXTENSION.get(extension) ?? null
}

const OFFICE = 'application/vnd.openxmlformats-officedocument.'

const KINDS_BY_TYPE: ReadonlyMap<string, DocumentKind> = new Map([
  ['application/pdf', 'pdf'],
  [`${OFFICE}wordprocessingml.document`, 'word'],
  [`${OFFICE}spreadsheetml.sheet`, 'sheet'],
  [`${OFFICE}presentationml.presentation`, 'slides'],
])

const KINDS_BY_EXTENSION: ReadonlyMap<string, DocumentKind> = new Map([
  ['pdf', 'pdf'],
  ['docx', 'word'],
  ['docm', 'word'],
  ['xlsx', 'sheet'],
  ['xlsm', 'sheet'],
  ['pptx', 'slides'],
  ['pptm', 'slides'],
])
