import type { ComputerUseOverlayPayload } from '@quillstead/types/computer-use'
import { onScopeDispose, shallowRef, type ShallowRef } from 'vue'
import { type MessageKey, translate } from '../../../shell/text/translate.ts'

/** What the shell tells the page over the screen. Null: nothing is marked any more. */
export type HearMarks = (listener: (payload: ComputerUseOverlayPayload | null) => void) => () => void

/** The mark of the latest action, as long as it is to be seen. */
export function useOverlayMarks(hear: HearMarks): Readonly<ShallowRef<ComputerUseOverlayPayload | null>> {
  const shown = shallowRef<ComputerUseOverlayPayload | null>(null)
  let latest = ''
  let end: ReturnType<typeof setTimeout> | undefined

  const stop = hear((payload) => {
    const name = payload ? `${payload.id} ${payload.event?.key}` : ''
    // The first one comes twice.
    if (payload && name === latest) return
    latest = name
    clearTimeout(end)
    shown.value = payload?.event ? payload : null
    if (payload && payload.hideAfterMs > 0) end = setTimeout(() => (shown.value = null), payload.hideAfterMs)
  })
  onScopeDispose(() => {
    stop()
    clearTimeout(end)
  })
  return shown
}

/** The shell's own label is Chinese, and serves for actions that have no text here. */
export function markLabel({ key, label }: { key: string; label: string }): string {
  const text = ACTION_TEXTS.get(key.slice(0, key.lastIndexOf(':')).trim())
  return text ? translate(`desktop.computerUse.panel.actions.${text}`) : label
}

type ActionText = MessageKey extends infer Key
  ? Key extends `desktop.computerUse.panel.actions.${infer Name}`
    ? Name
    : never
  : never

const ACTION_TEXTS = new Map<string, ActionText>([
  ['click', 'click'],
  ['double_click', 'doubleClick'],
  ['right_click', 'rightClick'],
  ['middle_click', 'middleClick'],
  ['move', 'move'],
  ['drag', 'drag'],
  ['scroll', 'scroll'],
  ['type', 'type'],
  ['set_text_submit', 'submit'],
  ['hotkey', 'key'],
  ['key', 'key'],
  ['focus_window', 'focusApp'],
  ['launch_app', 'open'],
  ['wait', 'wait'],
])
