import '../kit/base.css'
import { createPageStartupContext } from './page-context.ts'
import { startMainWindowPage } from './page-startup.ts'

// The address says which page this window shows, before anything else is set up.
const windowKind = new URLSearchParams(location.search).get('window') ?? 'main'
if (windowKind !== 'main') throw new Error(`Unknown window kind: ${windowKind}`)

// Not awaited: the screens share this file's code, and would wait in turn until it is done. Nor called from here: for a
// stack trace that leads into this file's own code the engine would parse all of it again.
queueMicrotask(() => {
  startMainWindowPage(createPageStartupContext()).catch((error: unknown) => reportError(error))
})
