import type { ModuleLoader } from '@quillstead/quilloffice/contracts/loaders'
import { moduleObject } from '../module-object.ts'

/** The module wants nothing from outside. */
export const loadRaster: ModuleLoader = async (_compiled, instantiate) => moduleObject(instantiate({}))
