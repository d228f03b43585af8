import { fileURLToPath } from 'node:url'

/** For browsers these packages have a variant that asks the document, which workers don't have. */
const ASKING_THE_DOCUMENT = ['decode-named-character-reference']

/** Their other variants, which run in pages too. */
export const WORKER_SAFE_MODULES: Record<string, string> = Object.fromEntries(
  ASKING_THE_DOCUMENT.map((name) => [name, fileURLToPath(import.meta.resolve(name))]),
)
