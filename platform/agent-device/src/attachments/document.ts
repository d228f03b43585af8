export type DocumentKind = 'pdf' | 'word' | 'sheet' | 'slides'

export interface DocumentText {
  /** In lines. Pages, sheets and slides begin with a line that names them. */
  text: string
  /** Such as "200 pages". */
  extent: string
}

/** What is told of a page of a PDF that holds no text. */
export const PAGE_WITHOUT_TEXT = '[There is no text on this page: it seems to be a picture.]'

/** Which pages of such a text, or of a part of it, hold none. */
export function pagesWithoutText(text: string): number[] {
  return text
    .split(/^--- Page (?=\d+ ---$)/m)
    .filter((page) => page.trimEnd().endsWith(`---\n${PAGE_WITHOUT_TEXT}`))
    .map((page) => Number.parseInt(page, 10))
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
