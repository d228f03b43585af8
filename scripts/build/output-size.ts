interface BuiltFile {
  type: 'chunk' | 'asset'
  fileName: string
}

interface BuiltChunk extends BuiltFile {
  type: 'chunk'
  name: string
  code: string
  isEntry: boolean
  imports: string[]
}

/** How much script a start with that entry loads, and how much there is in all, in a few words. */
export function describeScripts(output: readonly BuiltFile[], entry: string): string {
  const chunks = new Map(output.filter(isChunk).map((chunk) => [chunk.fileName, chunk]))
  const atStart = new Set<BuiltChunk>()
  const load = (chunk: BuiltChunk | undefined) => {
    if (!chunk || atStart.has(chunk)) return
    atStart.add(chunk)
    for (const name of chunk.imports) load(chunks.get(name))
  }
  for (const chunk of chunks.values()) if (chunk.isEntry && chunk.name === entry) load(chunk)
  return `${kilobytes(atStart)} of script at the start, ${kilobytes(chunks.values())} in all`
}

function isChunk(file: BuiltFile): file is BuiltChunk {
  return file.type === 'chunk'
}

function kilobytes(chunks: Iterable<BuiltChunk>): string {
  let bytes = 0
  for (const { code } of chunks) bytes += Buffer.byteLength(code)
  return `${Math.ceil(bytes / 1000)} kB`
}
