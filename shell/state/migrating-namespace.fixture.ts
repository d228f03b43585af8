/*
 * Runs the namespace migration on the folders given as arguments, after printing `begun`.
 */
import { migrateLegacyTavelNamespace } from './quillstead-namespace-migration.ts'

const [userDataRoot = '', ...legacyUserDataRoots] = process.argv.slice(2)
console.log('begun')
await migrateLegacyTavelNamespace({
  runtimeEnv: { userDataRoot, legacyUserDataRoots },
  logger: { info: () => {}, warn: () => {} },
})
