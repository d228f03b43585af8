import type { DevtoolsSession } from '../devtools/session.ts'

/** Where the engine has the page. */
export interface PageTarget {
  engine: DevtoolsSession
  session: DevtoolsSession
  targetId: string
}

/** What the items of a menu do with a page. Nobody waits for them. */
export interface PageCommands {
  /** One of the engine's editing commands, in whatever has the keyboard. */
  edit(command: string): void
  reload(ignoreCache: boolean): void
  zoom(step: '+' | '-' | '0'): void
  openDevTools(): void
  toggleDevTools(): void
  /** As the user does it: the page may ask back. */
  close(): void
}

export function createPageCommands(
  target: () => Promise<PageTarget>,
  complain: (error: unknown) => void,
): PageCommands {
  let devToolsId: string | null = null

  function command(run: (target: PageTarget) => Promise<unknown>): void {
    target().then(run).catch(complain)
  }

  async function openDevTools({ engine, targetId }: PageTarget): Promise<void> {
    devToolsId = (await engine.send('Target.openDevTools', { targetId })).targetId
  }

  return {
    edit: (name) =>
      command(async ({ session }) => {
        await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [name] })
        await session.send('Input.dispatchKeyEvent', { type: 'keyUp' })
      }),
    reload: (ignoreCache) => command(({ session }) => session.send('Page.reload', { ignoreCache })),
    // The protocol knows no zoom, but the engine's windows listen for its keys.
    zoom: (step) =>
      command(async ({ session }) => {
        const { code, keyCode } = ZOOM_KEYS[step]
        // Without the native code the key would end at the page.
        const key = {
          key: step,
          code,
          windowsVirtualKeyCode: keyCode,
          nativeVirtualKeyCode: keyCode,
          modifiers: CONTROL,
        }
        await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key })
        await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key })
      }),
    openDevTools: () => command(openDevTools),
    toggleDevTools: () =>
      command(async (page) => {
        const { targetInfos } = await page.engine.send('Target.getTargets', { filter: [{}] })
        const open = targetInfos.find(({ targetId }) => targetId === devToolsId)
        await (open ? page.engine.send('Target.closeTarget', { targetId: open.targetId }) : openDevTools(page))
      }),
    close: () => command(({ session }) => session.send('Page.close')),
  }
}

const ZOOM_KEYS = {
  '+': { code: 'NumpadAdd', keyCode: 107 },
  '-': { code: 'NumpadSubtract', keyCode: 109 },
  '0': { code: 'Digit0', keyCode: 48 },
}
const CONTROL = 2
