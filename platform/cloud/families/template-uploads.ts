/*
 * Writes an uploaded file to disk under a random name, lends it to a callback and deletes it,
 * whether the callback succeeds or fails. The parts of the form are read to their end first, since
 * the name and the idempotency key may come in either order.
 */
import { randomUUID } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import type { Multipart } from '@fastify/multipart'
import type { TemplateUpload } from '@quillstead/types/presentation-template-records'
import { Refusal } from '../reply.ts'

export const MAX_TEMPLATE_BYTES = 128 * 1024 * 1024

/** Files that are to become templates, as they come from pages. None is ever held in memory. */
export interface TemplateUploads {
  /** The file is gone when `use` has ended. */
  receive<Result>(parts: AsyncIterable<Multipart>, use: (upload: TemplateUpload) => Promise<Result>): Promise<Result>
  /** Removes what a killed process has left. */
  clear(): Promise<void>
}

export function createTemplateUploads(folder: string): TemplateUploads {
  return {
    async receive(parts, use) {
      const file = path.join(folder, `${randomUUID()}.pptx`)
      await mkdir(folder, { recursive: true, mode: 0o700 })
      try {
        let name: string | undefined
        let idempotencyKey: unknown
        for await (const part of parts) {
          if (part.type === 'file') {
            name = part.filename
            // The file has to be drained before the loop can go on to the next part.
            await pipeline(part.file, createWriteStream(file, { mode: 0o600 }))
          } else if (part.fieldname === 'idempotency_key') idempotencyKey = part.value
        }
        if (name === undefined || typeof idempotencyKey !== 'string') throw new Refusal('incomplete_request')
        // The `await` matters: without it, `finally` would delete the file while `use` is still
        // reading it.
        return await use({ file, name: name.replace(/\.pptx$/i, ''), idempotencyKey })
      } catch (error) {
        const isTooLarge = (error as { statusCode?: unknown }).statusCode === 413
        throw isTooLarge ? new Refusal('template_too_large') : error
      } finally {
        // With `force`, it is no error if no file was ever written.
        await rm(file, { force: true })
      }
    },

    // Takes the whole folder, so it must not run during an upload. `receive` makes the folder
    // again.
    clear: () => rm(folder, { recursive: true, force: true }),
  }
}
