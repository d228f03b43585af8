/** Comes first in processes that load the sources by Node alone. */
import { enableCompileCache } from 'node:module'
import path from 'node:path'
import { ROOT } from '../setup/own-node.mjs'
import { loadSourcesAsBundled } from './source-loading.mjs'

enableCompileCache(path.join(ROOT, 'node_modules/.cache/tests/compiled'))
loadSourcesAsBundled()
