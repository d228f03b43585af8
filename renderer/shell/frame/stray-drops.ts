/**
 * A file or link that is dropped where nobody expects it would take the place of the whole page. Whoever wants it says
 * so by preventing the default of "dragover" and "drop". Answers how to stop.
 */
export function refuseStrayDrops(target: Window): () => void {
  const listening = new AbortController()
  for (const type of ['dragover', 'drop'] as const) target.addEventListener(type, refuse, { signal: listening.signal })
  return () => listening.abort()
}

function refuse(event: DragEvent): void {
  if (event.defaultPrevented || isTextForField(event)) return
  event.preventDefault()
  if (event.dataTransfer) event.dataTransfer.dropEffect = 'none'
}

function isTextForField({ dataTransfer, target }: DragEvent): boolean {
  const isField = target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'))
  return isField && !dataTransfer?.types.includes('Files')
}
