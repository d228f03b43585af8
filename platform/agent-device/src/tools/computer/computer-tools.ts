import { readFile } from 'node:fs/promises'
import { type Static, Type } from '@sinclair/typebox'
import type { Application } from '../../application/application.ts'
import type { RunJournal } from '../../ledger/run-journal.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import { defineTool, type ToolSource } from '../../tool-contract/tool.ts'
import type { Leave } from '../../tool-contract/leave.ts'

export interface ComputerToolsDependencies {
  application: Application
  journal: Pick<RunJournal, 'keep' | 'kept'>
}

/** Providers make larger pictures smaller, and then the model points beside what it means. */
const MAX_WIDTH = 1280
const FRAME = 'computer-frame'
const WINDOWS = 'computer-windows'
/** The application gives up on longer actions. */
const MAX_WAIT_MS = 45_000

const CLICKS = ['click', 'double_click', 'right_click', 'middle_click', 'move']
const ACTIONS = [...CLICKS, 'drag', 'scroll', 'type', 'hotkey', 'focus_window', 'launch_app', 'wait']

const Point = Type.Object({ x: Type.Number(), y: Type.Number() })
const Act = Type.Object({
  action: Type.Union(ACTIONS.map((name) => Type.Literal(name))),
  point: Type.Optional(Type.Object(Point.properties, { description: 'In the latest picture' })),
  to: Type.Optional(Type.Object(Point.properties, { description: 'Where a drag ends' })),
  deltaX: Type.Optional(Type.Number()),
  deltaY: Type.Optional(Type.Number({ description: 'To scroll down, in pixels' })),
  text: Type.Optional(Type.String({ description: 'To type' })),
  hotkey: Type.Optional(Type.String({ description: 'Such as ctrl+s or enter' })),
  window: Type.Optional(Type.String({ description: 'The id of the window that this is for: it comes to the front' })),
  app: Type.Optional(Type.String({ description: 'To launch' })),
  waitMs: Type.Optional(
    Type.Number({ description: `How long to wait, ${MAX_WAIT_MS} at most. Wait again for what takes longer` }),
  ),
})

/**
 * The screens and other programs, for models that see, and only where the user has chosen the computer: that is the
 * consent to send pictures of the screen to the model's provider.
 */
export function createComputerTools({ application, journal }: ComputerToolsDependencies): ToolSource {
  const observeTool = defineTool({
    key: 'device.computer.observe@1',
    name: 'computer_use_observe',
    description: 'Takes a picture of the screen, or of one window, and lists the windows. Look before each action.',
    parameters: Type.Object({
      window: Type.Optional(Type.String({ description: 'Its id' })),
      display: Type.Optional(Type.String({ description: 'Its id, where there are several' })),
    }),
    async run({ window, display }, _workplace, call) {
      const windows = await application.call<DesktopWindow[]>('computer_use_list_windows', {}, call)
      const scope = window ? { scopeType: 'window', windowId: window } : { scopeType: 'desktop', displayId: display }
      const request = { ...scope, maxWidth: MAX_WIDTH }
      const frame = await application.call<Frame>('computer_use_capture_frame', { request }, call)
      const { globalX, globalY, logicalWidth, logicalHeight, width, height } = frame
      const place: FramePlace = { x: globalX, y: globalY, scaleX: logicalWidth / width, scaleY: logicalHeight / height }
      journal.keep(call.runId, FRAME, JSON.stringify(place))
      journal.keep(call.runId, WINDOWS, JSON.stringify(windows))
      const shown = windows.find(({ id, isFocused }) => (window ? id === window : isFocused))
      return {
        status: 'ok',
        screenshot: frame.frameUrl,
        screenshotPath: frame.framePath,
        width,
        height,
        app: shown?.appName ?? '',
        window_title: shown?.title ?? '',
        output: windows.map(lineOf).join('\n'),
      }
    },
    tell: ({ width, height, output }) => `A picture of ${width} × ${height} pixels.\nWindows:\n${output || 'none'}`,
    pictures: async ({ screenshotPath }) => [{ mediaType: 'image/png', bytes: await readFile(screenshotPath) }],
  })

  const actTool = defineTool({
    key: ACT_KEY,
    name: 'computer_use_act',
    description: 'Uses mouse or keyboard on the user’s computer.',
    parameters: Act,
    leave: (action, _workplace, runId) => leaveTo(action, windowOf(action, journal.kept(runId).get(WINDOWS))),
    async run({ point, to, window, app, ...request }, _workplace, call) {
      const place = placeOf(journal.kept(call.runId).get(FRAME))
      const isDrag = request.action === 'drag'
      const payload = {
        ...request,
        ...(request.waitMs && { waitMs: Math.min(request.waitMs, MAX_WAIT_MS) }),
        ...(point && { [isDrag ? 'fromPoint' : 'point']: onScreen(point, place) }),
        ...(to && { toPoint: onScreen(to, place) }),
        windowId: window,
        appName: app,
      }
      const command = 'computer_use_perform_action'
      const done = await application.call<{ status: string; appName: string | null }>(
        command,
        { request: payload },
        call,
      )
      if (done.status !== 'ok') throw new ToolFailure('This didn’t work. Look at the screen again.')
      return { status: 'ok', action: request.action, app: done.appName ?? '' }
    },
    tell: () => 'Done. Look at the screen to see what came of it.',
  })

  return {
    tools({ conversationId, canSee, isSubAgent, isForMessenger }) {
      // There is one mouse, and sub-agents work side by side. In a messenger others may read what is on the screen.
      const isWanted = canSee && !isSubAgent && !isForMessenger && application.isComputerChosen(conversationId)
      return isWanted && application.offers('computer_use') ? [observeTool, actTool] : []
    },
  }
}

