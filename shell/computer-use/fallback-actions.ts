import { setTimeout as delay } from 'node:timers/promises'
import { inBothForms, parameter, textParameter, type Fields } from '@quillstead/computer-use-helper/two-forms'
import type { ChildProcesses } from '../host/desktop-host.ts'

const USUAL_WAIT_MS = 1000
const INPUT_BACKEND = 'macos_system_events'
const UNSUPPORTED =
  '系统脚本 当前实现支持 wait、launch_app、focus_window、type、set_text_submit、hotkey；全局坐标点击/拖拽需要后续 native helper。'

const ECHOED = ['point', 'fromPoint', 'toPoint', 'deltaX', 'deltaY', 'hotkey', 'waitMs']
const ECHOED_TARGET = ['appName', 'bundleId', 'processId', 'windowId']

const MODIFIERS = new Map([
  ...['meta', 'cmd', 'command'].map((name) => [name, 'command down'] as const),
  ...['ctrl', 'control'].map((name) => [name, 'control down'] as const),
  ...['alt', 'option'].map((name) => [name, 'option down'] as const),
  ['shift', 'shift down'] as const,
])

// The scripts are fixed: what they get begins with one character that they drop, or it might be taken for an option.
const ACTIVATE = ofText('tell application given to activate')
const TYPE = ofText('tell application "System Events" to keystroke given')
const PRESS_RETURN = 'tell application "System Events" to key code 36'

/** What the system's own scripts can do of an action; only macOS has them. */
export async function performFallbackAction(
  run: ChildProcesses['run'],
  request: Fields,
  now: () => string,
): Promise<Fields> {
  const action = textParameter(request, 'action')
  const runScript = (script: string, given?: string) =>
    run('/usr/bin/osascript', ['-e', script, ...(given === undefined ? [] : [`=${given}`])], {})
  const appName = textParameter(request, 'appName')
  const text = textParameter(request, 'text')
  const hotkey = textParameter(request, 'hotkey')

  if (action === 'wait') {
    await delay(Number(parameter(request, 'waitMs')) || USUAL_WAIT_MS)
  } else if (action === 'launch_app' && appName) {
    await run('/usr/bin/open', ['-a', appName], {})
  } else if (action === 'focus_window' && appName) {
    await runScript(ACTIVATE, appName)
  } else if ((action === 'type' || action === 'set_text_submit') && text) {
    await runScript(TYPE, text)
    if (action === 'set_text_submit') await runScript(PRESS_RETURN)
  } else if (action === 'hotkey' && hotkey) {
    const { key, modifiers } = parseHotkey(hotkey)
    const using = `tell application "System Events" to keystroke given using {${modifiers.join(', ')}}`
    await runScript(ofText(using), key)
  } else {
    const answer = { action, status: 'unsupported', executedAt: now(), inputBackend: INPUT_BACKEND }
    return inBothForms({ ...answer, warning: UNSUPPORTED })
  }

  const echo = [...ECHOED, ...ECHOED_TARGET].map((name) => [name, parameter(request, name) || null] as const)
  return inBothForms({
    action,
    status: 'ok',
    executedAt: now(),
    inputBackend: INPUT_BACKEND,
    ...Object.fromEntries<unknown>(echo),
    textLength: text ? text.length : null,
  })
}

/** The last part is the key; of the others only known modifiers count. */
function parseHotkey(hotkey: string): { key: string; modifiers: string[] } {
  const parts = hotkey.toLowerCase().split('+')
  const names = parts.map((part) => part.trim()).filter(Boolean)
  const key = names.pop() ?? ''
  return { key, modifiers: names.flatMap((name) => MODIFIERS.get(name) ?? []) }
}

function ofText(command: string): string {
  return `on run arguments
  set given to item 1 of arguments
  if length of given is 1 then
    set given to ""
  else
    set given to text 2 thru -1 of given
  end if
  ${command}
end run`
}
