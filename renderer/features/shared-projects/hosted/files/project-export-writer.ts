import { toSafeFileName } from '@quillstead/types/safe-file-name'
import type { ByteSink } from '../ports.ts'

/** A single content. Whatever is saved without it is an archive, whose length nobody knows before its end. */
export interface ContentExport {
  /** In decimal digits. */
  contentByteLength: string | Promise<string>
}

/** Asks where to save. Null when the user cancels. */
export type PickExport = (suggestedName: string, content?: ContentExport) => Promise<ByteSink | null>

const MAX_WRITE_BYTES = 32 * 1024
const MAX_CONTENT_BYTES = 256n * 1024n * 1024n
const TAR_BLOCK_BYTES = 512n

/**
 * Asks the user where to save, and writes there by means of the browser. Null when they cancel. What is incomplete never
 * takes the file's place.
 */
export async function pickProjectExportWriter(
  suggestedName: string,
  content?: ContentExport,
): Promise<ByteSink | null> {
  const announced = content?.contentByteLength
  if (typeof announced === 'string') readContentLength(announced)
  // Awaited once the user has chosen: the browser opens the dialog only right after a click.
  const length = Promise.resolve(announced).then((text) => (text === undefined ? null : readContentLength(text)))
  length.catch(() => {})
  const file = await pickFile(suggestedName, content === undefined)
  if (!file) return null
  const expectedBytes = await length
  return createWriter(await file.createWritable(), expectedBytes)
}

/** What to call the file of a content that has no name of its own. */
export function projectExportFileName(mediaType: string, title: string): string {
  const name = toSafeFileName(title, 'content')
  if (/\.[a-z\d]{1,12}$/i.test(name)) return name
  return `${name}.${EXTENSIONS[mediaType.split(';')[0]!.trim().toLowerCase()] ?? 'bin'}`
}

function createWriter(stream: FileSystemWritableFileStream, expectedBytes: bigint | null): ByteSink {
  let written = 0n
  let isBusy = false
  let isCommitted = false
  let aborting: Promise<void> | undefined

  async function run(work: () => Promise<void>): Promise<void> {
    isBusy = true
    try {
      await work()
    } finally {
      isBusy = false
    }
  }

  return {
    async write(offset, bytes) {
      const end = written + BigInt(bytes.length)
      const isNext = offset === written && bytes.length <= MAX_WRITE_BYTES && end <= (expectedBytes ?? end)
      ensure(isNext && !isCommitted && !isBusy && !aborting, 'PROJECT_EXPORT_RANGE_INVALID')
      const copy = bytes.slice()
      await run(() => stream.write(copy)).finally(() => copy.fill(0))
      written = end
    },

    async commit() {
      ensure(!isCommitted && !isBusy && !aborting, 'PROJECT_EXPORT_CLOSED')
      const isArchive = written >= 2n * TAR_BLOCK_BYTES && written % TAR_BLOCK_BYTES === 0n
      ensure(expectedBytes === null ? isArchive : written === expectedBytes, 'PROJECT_EXPORT_INCOMPLETE')
      await run(() => stream.close())
      isCommitted = true
    },

    async abort() {
      if (isCommitted) return
      aborting ??= stream.abort()
      await aborting
    },
  }
}

interface SavePicker {
  showSaveFilePicker?(options: {
    suggestedName: string
    types?: { description: string; accept: Record<string, string[]> }[]
  }): Promise<FileSystemFileHandle>
}

async function pickFile(suggestedName: string, isArchive: boolean): Promise<FileSystemFileHandle | null> {
  const picker = window as SavePicker
  ensure(picker.showSaveFilePicker, 'PROJECT_STREAMING_EXPORT_UNAVAILABLE')
  const types = [{ description: 'TAR', accept: { 'application/x-tar': ['.tar'] } }]
  try {
    return await picker.showSaveFilePicker({ suggestedName, ...(isArchive && { types }) })
  } catch (error) {
    if (error instanceof DOMException && error.name === 'AbortError') return null
    throw error
  }
}

function readContentLength(text: string): bigint {
  const length = /^(0|[1-9]\d{0,8})$/.test(text) ? BigInt(text) : MAX_CONTENT_BYTES + 1n
  ensure(length <= MAX_CONTENT_BYTES, 'PROJECT_EXPORT_RANGE_INVALID')
  return length
}

/** Screens tell some of these apart by their message. */
function ensure(condition: unknown, code: string): asserts condition {
  if (!condition) throw new Error(code)
}

const OFFICE = 'application/vnd.openxmlformats-officedocument.'

const EXTENSIONS: Record<string, string> = {
  'text/plain': 'txt',
  'text/markdown': 'md',
  'text/html': 'html',
  'text/csv': 'csv',
  'application/json': 'json',
  'application/pdf': 'pdf',
  'application/zip': 'zip',
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'image/avif': 'avif',
  'image/svg+xml': 'svg',
  'video/mp4': 'mp4',
  'video/webm': 'webm',
  [`${OFFICE}presentationml.presentation`]: 'pptx',
  [`${OFFICE}wordprocessingml.document`]: 'docx',
  [`${OFFICE}spreadsheetml.sheet`]: 'xlsx',
}
