import { Worker } from 'node:worker_threads'
import type { PicturePart } from '@quillstead/x11/picture-part'
import type { PictureQuestion } from './picture-work.ts'
import pictureWork from './picture-work.ts?script'

/** To unpack a picture takes longer than the shell may stand still. */
export interface PictureThread {
  /** One question after the other. Null when nothing has changed. */
  changedPart(question: PictureQuestion): Promise<PicturePart | null>
  close(): void
  /** Also when it has failed: then all later questions would wait for ever. */
  readonly closed: Promise<void>
}

export function startPictureThread(): PictureThread {
  const worker = new Worker(`${pictureWork}\nexported.serve()`, { eval: true, execArgv: [] })
  let asked: PromiseWithResolvers<PicturePart | null> | null = null
  worker.unref()
  worker.on('message', (part: PicturePart | null) => asked?.resolve(part))
  worker.on('error', (error) => asked?.reject(error))
  return {
    changedPart(question) {
      asked = Promise.withResolvers()
      worker.postMessage(question)
      return asked.promise
    },
    close: () => void worker.terminate(),
    closed: new Promise((resolve) => worker.on('exit', () => resolve())),
  }
}
