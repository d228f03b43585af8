import { numbersOf, type XConnection } from './connection.ts'
import type { Place } from './displays.ts'

/** A window of any program. The bounds count in pixels. */
export interface XWindow {
  id: number
  title: string
  /** As the program names itself, also where its desktop entry is looked for. */
  instance: string
  className: string
  processId: number | null
  bounds: Place
  isActive: boolean
  isMinimized: boolean
  isMaximized: boolean
}

const VIEWABLE = 2
const INPUT_OUTPUT = 1
const REVERT_TO_PARENT = 2
/** Window managers let these bring up any window. */
const ASKED_BY_USER = 2

/** The topmost first. */
export async function listWindows(connection: XConnection): Promise<XWindow[]> {
  const ids = await windowIds(connection)
  const active = await activeWindow(connection)
  const windows = await Promise.all(ids.toReversed().map((id) => describeWindow(connection, id, active)))
  return windows.filter((window) => window !== null)
}

/** The window that takes what happens at a point of the display, counted in pixels. A menu belongs to whoever opened it. */
export async function windowAt(connection: XConnection, { x, y }: { x: number; y: number }): Promise<number | null> {
  const { root, property } = connection
  const ids = new Set(await windowIds(connection))
  const topmost = await childAt(connection, root, { x, y })
  // Window managers put a frame around each window.
  for (let id = topmost; id; id = await childAt(connection, id, { x, y })) if (ids.has(id)) return id
  if (!topmost) return null
  const [opener = 0] = numbersOf(await property(topmost, 'WM_TRANSIENT_FOR'))
  if (ids.has(opener)) return opener
  const [processId] = numbersOf(await property(topmost, '_NET_WM_PID'))
  const windows = processId ? await listWindows(connection) : []
  return windows.find((window) => window.processId === processId)?.id ?? null
}

/** Brings the window to the front, with the keyboard. */
export async function activateWindow(connection: XConnection, id: number): Promise<void> {
  const { client, root } = connection
  if (await hasWindowManager(connection)) {
    client.SendClientMessage(root, id, await connection.atom('_NET_ACTIVE_WINDOW'), 32, [ASKED_BY_USER, 0, 0, 0, 0])
  } else {
    client.RaiseWindow(id)
    client.SetInputFocus(id, REVERT_TO_PARENT)
  }
  await connection.settle()
}

/** Null without a window manager, and when none is active. */
export async function activeWindow(connection: XConnection): Promise<number | null> {
  if (await hasWindowManager(connection)) {
    return numbersOf(await connection.property(connection.root, '_NET_ACTIVE_WINDOW'))[0] || null
  }
  const { focus } = await connection.ask<{ focus: number }>((done) => connection.client.GetInputFocus(done))
  return focus
}

async function hasWindowManager(connection: XConnection): Promise<boolean> {
  const [check] = numbersOf(await connection.property(connection.root, '_NET_SUPPORTING_WM_CHECK'))
  if (!check) return false
  // One that has been killed leaves its mark behind.
  return connection.property(check, '_NET_SUPPORTING_WM_CHECK').then(
    (own) => numbersOf(own)[0] === check,
    () => false,
  )
}

async function windowIds(connection: XConnection): Promise<number[]> {
  const { ask, client, root } = connection
  if (await hasWindowManager(connection)) {
    const stacked = numbersOf(await connection.property(root, '_NET_CLIENT_LIST_STACKING'))
    return stacked.length > 0 ? stacked : numbersOf(await connection.property(root, '_NET_CLIENT_LIST'))
  }
  const { children } = await ask<{ children: number[] }>((done) => client.QueryTree(root, done))
  const isWindow = await Promise.all(
    children.map((id) =>
      ask<{ klass: number; mapState: number; overrideRedirect: number }>((done) =>
        client.GetWindowAttributes(id, done),
      ).then(
        (found) => found.klass === INPUT_OUTPUT && found.mapState === VIEWABLE && !found.overrideRedirect,
        () => false,
      ),
    ),
  )
  return children.filter((_, index) => isWindow[index])
}

/** Null for one that has been closed meanwhile. */
async function describeWindow(connection: XConnection, id: number, active: number | null): Promise<XWindow | null> {
  const { ask, client, root, property } = connection
  try {
    const { width, height } = await ask<{ width: number; height: number }>((done) => client.GetGeometry(id, done))
    const at = await ask<{ destX: number; destY: number }>((done) => client.TranslateCoordinates(id, root, 0, 0, done))
    const title = await property(id, '_NET_WM_NAME')
    const names = (await property(id, 'WM_CLASS')).toString('latin1').split('\0')
    const states = numbersOf(await property(id, '_NET_WM_STATE'))
    const has = async (state: string) => states.includes(await connection.atom(`_NET_WM_STATE_${state}`))
    return {
      id,
      title: title.length > 0 ? title.toString() : (await property(id, 'WM_NAME')).toString('latin1'),
      instance: names[0] ?? '',
      className: names[1] ?? '',
      processId: numbersOf(await property(id, '_NET_WM_PID'))[0] ?? null,
      bounds: { x: at.destX, y: at.destY, width, height },
      isActive: id === active,
      isMinimized: await has('HIDDEN'),
      isMaximized: (await has('MAXIMIZED_VERT')) && (await has('MAXIMIZED_HORZ')),
    }
  } catch (error) {
    if (isGone(error)) return null
    throw error
  }
}

async function childAt(connection: XConnection, parent: number, { x, y }: { x: number; y: number }) {
  const { ask, client, root } = connection
  const { child } = await ask<{ child: number }>((done) =>
    client.TranslateCoordinates(root, parent, Math.round(x), Math.round(y), done),
  )
  return child || null
}

const BAD_WINDOW = 3
const BAD_MATCH = 8
const BAD_DRAWABLE = 9

/** Whether this failed because a window has been closed or minimised meanwhile. */
export function isGone(error: unknown): boolean {
  if (!(error instanceof Error && 'error' in error)) return false
  return [BAD_WINDOW, BAD_MATCH, BAD_DRAWABLE].includes(Number(error.error))
}
