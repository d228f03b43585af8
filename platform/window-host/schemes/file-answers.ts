import { readFile } from 'node:fs/promises'

/** The table of media types: a large one, which the engine's start doesn't wait for. */
export const loadMediaTypes = () => import('mime')

/** Rejects when the file cannot be read. */
export async function loadFile(path: string): Promise<Response> {
  const { default: mime } = await loadMediaTypes()
  const type = mime.getType(path) ?? 'application/octet-stream'
  const isText = type.startsWith('text/') || type === 'application/json'
  return new Response(await readFile(path), {
    headers: { 'Content-Type': isText ? `${type}; charset=utf-8` : type },
  })
}
