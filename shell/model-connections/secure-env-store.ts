/*
 * Keeps the secret environment values of each profile encrypted in a repository that is passed in,
 * and decrypts them on reading. Reads and changes first wait for a single import of the older
 * document, and changes of one profile then run one after another, because each rewrites the whole
 * profile. Taking secrets out of a text ends in the same change path, so it follows the same
 * rules.
 */
import { createTurns, type TakeTurn } from '@quillstead/desktop-host-storage/turns'
import { isJsonObject } from '@quillstead/types/json-object'
import { nowIso } from '../environment/shared-helpers.ts'
import { HIDDEN_MARKER, replaceSecrets, SECURE_ENV_PLACEHOLDER } from './env-content.ts'
import { decryptFromStorage, encryptForStorage, type StoreCryptography } from './stored-ciphertext.ts'

/** The secret environment values of agent profiles. A blank profile id means the usual profile. */
export interface SecureEnvStore {
  /** Without the values that can't be decrypted at the moment. */
  getProfileEnv(profileId: string): Promise<ProfileEnv>
  /** An empty value removes its key. Answers all values of the profile. */
  setProfileValues(profileId: string, values: Readonly<Record<string, unknown>>): Promise<ProfileEnv>
  /** Takes the secrets out of a ".env" text. */
  migrateEnvContent(profileId: string, content: string): Promise<{ content: string; migratedKeys: string[] }>
}

/** By the name of the variable. */
type ProfileEnv = Record<string, string>

export interface SecureEnvStoreOptions extends StoreCryptography {
  readProfileEncryptedEnv(profileId: string): Promise<ProfileEnv>
  /**
   * Replaces the whole profile, so callers must pass the entries they didn't change as well.
   */
  replaceProfileEncryptedEnv(profileId: string, values: ProfileEnv): Promise<unknown>
  /**
   * Without this pair the import can't be remembered, and each new store runs it again.
   */
  readAppLocalKv?(key: string): Promise<unknown>
  writeAppLocalKv?(key: string, value: unknown): Promise<unknown>
  /** The document in which earlier versions kept all profiles. */
  readLegacySecureEnvStore?(fallback: unknown): Promise<unknown>
}

const USUAL_PROFILE = 'agent-default'
const MIGRATION_MARK = 'secure-env.migrated-from-legacy-document'
const LEGACY_SOURCE = 'quillstead-secure-profile-env'

