import { createHash } from 'node:crypto'
import path from 'node:path'
import type { OutputChunk, Plugin } from 'rolldown'
import { ROOT } from '../setup/own-node.mjs'

const NAME = 'product-protobuf-mapping.generated'
const SOURCES = 'packages/agent-runtime-product-client/src'

/** The module that makes product records of the agent runtime's replies. It only hands on what its units offer. */
export const PRODUCT_MAPPING = { [NAME]: path.join(ROOT, SOURCES, 'shell.ts') }

/** A unit takes in all that its files need, but for what an earlier one has. The last one is the mapping itself. */
const UNITS = {
  'protocol-bindings': /^packages\/agent-protocol\//,
  'protocol-scalars': sourceFiles('scalars|product-record'),
  'conversation-catalog': sourceFiles('conversation-catalog'),
  resources: sourceFiles('resources'),
  'file-query-validation': sourceFiles('file-query-validation'),
  'file-content-descriptor': sourceFiles('file-content-descriptor'),
  'file-query-wire': sourceFiles('file-query-wire'),
  'project-tasks': sourceFiles('project-tasks'),
  'product-mapping': sourceFiles('(?!shell).*'),
}

/** What puts each unit into a file of its own. */
export const PRODUCT_MAPPING_GROUPS = [
  // The shell uses these from its start on, and shall not load a whole unit for them.
  groupFiles('shared-types', /^packages\/types\/src\/(?!window-host)/),
  groupFiles('uuid', /^node_modules\/uuid\//),
  groupFiles('protobuf', /^node_modules\/@bufbuild\//),
  ...Object.entries(UNITS).map(([name, files]) => groupFiles(name, files)),
]

function sourceFiles(names: string): RegExp {
  return new RegExp(`^${SOURCES}/(${names})\\.ts$`)
}

function groupFiles(name: string, files: RegExp) {
  return { name, test: (file: string) => isAmong(files, file) }
}

function isAmong(files: RegExp, file: string): boolean {
  return files.test(path.relative(ROOT, file).replaceAll(path.sep, '/'))
}

/** Heads the module with a record of its build: what went in, what came out, and in which files it lies. */
export const productMappingInventory: Plugin = {
  name: 'product-mapping-inventory',
  generateBundle(_options, bundle) {
    const chunks = Object.values(bundle).filter((file) => file.type === 'chunk')
    const entry = chunks.find(({ name }) => name === NAME)
    if (!entry) return
    // Files of the shell that are loaded on demand may give their chunks the same names.
    const units = Object.entries(UNITS).map(([unit, files]) => {
      const holdsUnit = (chunk: OutputChunk) => chunk.moduleIds.some((id) => isAmong(files, id))
      return chunks.find((chunk) => chunk.name === unit && holdsUnit(chunk))!
    })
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
