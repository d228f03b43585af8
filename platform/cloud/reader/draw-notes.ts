import { parentPort } from 'node:worker_threads'
import { htmlOfNote } from './note-html.ts'

/** A thread that draws notes, one after the other. */
parentPort!.on('message', (markdown: string) => parentPort!.postMessage(htmlOfNote(markdown)))
parentPort!.postMessage('ready')
