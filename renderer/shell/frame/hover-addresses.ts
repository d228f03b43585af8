/**
 * The engine writes the address of the link that the pointer is on over a corner of the window. That of a screen of ours
 * tells nobody anything, so such a link is without it meanwhile. Whatever needs the address finds it there: the
 * keyboard, and all clicks but the plain one, which the router follows by itself. Answers how to stop.
 */
export function hideOwnAddresses(page: Window, isScreen: (address: string) => boolean): () => void {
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

  function hover({ target }: Event): void {
    const link = target instanceof Element ? target.closest('a') : null
    if (link !== null && link === bare?.link && !link.hasAttribute('href')) return
    giveBack()
    const address = link?.getAttribute('href')
    if (!link || !address || link.target || !isScreen(address)) return
    bare = { link, address, tabIndex: link.getAttribute('tabindex') }
    // First, or a link with the focus would lose it.
    link.tabIndex = 0
    link.removeAttribute('href')
  }

  function press(event: Event): void {
    const isPlain =
      event instanceof MouseEvent && event.button === 0 && !event.ctrlKey && !event.metaKey && !event.shiftKey
    if (!isPlain) giveBack()
  }

  const listening = new AbortController()
  const options = { capture: true, passive: true, signal: listening.signal }
  page.addEventListener('pointerover', hover, options)
  page.document.addEventListener('pointerleave', giveBack, options)
  for (const type of ['pointerdown', 'keydown', 'dragstart']) page.addEventListener(type, press, options)
  return () => {
    listening.abort()
    giveBack()
  }
}
