/**
 * An address whose answer is to be saved instead of shown, whatever it says itself. The mark stands behind the "#", which
 * no server ever sees.
 */
export function markDownload(url: string, fileName: string): string {
  return `${url.replace(/#.*$/s, '')}${MARK}${encodeURIComponent(fileName)}`
}

/** The file name that the link wishes for, perhaps empty; null for any other address. */
export function readDownloadMark(fragment: string | undefined): string | null {
  return fragment?.startsWith(MARK) ? decodeURIComponent(fragment.slice(MARK.length)) : null
}

/** The headers of an answer that is to be saved. Fails for an answer that isn't the wished file. */
export function downloadHeaders({ status, headers }: { status: number; headers: readonly Header[] }, fileName: string): Header[] {
  if (status >= 400) throw new Error(`The file to be saved was answered with status ${status}`)
  const isDisposition = ({ name }: Header) => name.toLowerCase() === 'content-disposition'
  const given = headers.find(isDisposition)?.value.replace(/^[^;]*/, '') ?? ''
  const name = fileName ? `; filename*=UTF-8''${encodeURIComponent(fileName).replace(/'/g, '%27')}` : given
  return [...headers.filter((header) => !isDisposition(header)), { name: 'content-disposition', value: `attachment${name}` }]
}

interface Header {
  name: string
  value: string
}

const MARK = '#save-as='
