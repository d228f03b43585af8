/*
 * Refuses a compiled module that imports anything but three file functions and memory growth, then
 * instantiates it with those file functions replaced by one that throws.
 */
import type { ModuleLoader, ModuleObject } from '../contracts/loaders.ts'
import { MEMORY_GROWTH } from '../contracts/module-memory.ts'

const FILES = 'wasi_snapshot_preview1'
const FILE_FUNCTIONS = ['fd_close', 'fd_write', 'fd_seek']

/** Brings the module to life without any files. */
export function openTextModule(load: ModuleLoader, compiled: WebAssembly.Module): Promise<ModuleObject> {
  const isKnown = WebAssembly.Module.imports(compiled).every(
    ({ module, name, kind }) =>
      kind === 'function' &&
      (module === FILES ? FILE_FUNCTIONS.includes(name) : module === 'env' && name === MEMORY_GROWTH),
  )
  if (!isKnown) throw new Error('Unexpected shaping component import')
  return load(compiled, (offered) => {
    // A copy, so the loader's own import object keeps its functions. Only names that the loader
    // offers are replaced.
    const files = { ...offered[FILES] }
    for (const name of FILE_FUNCTIONS) if (name in files) files[name] = denyFiles
    return new WebAssembly.Instance(compiled, { ...offered, ...(offered[FILES] && { [FILES]: files }) })
  })
}

function denyFiles(): never {
  throw new Error('Shaping component I/O denied')
}
