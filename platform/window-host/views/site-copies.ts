import type { DevtoolsSession } from '../devtools/session.ts'
import type { ViewInput } from '../in-page/wire.ts'

export interface SiteCopies {
  /** For the tab, and for each of its frames that has a session of its own. */
  watch(part: DevtoolsSession): Promise<unknown>
  /** After somebody has switched off the `Runtime` domain there. */
  watchOn(part: DevtoolsSession): Promise<unknown>
  /** The user has done this in the tab. */
  used(input: ViewInput): void
}

/**
 * Puts what a site copies by itself, as buttons beside a text do, onto the system's clipboard: this engine has one that
 * nobody else sees. As in any browser, the user must have pressed something there just before.
 */
export function watchSiteCopies(
  writeClipboardText: (text: string) => Promise<void>,
  complain: (error: unknown) => void,
): SiteCopies {
  let usedAt = -Infinity
  /** One after the other: the clipboard keeps what comes last. */
  let written = Promise.resolve()
  const watchOn = (part: DevtoolsSession) => part.send('Runtime.addBinding', { name: COPIED })

  return {
    used(input) {
      if (!isPassing(input)) usedAt = performance.now()
    },
    watchOn,
    watch(part) {
      part.on('Runtime.bindingCalled', ({ name, payload }) => {
        if (name !== COPIED || !payload || performance.now() - usedAt > USE_LASTS_MS) return
        const isPressed = isPressedIn(part).catch(complain)
        written = written
          .then(async () => {
            if (await isPressed) await writeClipboardText(payload)
          })
          .catch(complain)
      })
      // The next page may have another process, which knows nothing of it.
      part.on('Page.frameNavigated', () => void watchOn(part).catch(complain))
      return watchOn(part)
    },
  }
}

/** Frames of others have a part of their own. The site can't change what this world says. */
async function isPressedIn(part: DevtoolsSession): Promise<boolean> {
  const { frameTree } = await part.send('Page.getFrameTree')
  const world = { frameId: frameTree.frame.id, worldName: 'view' }
  const { executionContextId: contextId } = await part.send('Page.createIsolatedWorld', world)
  const { result } = await part.send('Runtime.evaluate', { contextId, expression: 'navigator.userActivation.isActive' })
  return result.value === true
}

/** Whoever only moves over a site or scrolls it lets it do nothing for them. */
function isPassing(input: ViewInput): boolean {
  return input.kind === 'wheel' || (input.kind === 'mouse' && input.type === 'mouseMoved')
}

/** As long as the engine lets a site act for the user. */
const USE_LASTS_MS = 5000

const COPIED = 'quillsteadCopied'

/** Begins every document, in the site's own world. */
export const TELL_COPIES = `(() => {
  // The engine adds that name later than this script.
  const copied = (text) => globalThis.${COPIED}?.(text)
  const textOf = ({ defaultPrevented, clipboardData }) => {
    if (defaultPrevented) return clipboardData.getData('text/plain')
    const { activeElement: field } = document
    return typeof field?.selectionStart === 'number'
      ? field.value.slice(field.selectionStart, field.selectionEnd)
      : String(getSelection())
  }
  // Many copy buttons keep the event from everything around them. Whoever hears it last tells what has come of it.
  addEventListener('copy', (event) => {
    if (!event.isTrusted) return
    let text = textOf(event)
    const note = () => void (text = textOf(event))
    const places = [event.target, globalThis]
    for (const place of places) place.addEventListener('copy', note)
    setTimeout(() => {
      for (const place of places) place.removeEventListener('copy', note)
      copied(text)
    })
  }, true)
  // Only where the connection is safe.
  const clipboard = globalThis.Clipboard?.prototype
  if (!clipboard) return
  const { write, writeText } = clipboard
  clipboard.writeText = async function (text) {
    await writeText.call(this, text)
    copied(String(text))
  }
  clipboard.write = async function (items) {
    await write.call(this, items)
    const item = [...items].find(({ types }) => types.includes('text/plain'))
    if (item) copied(await (await item.getType('text/plain')).text())
  }
})()`
