/** What every store behind the desktop local state offers. Names come trimmed and are never empty. */
import type { AppLocalKv } from '@quillstead/desktop-host-storage/app-local-kv'

export interface LocalStateBackend extends AppLocalKv {
  backendName: string
  readSecureProfileEnv(profileId: string): Promise<ProfileEnv>
  replaceSecureProfileEnv(profileId: string, values: ProfileEnv): Promise<ProfileEnv>
  readLegacyDocument(name: string, fallback: unknown): Promise<unknown>
  /** A document that is already there wins over an imported one of its name. */
  importLegacyDocuments(
    documents: readonly LegacyDocument[],
    times: { importedAt: string; retainedUntil: string },
  ): Promise<{ imported: number }>
}

/** Encrypted values by the name of their environment variable. */
export type ProfileEnv = Record<string, string>

export interface LegacyDocument {
  name: string
  source: 'legacy-sqlite' | 'legacy-file'
  updatedAtMs?: number
  value: unknown
}

/** Blank names and values are no entries. */
export function profileEnvEntries(values: ProfileEnv): [name: string, value: string][] {
  return Object.entries(values)
    .map(([name, value]): [string, string] => [name.trim(), String(value ?? '').trim()])
    .filter(([name, value]) => name && value)
}
