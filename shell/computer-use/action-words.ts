import type { ComputerUseMarkKind } from '@quillstead/types/computer-use'

const ACTIONS = new Map<string, { label: string; kind: ComputerUseMarkKind }>(
  Object.entries({
    click: { label: '点击', kind: 'click' },
    double_click: { label: '双击', kind: 'click' },
    right_click: { label: '右键点击', kind: 'click' },
    middle_click: { label: '中键点击', kind: 'click' },
    move: { label: '移动鼠标', kind: 'point' },
    drag: { label: '拖拽', kind: 'drag' },
    scroll: { label: '滚动', kind: 'scroll' },
    type: { label: '输入文本', kind: 'text' },
    set_text_submit: { label: '输入并提交', kind: 'text' },
    hotkey: { label: '快捷键', kind: 'key' },
    key: { label: '快捷键', kind: 'key' },
    focus_window: { label: '聚焦窗口', kind: 'focus' },
    launch_app: { label: '打开应用', kind: 'focus' },
    wait: { label: '等待', kind: 'point' },
  }),
)

/** The page has words of its own in the user's language; it shows these for actions that it doesn't know. */
export function computerUseActionLabel(action: string): string {
  const name = action.trim()
  return ACTIONS.get(name)?.label ?? (name || '电脑操作')
}

export const computerUseOverlayKind = (action: string): ComputerUseMarkKind => ACTIONS.get(action)?.kind ?? 'point'
