/*
 * Keeps settings in a map that belongs to one created state, and reports that there was nothing to
 * import or migrate. Values pass through JSON on the way in and out. Opening the state database is
 * refused, though prewarming it succeeds without doing anything.
 */
import { capabilityUnavailable } from '@quillstead/native-device-host/errors'
import type { QuillsteadRuntimeEnvironment } from '../../environment/runtime-environment.ts'

export interface DesktopLocalState {
  readAppLocalKv(key: string, fallback: unknown): Promise<unknown>
  writeAppLocalKv(key: string, value: unknown): Promise<unknown>
  readLegacyDocument(name: string, fallback: unknown): Promise<unknown>
}

interface Surroundings {
  logger: Pick<Console, 'info' | 'warn'>
  runtimeEnv: QuillsteadRuntimeEnvironment
}

/** Settings last as long as the process. */
export async function createPreparedDesktopLocalState(
  _surroundings: Surroundings,
): Promise<{ localState: DesktopLocalState; prepared: object }> {
  const values = new Map<string, string>()
  const localState: DesktopLocalState = {
    async readAppLocalKv(key, fallback) {
      const stored = values.get(key)
      // Parsing anew gives each reader its own copy. A stored null comes back as null; the
      // fallback is only for keys without a stored text.
      return stored === undefined ? fallback : JSON.parse(stored)
    },
    async writeAppLocalKv(key, value) {
      // JSON.stringify turns undefined into undefined, so writing it makes later reads give their
      // fallback. A value it cannot write, such as a BigInt, rejects before the earlier entry is
      // replaced.
      values.set(key, JSON.stringify(value))
      return value
    },
    readLegacyDocument: async (_name, fallback) => fallback,
  }
  return { localState, prepared: { imported: 0, skipped: [], backupPath: '' } }
}

export async function prewarmQuillsteadStateDb(): Promise<void> {}

export function createQuillsteadStateDbAccess(): never {
  throw capabilityUnavailable('The state database')
}

/** Leaves what earlier releases stored where it is, and writes no receipt, so that it can still be taken over. */
export async function migrateLegacyTavelNamespace(_surroundings: Surroundings): Promise<{ migrated: boolean }> {
  return { migrated: false }
}
