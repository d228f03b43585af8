/** Takes over the documents of an earlier release, then replaces a profile for ever with values that all agree. */
import { createDesktopLocalState } from './desktop-local-state.ts'

const [rootDir = ''] = process.argv.slice(2)
const logger = { warn: console.error }
console.info = () => {}

const localState = createDesktopLocalState({ getRootDir: () => rootDir, logger })
console.log('begun')
await localState.prepare()
for (let version = Date.now(); ; version += 1) {
  const names = Array.from({ length: 1 + (version % 20) }, (_name, index) => `NAME_${index}`)
  const values = Object.fromEntries(names.map((name) => [name, `${version}/${names.length}`]))
  await localState.replaceSecureProfileEnv('profile', values)
}