interface DesktopWindow {
  id: string
  appName: string
  title: string
  isFocused: boolean
  isMinimized: boolean
}

interface Frame {
  frameUrl: string
  framePath: string
  width: number
  height: number
  globalX: number
  globalY: number
  logicalWidth: number
  logicalHeight: number
}

/** Where the points of a picture lie on the screens. */
interface FramePlace {
  x: number
  y: number
  scaleX: number
  scaleY: number
}

function lineOf({ id, appName, title, isFocused, isMinimized }: DesktopWindow): string {
  return `[${id}] ${appName}: ${title}${isFocused ? ' (in front)' : ''}${isMinimized ? ' (minimised)' : ''}`
}

/** Which one an action is for, as the agent has last seen them. */
function windowOf({ window }: Static<typeof Act>, kept: string | undefined): DesktopWindow | undefined {
  const windows = kept === undefined ? [] : (JSON.parse(kept) as DesktopWindow[])
  return windows.find(({ id, isFocused }) => (window ? id === window : isFocused))
}

function placeOf(kept: string | undefined): FramePlace | null {
  return kept === undefined ? null : (JSON.parse(kept) as FramePlace)
}

function onScreen(point: Static<typeof Point>, place: FramePlace | null): Static<typeof Point> {
  if (!place) throw new ToolFailure('Take a picture first: points are seen from there')
  return { x: place.x + point.x * place.scaleX, y: place.y + point.y * place.scaleY }
}

const ACT_KEY = 'device.computer.act@1'

function leaveTo(
  { action, text, hotkey, app, point }: Static<typeof Act>,
  window: DesktopWindow | undefined,
): Leave | null {
  if (action === 'wait') return null
  const what = [
    action.replace('_', ' '),
    app,
    hotkey,
    text && JSON.stringify(text),
    // Numbers of a picture that the user doesn't see say something only where nothing else does.
    window ? `in ${window.appName}: “${window.title}”` : point && `at ${point.x}, ${point.y}`,
  ]
  return {
    reach: 'computer',
    title: 'Do this on your computer?',
    question: 'actOnComputer',
    description: what.filter(Boolean).join(' '),
    effect: 'Uses the mouse and the keyboard in other programs',
    lasting: { needs: [[ACT_KEY]], gives: [ACT_KEY], told: { for: 'computer', names: [] } },
  }
}
