/**
 * The local path of what a document names, seen from the document's folder. Undefined for what is no path. Whether it
 * lies in the workspace is for the shell to say.
 */
export function pathBeside(documentPath: string, address: string): string | undefined {
  const written = address.trim().replace(PLACE_IN_FILE, '')
  if (!written || /^[a-z][a-z\d+.-]+:|^[\\/]{2}/i.test(written)) return undefined
  const path = decode(written)
  if (/^(?:[\\/]|[a-z]:)/i.test(path)) return path
  return `${documentPath.replace(/[^\\/]*$/, '')}${path}`
}

/** "plan.md#roof" leads to a place in "plan.md", but "Invoice #2.pdf" is a whole name. */
const PLACE_IN_FILE = /^[?#].*|(?<=\.[a-z\d]{1,10})[?#].*|[?#][^.]*$/is

function decode(path: string): string {
  try {
    return decodeURIComponent(path)
  } catch {
    return path
  }
}
