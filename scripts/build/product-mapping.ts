import { createHash } from 'node:crypto'
import path from 'node:path'
import type { Plugin } from 'rolldown'
import { ROOT } from '../setup/own-node.mjs'

const NAME = 'product-protobuf-mapping.generated'

/** The module that makes product records of the agent runtime's replies. It only hands on what its units offer. */
export const PRODUCT_MAPPING = { [NAME]: path.join(ROOT, 'packages/agent-runtime-product-client/src/shell.ts') }

/** A unit takes in all that its files need, but for what an earlier one has. The last one is the mapping itself. */
const UNITS = {
  'protocol-bindings': /^packages\/agent-protocol\//,
  'protocol-scalars': /\/(scalars|product-record)\.ts$/,
  'conversation-catalog': /\/conversation-catalog\.ts$/,
  resources: /\/resources\.ts$/,
  'file-query-validation': /\/file-query-validation\.ts$/,
  'file-content-descriptor': /\/file-content-descriptor\.ts$/,
  'file-query-wire': /\/file-query-wire\.ts$/,
  'project-tasks': /\/project-tasks\.ts$/,
  'product-mapping': /^packages\/agent-runtime-product-client\/src\/(?!shell\.ts)/,
}

/** What puts each unit into a file of its own. */
export const PRODUCT_MAPPING_GROUPS = [
  // The shell uses these from its start on, and shall not load a whole unit for them.
  groupFiles('shared-types', /^packages\/types\//),
  groupFiles('protobuf', /^node_modules\/@bufbuild\//),
  ...Object.entries(UNITS).map(([name, files]) => groupFiles(name, files)),
]

function groupFiles(name: string, files: RegExp) {
  return { name, test: (file: string) => files.test(path.relative(ROOT, file).replaceAll(path.sep, '/')) }
}

/** Heads the module with a record of its build: what went in, what came out, and in which files it lies. */
export const productMappingInventory: Plugin = {
  name: 'product-mapping-inventory',
  generateBundle(_options, bundle) {
    const chunks = new Map(Object.values(bundle).flatMap((file) => (file.type === 'chunk' ? [[file.name, file]] : [])))
    const entry = chunks.get(NAME)
    if (!entry) return
    const units = Object.keys(UNITS).map((name) => chunks.get(name)!)
    const sources = units.flatMap((unit) => unit.moduleIds).map((id) => this.getModuleInfo(id)?.code ?? '')
    const inventory = {
      format: 1,
      inputs: sha256(sources),
      outputs: sha256(units.map((unit) => unit.code)),
      entry: units.at(-1)!.fileName,
      units: units.map((unit) => unit.fileName),
    }
    entry.code = `// ${JSON.stringify(inventory)}\n${entry.code}`
  },
}

function sha256(texts: string[]): string {
  const hash = createHash('sha256')
  for (const text of texts) hash.update(text)
  return hash.digest('hex')
}
