/*
 * The child process's side of a template step: it reads one JSON request until the input ends, has
 * the step carried out, and writes the news and then an end, a JSON line each.
 */
import type { Readable, Writable } from 'node:stream'
import { text } from 'node:stream/consumers'
import { watchOverProcess } from '@quillstead/desktop-host-storage/helper-process'
import type { TemplateLine, TemplateStepRequest } from './template-process.ts'
import { takeTemplateStep } from './template-steps.ts'

/** The device ends the process sooner, unless it is gone. */
const LIMITS = { ms: 10 * 60_000, bytes: 3 * 1024 * 1024 * 1024 }

export async function answerTemplateStep(program: string, input: Readable, output: Writable): Promise<void> {
  watchOverProcess(LIMITS)
  const request = JSON.parse(await text(input)) as TemplateStepRequest
  const say = (line: TemplateLine) => output.write(`${JSON.stringify(line)}\n`)
  // A failure becomes its message, so the end line is written either way. After success `reason`
  // is undefined, which JSON leaves out.
  const reason = await takeTemplateStep(request, program, (news) => say({ news })).then(
    () => undefined,
    (error: Error) => error.message,
  )
  say({ end: true, reason })
}
