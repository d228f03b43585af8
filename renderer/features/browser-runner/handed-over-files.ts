import { programFiles, type BrowserRunnerJob, type BrowserRunnerProgram } from './runner-job.ts'

interface MaybeWithBytes {
  bytes?: Uint8Array<ArrayBuffer>
}

/**
 * Whoever hands bytes over gives away the whole buffer in which they lie. Bytes that are only a part of one are copied, so
 * that the rest stays here.
 */
export function ownBuffer<File extends MaybeWithBytes>(file: File): File {
  const { bytes } = file
  return bytes && bytes.length !== bytes.buffer.byteLength ? { ...file, bytes: bytes.slice() } : file
}

/** Each once, though several files may lie in the same. */
export function buffersOf(files: readonly MaybeWithBytes[]): ArrayBuffer[] {
  return [...new Set(files.flatMap(({ bytes }) => (bytes ? [bytes.buffer] : [])))]
}

export function packJob(job: BrowserRunnerJob): { job: BrowserRunnerJob; buffers: ArrayBuffer[] } {
  const program = packProgram(job.program)
  const inputs = job.inputs.map(ownBuffer)
  return { job: { ...job, program, inputs }, buffers: buffersOf([...programFiles(program), ...inputs]) }
}

function packProgram(program: BrowserRunnerProgram): BrowserRunnerProgram {
  if (program.kind === 'python') return { ...program, source: ownBuffer(program.source) }
  if (program.kind === 'python-environment') return program
  if (program.kind === 'presentation') return { ...program, bundle: ownBuffer(program.bundle) }
  return { ...program, files: program.files.map(ownBuffer) }
}
