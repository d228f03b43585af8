/** Unlike the clipboard interface this needs no focus, which a dialog may have taken. */
export function copyText(text: string): void {
  window.addEventListener('copy', (event) => {
    event.clipboardData?.setData('text/plain', text)
    event.preventDefault()
    event.stopImmediatePropagation()
  }, { capture: true, once: true })
  if (!document.execCommand('copy')) throw new Error('The engine refused to copy')
}