export function createSecureEnvStore({
  readProfileEncryptedEnv,
  replaceProfileEncryptedEnv,
  readAppLocalKv,
  writeAppLocalKv,
  readLegacySecureEnvStore,
  ...cryptography
}: SecureEnvStoreOptions): SecureEnvStore {
  if (!readProfileEncryptedEnv || !replaceProfileEncryptedEnv) {
    throw new TypeError('secure env store requires secure profile env repository access')
  }
  if (!cryptography.encryptString || !cryptography.decryptString) {
    throw new TypeError('secure env store requires encrypt/decrypt functions')
  }
  // One queue for each profile, kept as long as the store, so changes of different profiles don't
  // wait for one another.
  const turns = new Map<string, TakeTurn>()
  let legacyImport: Promise<void> | undefined

  return {
    async getProfileEnv(profileId) {
      await importLegacyOnce()
      return decryptedEnv(profileOf(profileId))
    },
    setProfileValues,
    async migrateEnvContent(profileId, content) {
      const secrets = new Map<string, string>()
      const migrated = replaceSecrets(content, ({ name, value }) => {
        // Empty values and the two markers are not secrets; storing a marker would overwrite the
        // real value. When a name occurs twice, the later value wins.
        if (value && value !== SECURE_ENV_PLACEHOLDER && value !== HIDDEN_MARKER) secrets.set(name, value)
        return SECURE_ENV_PLACEHOLDER
      })
      // Storing comes before answering: if encryption fails, the caller gets an error and not a
      // text whose secrets are kept nowhere.
      if (secrets.size > 0) await setProfileValues(profileId, Object.fromEntries(secrets))
      return { content: migrated, migratedKeys: [...secrets.keys()].toSorted(byCodeUnit) }
    },
  }

  async function setProfileValues(profileId: string, values: Readonly<Record<string, unknown>>): Promise<ProfileEnv> {
    await importLegacyOnce()
    const profile = profileOf(profileId)
    return inTurn(profile, async () => {
      // Values that can't be decrypted now may be later, so all others stay as they are stored.
      const stored = new Map(Object.entries(await readProfileEncryptedEnv(profile)))
      for (const [name, given] of Object.entries(values)) {
        const key = name.trim()
        // Only null and undefined become empty and so remove the key; 0 is stored as '0' and false
        // as 'false'. Values are not trimmed, unlike names.
        const value = String(given ?? '')
        if (!value) stored.delete(key)
        else if (key) stored.set(key, encryptForStorage(value, cryptography))
      }
      // Written once, after all values are encrypted. An error in the loop leaves the stored
      // profile as it was.
      await replaceProfileEncryptedEnv(profile, Object.fromEntries(stored))
      // Still within the turn, so the answer can't yet contain the next change made through this
      // store.
      return decryptedEnv(profile)
    })
  }

  async function decryptedEnv(profile: string): Promise<ProfileEnv> {
    const stored = Object.entries(await readProfileEncryptedEnv(profile))
    return Object.fromEntries(stored.flatMap(([key, encrypted]) => decryptedEntry(key, encrypted)))
  }

  function decryptedEntry(key: string, encrypted: string): [key: string, value: string][] {
    try {
      // An empty stored text is passed on as it is, without decryption.
      return [[key, encrypted && decryptFromStorage(encrypted, cryptography)]]
    } catch {
      // No entry instead of an error, so one unreadable value doesn't hide the others. The stored
      // text isn't touched.
      return []
    }
  }

  /** Changes of one profile follow one another, or the last would take back the others. */
  function inTurn<Result>(profile: string, work: () => Promise<Result>): Promise<Result> {
    const takeTurn = turns.get(profile) ?? createTurns()
    turns.set(profile, takeTurn)
    return takeTurn(work)
  }

  function importLegacyOnce(): Promise<void> {
    // The promise is kept before anything is awaited, so calls that arrive together share one
    // import.
    legacyImport ??= importLegacy()
    return legacyImport
  }

  async function importLegacy(): Promise<void> {
    if (await readAppLocalKv?.(MIGRATION_MARK)) return
    // Stored values are spread over the old ones, so a current KEY beats an old KEY, while an old
    // TOKEN without a counterpart is added.
    for (const [profileId, values] of Object.entries(await legacyProfiles())) {
      const profile = profileOf(profileId)
      const legacy = isJsonObject(values) ? (values as ProfileEnv) : {}
      // They are encrypted already.
      await replaceProfileEncryptedEnv(profile, { ...legacy, ...(await readProfileEncryptedEnv(profile)) })
    }
    // Set only after the last profile. An import that was interrupted runs again, and profiles
    // already merged come out the same, since stored values win.
    await writeAppLocalKv?.(MIGRATION_MARK, { migratedAt: nowIso(), source: LEGACY_SOURCE })
  }

  async function legacyProfiles(): Promise<object> {
    // Without a reader, or with a document of another shape, there are no profiles to import; the
    // mark is set all the same.
    const document = await readLegacySecureEnvStore?.({ version: 1, profiles: {} })
    return isJsonObject(document) && isJsonObject(document.profiles) ? document.profiles : {}
  }
}

function profileOf(profileId: string): string {
  // '  ' becomes 'agent-default' and ' work ' becomes 'work'. Reads, changes and the import all
  // pass through here, so they agree on the key.
  return profileId.trim() || USUAL_PROFILE
}

function byCodeUnit(a: string, b: string): number {
  // Never answers 0, which is enough for the distinct keys of a map. The order doesn't depend on
  // the locale: 'B' comes before 'a'.
  return a < b ? -1 : 1
}
