import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createInterface } from 'node:readline'
import { helperArguments } from '@quillstead/desktop-host-storage/helper-process'

/** One step on the way from a file to a template. Each leaves its outcome in the folder, for the next. */
export interface TemplateStepRequest {
  step: 'parsing' | 'rendering' | 'parameterizing' | 'verifying'
  /** The file that came. */
  upload: string
  folder: string
}

/** What is known of the template by now. Its pages were drawn as they came, and later filled and checked one by one. */
export type TemplateNews = { pages: number; aspectRatio: number } | { verifiedPage: number; passed: boolean }

export type TellNews = (news: TemplateNews) => void

/** Fails with an `UnreadableTemplate` when the file is to blame, and when the signal is aborted. */
export type TakeTemplateStep = (request: TemplateStepRequest, tell: TellNews, signal: AbortSignal) => Promise<void>

/** What the sub-command "read-template" writes, a line each. The last one is an end. */
export type TemplateLine = { news: TemplateNews } | { end: true; reason?: string }

/** The file can't become a template, today or ever. */
export class UnreadableTemplate extends Error {
  override readonly name = 'UnreadableTemplate'
}

/**
 * Has steps done by the device's program, each in a process of its own: whoever has made the file may want to stop the
 * device. An aborted signal ends the process.
 */
export function inProcessOf(program: string): TakeTemplateStep {
  return async (request, tell, signal) => {
    signal.throwIfAborted()
    const args = helperArguments(program, 'read-template', HEAP_MB)
    const child = spawn(process.execPath, args, { stdio: ['pipe', 'pipe', 'ignore'], windowsHide: true })
    const stop = () => child.kill('SIGKILL')
    signal.addEventListener('abort', stop, { once: true })
    try {
      const closed = once(child, 'close')
      // It may end without having read everything.
      child.stdin.on('error', () => {})
      child.stdin.end(JSON.stringify(request))
      let end: { reason?: string } | undefined
      for await (const text of createInterface(child.stdout)) {
        const line = JSON.parse(text) as TemplateLine
        if ('news' in line) tell(line.news)
        else end = line
      }
      await closed
      signal.throwIfAborted()
      if (!end) throw new UnreadableTemplate('Reading this presentation takes too much memory')
      if (end.reason !== undefined) throw new UnreadableTemplate(end.reason)
    } finally {
      signal.removeEventListener('abort', stop)
      stop()
    }
  }
}

const HEAP_MB = 1024
