import { DeviceFailure } from '../../failure.ts'
import type { ModelWindows } from '../context/model-windows.ts'
import type { ModelCall, ModelCalls } from '../model-calls.ts'
import { createCallIds, type ModelReply, type ModelRequest } from '../providers/model-format.ts'
import { createHeldText } from './held-text.ts'
import { mayBeRepeated } from './told-calls.ts'
import { type WrittenCalls, writtenCalls } from './written-calls.ts'

/**
 * Some servers don't read the calls of their models, which then stand in the text. They count unless the model may only
 * show them. One that knows how to call is asked to do so.
 */
export function readingCalls(models: ModelCalls, windows: Pick<ModelWindows, 'hasCalled' | 'called'>): ModelCalls {
  /** The whole answer stays text if nothing comes of the question. */
  async function askForCalls(call: ModelCall, reply: ModelReply): Promise<MeantCalls> {
    try {
      const request = askedToCall(call.request, reply)
      const { calls, original, usage } = await models.ask({ ...call, request, onPart() {} })
      return { calls, original, more: usage }
    } catch (error) {
      if (error instanceof DeviceFailure) return { calls: [] }
      throw error
    }
  }

  async function ask(call: ModelCall): Promise<ModelReply> {
    const { route, request, usedCallIds, isShortened = false } = call
    const names = request.tools.map(({ name }) => name)
    const text = createHeldText(names, call.onPart)
    const reply = await models.ask({ ...call, onPart: text.take })
    if (reply.calls.length > 0) windows.called(route)
    const isText = reply.calls.length > 0 || reply.isCutOff || reply.toolRefusal !== undefined
    const written = isText ? null : writtenCalls(reply.text, names)
    if (!written || mayBeRepeated(written.calls, request, isShortened)) {
      text.release()
      return reply
    }
    const meant = windows.hasCalled(route) ? await askForCalls(call, reply) : requestsOf(written, usedCallIds)
    if (meant.calls.length === 0) {
      text.release()
      return { ...reply, more: meant.more }
    }
    text.release(reply.text.length - written.start)
    return { ...reply, text: reply.text.slice(0, written.start), original: undefined, ...meant }
  }

  return { ask: (call) => (call.request.tools.length > 0 ? ask(call) : models.ask(call)) }
}

type MeantCalls = Pick<ModelReply, 'calls' | 'original' | 'more'>

function requestsOf({ calls }: WrittenCalls, usedCallIds: ReadonlySet<string>): MeantCalls {
  const idOf = createCallIds(usedCallIds)
  return { calls: calls.map(({ name, arguments: args }) => ({ callId: idOf(''), name, arguments: args })) }
}

function askedToCall(request: ModelRequest, { text, original }: ModelReply): ModelRequest {
  const { message, rounds } = request.exchanges.at(-1)!
  const answered = { message, rounds: [...rounds, { text, calls: [], original }] }
  const question = { message: [{ text: QUESTION }], rounds: [] }
  return { ...request, exchanges: [...request.exchanges.slice(0, -1), answered, question] }
}

const QUESTION =
  'Your answer ends with a call that is only text, so nothing has come of it. If you want it done, call the tool now. ' +
  'If you only meant to show it, say “Shown”.'
