import type { PageState } from './wire.ts'

export function readPageState(): PageState {
  return {
    focused: document.hasFocus(),
    visible: document.visibilityState === 'visible',
    outer: { x: screenX, y: screenY, width: outerWidth, height: outerHeight },
    inner: { width: innerWidth, height: innerHeight },
  }
}

export function watchPageState(report: (state: PageState) => void): void {
  let told = ''
  const look = () => {
    const state = readPageState()
    const text = JSON.stringify(state)
    if (text !== told) report(state)
    told = text
  }
  for (const event of ['focus', 'blur', 'resize', 'load']) window.addEventListener(event, look)
  document.addEventListener('visibilitychange', look)
  // No event tells that a window was moved, but the pointer is seldom far when it is.
  document.addEventListener('pointerover', look, { capture: true, passive: true })
}
