import type { ModuleLoader, ModuleObject } from '../contracts/loaders.ts'
import { MEMORY_GROWTH } from '../contracts/module-memory.ts'

/** What a build of the module may ask for. It gets none of it but more memory. */
const IMPORTS: Readonly<Record<string, readonly string[]>> = {
  env: [MEMORY_GROWTH, '_abort_js', '_tzset_js', 'exit'],
  wasi_snapshot_preview1: ['fd_close', 'fd_write', 'fd_seek', 'environ_sizes_get', 'environ_get'],
}

/** Brings the module to life without any access to its surroundings. */
export function openRasterModule(load: ModuleLoader, compiled: WebAssembly.Module): Promise<ModuleObject> {
  const wanted = WebAssembly.Module.imports(compiled)
  const isKnown = wanted.every(({ module, name, kind }) => kind === 'function' && IMPORTS[module]?.includes(name))
  if (!isKnown) throw new Error('Unexpected raster component import')

  return load(compiled, (offered) => {
    /** Known as soon as the module stands, which may ask for its surroundings before. */
    const own: { memory?: WebAssembly.Memory } = {}
    const imports: WebAssembly.Imports = {}
    for (const { module, name } of wanted) {
      const namespace = offered[module]
      if (!namespace) throw new Error('Missing raster import namespace')
      const given = (imports[module] ??= {})
      if (name === MEMORY_GROWTH) given[name] = namespace[name]!
      else if (name === 'environ_get') given[name] = () => 0
      else if (name === 'environ_sizes_get') {
        given[name] = (count: number, byteLength: number) => writeZeros(own.memory, count, byteLength)
      } else {
        given[name] = () => {
          throw new Error(`Raster component trap or ambient access denied: ${name}`)
        }
      }
    }
    const instance = new WebAssembly.Instance(compiled, imports)
    const memory = instance.exports.memory
    if (!(memory instanceof WebAssembly.Memory)) throw new Error('Missing raster memory')
    own.memory = memory
    return instance
  })
}

/** There are no variables, and they take no room. */
function writeZeros(memory: WebAssembly.Memory | undefined, ...pointers: number[]): 0 {
  if (!memory) throw new Error('Raster memory unavailable')
  const view = new DataView(memory.buffer)
  for (const pointer of pointers) {
    const isPlace = Number.isInteger(pointer) && pointer >= 0 && pointer % 4 === 0 && pointer + 4 <= view.byteLength
    if (!isPlace) throw new Error('Invalid environment output pointer')
    view.setUint32(pointer, 0, true)
  }
  return 0
}
