/** Comes first in processes of end-to-end tests: whatever they load was compiled by those before them. */
import { enableCompileCache } from 'node:module'
import path from 'node:path'
import { ROOT } from '../setup/own-node.mjs'

enableCompileCache(path.join(ROOT, 'node_modules/.cache/tests/compiled'))
