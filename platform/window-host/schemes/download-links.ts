/**
 * An address whose answer is to be saved instead of shown, whatever it says itself. The mark stands behind the "#",
 * which no server ever sees.
 */
export function markDownload(url: string, fileName: string): string {
  return `${url.replace(/#.*$/s, '')}${MARK}${encodeURIComponent(fileName)}`
}

/** The file name that is wished for, perhaps empty; null for any other address. Pages may have written this, too. */
export function readDownloadMark(fragment: string | undefined): string | null {
  if (!fragment?.startsWith(MARK)) return null
  try {
    return decodeURIComponent(fragment.slice(MARK.length))
  } catch {
    return ''
  }
}

/** The headers of an answer that is to be saved. Fails for an answer that isn't the wished file. */
export function downloadHeaders({ status, headers }: AnswerHead, fileName: string): Header[] {
  if (status >= 400) throw new Error(`The file to be saved was answered with status ${status}`)
  const isDisposition = ({ name }: Header) => name.toLowerCase() === 'content-disposition'
  const ownName = headers.find(isDisposition)?.value.replace(/^[^;]*/, '') ?? ''
  const name = fileName ? `; filename*=UTF-8''${encodeURIComponent(fileName).replace(/'/g, '%27')}` : ownName
  const disposition = { name: 'content-disposition', value: `attachment${name}` }
  return [...headers.filter((header) => !isDisposition(header)), disposition]
}

const MARK = '#save-as='

interface AnswerHead {
  status: number
  headers: readonly Header[]
}

interface Header {
  name: string
  value: string
}
