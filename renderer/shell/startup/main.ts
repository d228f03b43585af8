import '../kit/base.css'
import { createPageStartupContext } from './page-context.ts'
import { startMainWindowPage } from './page-startup.ts'

// The address says which page this window shows, before anything else is set up.
const windowKind = new URLSearchParams(location.search).get('window') ?? 'main'
if (windowKind !== 'main') throw new Error(`Unknown window kind: ${windowKind}`)

await startMainWindowPage(createPageStartupContext())
