import { readFile } from 'node:fs/promises'
import mime from 'mime'

/** Rejects when the file cannot be read. */
export async function loadFile(path: string): Promise<Response> {
  const type = mime.getType(path) ?? 'application/octet-stream'
  const isText = type.startsWith('text/') || type === 'application/json'
  return new Response(await readFile(path), {
    headers: { 'Content-Type': isText ? `${type}; charset=utf-8` : type },
  })
}
