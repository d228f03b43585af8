import * as v from 'valibot'
import type { PreviewBundle } from './preview-bundle.ts'
import type { PreviewResourceReply } from './preview-resource-server.ts'
import type { BrowserRunnerJob } from './runner-job.ts'

/** Page and runner speak this version alone. */
export const PROTOCOL_VERSION = 'quillstead.browser-runner/1'

/** How long the runner may take for an answer. */
export const MAX_ANSWER_MILLIS = 10_000

/** The first word of the page, said to the runner's window. It brings the port for all others. */
export interface ConnectMessage {
  type: 'connect'
  protocolVersion: typeof PROTOCOL_VERSION
  nonce: string
  runtimeRelease: string
  clientProfile?: 'preview-only/1'
}

export type PageMessage =
  | { type: 'job'; job: BrowserRunnerJob; requestHash: string; generation: string }
  | { type: 'cancel'; jobId: string }
  | { type: 'preview-install'; requestId: string; bundle: PreviewBundle }
  | { type: 'preview-release'; sessionId: string }
  /** Wants an answer. */
  | { type: 'preview-release-request'; requestId: string; sessionId: string }
  | ({ type: 'preview-resource-reply' } & PreviewResourceReply)

export type RunnerMessage = v.InferOutput<typeof runnerMessage>

/** What the runner can do. */
export type RunnerCapabilityProbe = v.InferOutput<typeof probe>

/** Nothing when the page doesn't know such a message. */
export function parseRunnerMessage(value: unknown): RunnerMessage | undefined {
  const { success, output } = v.safeParse(runnerMessage, value)
  return success ? output : undefined
}

/** The runner's answer to the first word of the page. */
export function parseAcknowledgement(value: unknown) {
  const { success, output } = v.safeParse(acknowledgement, value)
  return success ? output : undefined
}

const feature = v.optional(v.boolean())

const probe = v.object({
  worker: v.boolean(),
  webAssembly: v.boolean(),
  cryptoSubtle: v.boolean(),
  transferableArrayBuffer: v.boolean(),
  serviceWorker: v.boolean(),
  indexedDb: v.boolean(),
  secureContext: v.boolean(),
  engines: v.array(v.string()),
  pythonWorkingTree: feature,
  independentPythonEnvironments: feature,
  pythonEnvironments: feature,
  executionLifecycle: feature,
  runtimeOwnedLiveness: feature,
  previewReleaseAcknowledgement: feature,
  previewLazyResources: feature,
  previewWorkerIsolation: feature,
})

const acknowledgement = v.object({
  type: v.literal('connected'),
  protocolVersion: v.literal(PROTOCOL_VERSION),
  nonce: v.string(),
  runtimeRelease: v.string(),
  probe,
})

const runnerMessage = v.variant('type', [
  // Whatever else is wrong with these two has to be told, so others look closer.
  v.looseObject({ type: v.literal('connected') }),
  v.object({ type: v.literal('result'), result: v.looseObject({ jobId: v.string() }) }),
  v.object({
    type: v.literal('execution-progress'),
    jobId: v.string(),
    generation: v.string(),
    requestHash: v.string(),
    sequence: v.pipe(v.number(), v.safeInteger()),
    progress: v.unknown(),
  }),
  v.object({ type: v.literal('presentation-progress'), jobId: v.string(), progress: v.unknown() }),
  v.object({
    type: v.literal('preview-installed'),
    requestId: v.string(),
    sessionId: v.string(),
    expiresAt: v.number(),
    path: v.string(),
  }),
  v.object({ type: v.literal('preview-error'), requestId: v.string(), code: v.string(), message: v.string() }),
  v.object({ type: v.literal('preview-released'), requestId: v.string(), sessionId: v.string() }),
  v.object({
    type: v.literal('preview-resource-request'),
    requestId: v.string(),
    sessionId: v.string(),
    path: v.string(),
  }),
  v.object({ type: v.literal('failure'), code: v.string(), message: v.string() }),
])
