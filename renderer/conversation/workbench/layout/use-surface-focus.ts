/*
 * Moves the keyboard focus into a panel that covers its holder, and returns it on closing. Both
 * ways wait a tick for the page to change, and then act only if no later move has begun and
 * nothing else has taken the focus.
 */
import { nextTick, type Ref, watch } from 'vue'

export interface SurfaceFocusInputs {
  /** Hidden while a panel is open. */
  controls: Readonly<Ref<HTMLElement | null>>
  conversation: Readonly<Ref<HTMLElement | null>>
  panel: Readonly<Ref<HTMLElement | null>>
  isOpen: () => boolean
  isConversationBlocked: () => boolean
}

/** Takes the focus along when a panel hides what has it, and back when the panel goes. */
export function useSurfaceFocus({ controls, conversation, panel, isOpen, isConversationBlocked }: SurfaceFocusInputs) {
  // Counts moves, so that one overtaken while waiting gives up.
  let request = 0
  let returnTo: HTMLElement | undefined

  watch(isOpen, (open) => {
    if (open) void moveFrom(controls.value)
    else void giveBack()
  })
  watch(isConversationBlocked, (blocked) => {
    if (blocked) void moveFrom(conversation.value)
  })

  async function moveFrom(hidden: HTMLElement | null): Promise<void> {
    const focused = document.activeElement
    if (!(focused instanceof HTMLElement) || !hidden?.contains(focused)) return
    // Without this the old element could still hold the focus after the tick, and isNowhere would
    // keep the panel from getting it.
    focused.blur()
    returnTo = focused
    const own = ++request
    await nextTick()
    if (own === request && isOpen() && isNowhere()) panel.value?.focus({ preventScroll: true })
  }

  async function giveBack(): Promise<void> {
    const target = returnTo
    returnTo = undefined
    const own = ++request
    await nextTick()
    // The element may have left the page while the panel was open.
    if (own === request && target?.isConnected && isNowhere()) target.focus({ preventScroll: true })
  }
}

function isNowhere(): boolean {
  const { activeElement, body, documentElement } = document
  return activeElement === null || activeElement === body || activeElement === documentElement
}
