/*
 * Answers each message with the outcome of one job, sent back as a result, a failure or an error.
 */
import { FormatFailure } from './format-failure.ts'
import { FORMAT_JOBS, type FormatJobs } from './format-jobs.ts'

/** Does one job and tells what came of it. */
export type FormatAnswer =
  | { result: ReturnType<FormatJobs[keyof FormatJobs]> }
  | { failure: Pick<FormatFailure, 'reason' | 'params'> }
  | { error: unknown }

self.onmessage = ({ data }: MessageEvent<{ job: keyof FormatJobs; input: never }>) => {
  self.postMessage(answer(data.job, data.input))
}

function answer(job: keyof FormatJobs, input: never): FormatAnswer {
  try {
    return { result: FORMAT_JOBS[job](input) }
  } catch (error) {
    if (!(error instanceof FormatFailure)) return { error }
    // Posting copies an error without its class and own fields, so reason and params travel as a
    // plain object.
    return { failure: { reason: error.reason, params: error.params } }
  }
}
