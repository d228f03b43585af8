import { randomUUID } from 'node:crypto'
import type { DeviceDirectModelRoute } from '@quillstead/agent-protocol/runtime'
import { DeviceFailure } from '../failure.ts'
import { MAX_PAUSE_MS, type RunEvent, type RunJournal, type RunSheet } from '../ledger/run-journal.ts'
import type { Transcript } from './context/transcript.ts'
import { instructionsFor } from './instructions.ts'
import type { ModelCalls } from './model-calls.ts'
import type { OfferedTools } from './offered-tools.ts'
import { describePictures } from './picture-descriptions.ts'
import type { ModelReply, OfferedTool, ToolRequest } from './providers/model-format.ts'
import { QUESTION_TOOL } from './questions.ts'
import { runErrorOf } from './run-errors.ts'
import { createSideCalls, invocationOf, usageOf } from './side-calls.ts'
import { createSpeech, type Speech } from './speech.ts'
import type { ShowPictures } from './tool-pictures.ts'
import type { Workplaces } from './workplaces.ts'

export interface ModelRoundDependencies {
  journal: RunJournal
  models: ModelCalls
  transcript: Transcript
  tools: OfferedTools
  showPictures: ShowPictures
  workplaces: Workplaces
}

/**
 * Asks the model once, and writes down what it says and wants. Answers whether it wants tools; if not, the run is over
 * or waits for a better moment.
 */
export type ModelRound = (sheet: RunSheet, signal: AbortSignal) => Promise<boolean>

/** Somebody has to look after an agent that never comes to an end. */
const MAX_TOOL_CALLS = 500

export function createModelRound(dependencies: ModelRoundDependencies): ModelRound {
  const { journal, models, transcript, tools, showPictures, workplaces } = dependencies
  const askAside = createSideCalls(journal, models)
  /** How much context a model takes, where its provider has refused more and taken that. */
  const contextLimits = new Map<string, number>()

  async function ask(
    sheet: RunSheet,
    route: DeviceDirectModelRoute,
    speech: Speech,
    signal: AbortSignal,
  ): Promise<{ reply: ModelReply; offered: readonly (OfferedTool & { key: string })[] }> {
    const model = modelOf(route)
    const workplace = await workplaces.find(sheet.workspaceId)
    const listener = { model, ...describePictures(journal, askAside, sheet, route, signal) }
    for (let limit = contextLimits.get(model) ?? MAX_CONTEXT_BYTES; ;) {
      const { exchanges, bytes } = await transcript.tell(sheet, listener, limit)
      // Some tools are there for what has just been told.
      const offered = [...tools.for(sheet, workplace), QUESTION_TOOL]
      try {
        const reply = await models.ask({
          route,
          request: {
            instructions: instructionsFor(workplace),
            tools: offered,
            exchanges: await showPictures(sheet, exchanges),
            reasoningEffort: sheet.features.reasoningEffort,
          },
          usedCallIds: new Set(sheet.toolCalls.map(({ toolCallId }) => toolCallId)),
          signal,
          onPart: speech.say,
        })
        if (limit < MAX_CONTEXT_BYTES) contextLimits.set(model, limit)
        return { reply, offered }
      } catch (error) {
        if (!(error instanceof DeviceFailure) || error.code !== 'MODEL_CONTEXT_EXCEEDED') throw error
        limit = Math.floor(bytes * SHARE_OF_REFUSED_CONTEXT)
      }
    }
  }

  /** Answers whether the run waits for another try. */
  function retryLater(sheet: RunSheet, speech: Speech, failure: unknown): boolean {
    if (!(failure instanceof DeviceFailure) || !failure.retryable || speech.hasText()) return false
    const { runId, toolCalls } = sheet
    const name = `repeats:${toolCalls.length}`
    const repeats = Number(journal.kept(runId).get(name) ?? 0)
    const pauseMs = failure.retryAfterMs ?? FIRST_PAUSE_MS * 2 ** repeats
    if (failure.code === 'DEPENDENCY_TIMEOUT' || repeats === MAX_REPEATS || pauseMs > MAX_PAUSE_MS) return false
    journal.together(() => {
      journal.keep(runId, name, String(repeats + 1))
      journal.retryLater(runId, runErrorOf(failure), new Date(Date.now() + pauseMs))
    })
    return true
  }

  function callEvent({ callId, name, arguments: written }: ToolRequest, toolKey = name): RunEvent {
    const text = JSON.stringify(written)
    const request = Buffer.byteLength(text) > MAX_REQUEST_BYTES ? TOO_LONG_REQUEST : text
    return {
      case: 'toolInvocationRequested',
      value: {
        invocationId: { value: randomUUID() },
        toolRef: { key: toolKey },
        toolCallId: callId,
        requestRef: journal.store(request, 'application/json'),
      },
    }
  }

  return async (sheet, signal) => {
    const { runId, toolCalls } = sheet
    const route = requireRoute(sheet)
    if (toolCalls.length >= MAX_TOOL_CALLS) {
      throw new DeviceFailure('QUOTA_EXCEEDED', 'The agent has done very much by now. Tell it whether to go on.')
    }
    const speech = createSpeech(journal, sheet)
    const invocation = invocationOf(route)
    journal.append(runId, { case: 'modelInvocationStarted', value: invocation })
    let answer: Awaited<ReturnType<typeof ask>>
    try {
      answer = await ask(sheet, route, speech, signal)
    } catch (error) {
      if (!signal.aborted && retryLater(sheet, speech, error)) return false
      throw error
    }
    signal.throwIfAborted()

    const { reply, offered } = answer
    const { text, calls, original, isCutOff } = reply
    const keysByName = new Map(offered.map(({ name, key }) => [name, key]))
    const wantsTools = calls.length > 0
    // After its tools have worked, a model may have nothing to add.
    const isAnswer = !isCutOff && (text.trim() !== '' || toolCalls.length > 0)
    journal.together(() => {
      speech.end()
      journal.append(runId, usageOf(invocation, route, reply))
      transcript.addRound(runId, { messageId: speech.messageId, model: modelOf(route), text, calls, original })
      if (wantsTools) {
        journal.commitMessage(runId, speech.messageId)
        journal.append(runId, ...calls.map((call) => callEvent(call, keysByName.get(call.name))))
      } else if (isAnswer) {
        journal.end(runId, { outcome: 'completed' })
      }
    })
    if (wantsTools || isAnswer) return wantsTools
    throw isCutOff
      ? new DeviceFailure('MODEL_RESPONSE_INVALID', 'The model can’t write more at once. Ask it to go on.')
      : new DeviceFailure('MODEL_RESPONSE_INVALID', 'The model has answered nothing.', { retryable: true })
  }
}

const MAX_CONTEXT_BYTES = 400_000
const SHARE_OF_REFUSED_CONTEXT = 0.6

const MAX_REPEATS = 3
const FIRST_PAUSE_MS = 1000

/** Requests stay in the ledger for good. */
const MAX_REQUEST_BYTES = 100_000
const TOO_LONG_REQUEST = JSON.stringify({ unreadable_arguments: `longer than ${MAX_REQUEST_BYTES} bytes` })

function requireRoute({ route }: RunSheet): DeviceDirectModelRoute {
  if (route) return route
  throw new DeviceFailure(
    'MODEL_ROUTE_UNAVAILABLE',
    'No model is connected yet. Connect a model provider in the settings, choose a model, and send the message again.',
  )
}

function modelOf({ provider, modelId }: DeviceDirectModelRoute): string {
  return `${provider?.apiFormat} ${provider?.baseUrl} ${modelId}`
}
