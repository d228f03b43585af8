import type { ModelWindows } from '../context/model-windows.ts'
import type { ModelCall, ModelCalls } from '../model-calls.ts'
import { createCallIds, type ModelReply, type ModelRequest } from '../providers/model-format.ts'
import { createHeldText } from './held-text.ts'
import { mayBeRepeated } from './told-calls.ts'
import { writtenCalls } from './written-calls.ts'

/**
 * Some servers don't read the calls of their models, which then stand in the text. They count unless the model may only
 * show them. One that knows how to call is asked to do so.
 */
export function readingCalls(models: ModelCalls, windows: Pick<ModelWindows, 'hasCalled' | 'called'>): ModelCalls {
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

    const again = windows.hasCalled(route)
      ? await models.ask({ ...call, request: askedToCall(request, reply), onPart() {} })
      : null
    if (again?.calls.length === 0) {
      text.release()
      return { ...reply, more: again.usage }
    }
    text.release(reply.text.length - written.start)
    const said = reply.text.slice(0, written.start)
    if (again) return { ...reply, text: said, calls: again.calls, original: again.original, more: again.usage }
    const idOf = createCallIds(usedCallIds)
    const calls = written.calls.map(({ name, arguments: args }) => ({ callId: idOf(''), name, arguments: args }))
    return { ...reply, text: said, calls, original: undefined }
  }

  return { ask: (call) => (call.request.tools.length > 0 ? ask(call) : models.ask(call)) }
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
