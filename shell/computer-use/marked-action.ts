import { randomUUID } from 'node:crypto'
import { parameter, parametersOf, textParameter, type Fields } from '@quillstead/computer-use-helper/two-forms'

export interface MarkedActionSteps {
  perform(request: Fields): Promise<unknown>
  /** Marks the action on the screen. */
  show(request: Fields, result: unknown): Promise<unknown>
  hide(): Promise<unknown>
}

const USUAL_MARK_MS = 2400

/** The user sees what is about to be done, and then for a while what was. */
export async function performMarkedAction(
  payload: unknown,
  { perform, show, hide }: MarkedActionSteps,
): Promise<unknown> {
  const request = parametersOf(payload)
  const action = textParameter(request, 'action')
  if (!action || action === 'wait') return perform(request)

  const overlayId = `computer-use:${Date.now()}:${randomUUID()}`
  await show({ ...request, overlayId, hideAfterMs: 0 }, {})
  let result: unknown
  try {
    result = await perform(request)
  } catch (error) {
    // The first mark stays until somebody takes it away.
    await hide()
    throw error
  }
  await show({ ...request, overlayId, hideAfterMs: parameter(request, 'hideAfterMs') ?? USUAL_MARK_MS }, result)
  return result
}
