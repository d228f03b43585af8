/**
 * The engine writes the address of the link that the pointer is on over a corner of the window. That of a screen of ours
 * tells nobody anything, so such a link is without it meanwhile. It has it back for as long as a press needs it: for
 * Enter, and for all clicks but the plain one, which the router follows by itself. Answers how to stop.
 */
export function hideOwnAddresses(page: Window, isScreen: (address: string) => boolean): () => void {
  /** What the pointer is on. */
  let pointed: HTMLAnchorElement | null = null
  let bare: { link: HTMLAnchorElement; address: string; tabIndex: string | null } | null = null

  function giveBack(): void {
    if (!bare) return
    const { link, address, tabIndex } = bare
    bare = null
    // The screen may have given it another one.
    if (!link.hasAttribute('href')) link.setAttribute('href', address)
    if (tabIndex === null) link.removeAttribute('tabindex')
    else link.setAttribute('tabindex', tabIndex)
  }

  function hide(): void {
    if (pointed !== null && pointed === bare?.link && !pointed.hasAttribute('href')) return
    giveBack()
    const address = pointed?.getAttribute('href')
    if (!pointed || !address || pointed.target || !isScreen(address)) return
    bare = { link: pointed, address, tabIndex: pointed.getAttribute('tabindex') }
    // First, or a link with the focus would lose it.
    pointed.tabIndex = 0
    pointed.removeAttribute('href')
  }

  function hover({ target }: Event): void {
    pointed = target instanceof Element ? target.closest('a') : null
    hide()
  }

  function leave(): void {
    pointed = null
    giveBack()
  }

  function press({ button, ctrlKey, metaKey, shiftKey }: PointerEvent): void {
    if (button === 1 || (button === 0 && (ctrlKey || metaKey || shiftKey))) giveBack()
  }

  function pressKey({ key, target }: KeyboardEvent): void {
    if (key !== 'Enter' || target !== pointed) return
    giveBack()
    hideSoon()
  }

  /** The engine follows a link right after the event. */
  function hideSoon(): void {
    setTimeout(hide)
  }

  const listening = new AbortController()
  const options = { capture: true, passive: true, signal: listening.signal }
  page.addEventListener('pointerover', hover, options)
  page.document.addEventListener('pointerleave', leave, options)
  page.addEventListener('pointerdown', press, options)
  page.addEventListener('keydown', pressKey, options)
  for (const type of ['click', 'auxclick', 'contextmenu']) page.addEventListener(type, hideSoon, options)
  return () => {
    listening.abort()
    leave()
  }
}
