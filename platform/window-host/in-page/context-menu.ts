/**
 * The engine's context menu is that of a browser. Where the user writes it stays, for the clipboard and for spelling;
 * a page that draws one of its own cancels it by itself.
 */
export function limitContextMenu(): void {
  window.addEventListener('contextmenu', (event) => {
    const [target] = event.composedPath()
    const isWriting = target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'))
    if (!isWriting) event.preventDefault()
  })
}
