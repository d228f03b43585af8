import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { buffer } from 'node:stream/consumers'
import { helperArguments } from '@quillstead/desktop-host-storage/helper-process'
import type { AttachmentReply, AttachmentRequest } from './read-attachment.ts'

export interface ReadContent {
  reply: AttachmentReply
  content: Buffer
  /** Whether reading has come to its end. On another day it might. */
  isDone: boolean
}

/** Has a file read by the sub-command of that name of the device's own program. */
export async function readInProcess(
  program: string,
  request: AttachmentRequest,
  bytes: Uint8Array,
): Promise<ReadContent> {
  const args = helperArguments(program, 'read-attachment', HEAP_MB)
  const child = spawn(process.execPath, args, { stdio: ['pipe', 'pipe', 'ignore'] })
  // It may end without having read everything.
  child.stdin.on('error', () => {})
  child.stdin.write(`${JSON.stringify(request)}\n`)
  child.stdin.end(bytes)
  const [output] = await Promise.all([buffer(child.stdout), once(child, 'close')])
  const end = output.indexOf('\n')
  if (end === -1) return { reply: { error: GIVEN_UP }, content: output, isDone: false }
  const reply = JSON.parse(output.subarray(0, end).toString()) as AttachmentReply
  return { reply, content: output.subarray(end + 1), isDone: true }
}

const HEAP_MB = 512
const GIVEN_UP = 'Reading this file takes too long, or too much memory.'
