import '../kit/base.css'
import { startOverlayWindow } from './overlay-window.ts'
import { createPageStartupContext } from './page-context.ts'
import { startMainWindowPage } from './page-startup.ts'

// The address says which page this window shows, before anything else is set up.
const windowKind = new URLSearchParams(location.search).get('window') ?? 'main'
const starts: Record<string, () => Promise<unknown>> = {
  main: () => startMainWindowPage(createPageStartupContext()),
  'computer-use-overlay': startOverlayWindow,
}
const start = starts[windowKind]
if (!start) throw new Error(`Unknown window kind: ${windowKind}`)

// Not awaited: the screens share this file's code, and would wait in turn until it is done. Nor called from here: for a
// stack trace that leads into this file's own code the engine would parse all of it again.
queueMicrotask(() => {
  start().catch((error: unknown) => reportError(error))
})
