/*
 * The tests run the store and the env text functions against a desktop state in a new temporary
 * folder, so what is stored can be read back past the store. Encryption comes from a fixture whose
 * stored form is plain base64. Several stores opened within one test share that state but no
 * memory, which shows what survives from one store to the next.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { createDesktopLocalState, type DesktopLocalState } from '../state/desktop-local-state.ts'
import { isSensitiveEnvKey, parseEnvContent, redactEnvContent } from './env-content.ts'
import { PLAIN_CRYPTOGRAPHY, temporaryFolder } from './legacy-vault.fixture.ts'
import { createSecureEnvStore, type SecureEnvStoreOptions } from './secure-env-store.ts'

let state: DesktopLocalState

beforeEach(async () => {
  vi.spyOn(console, 'info').mockReturnValue()
  const folder = await temporaryFolder()
  state = createDesktopLocalState({ getRootDir: () => folder })
})

function openStore(options: Partial<SecureEnvStoreOptions> = {}) {
  // Overrides are spread last, so a test can replace a single function and keep the rest tied to
  // the state.
  return createSecureEnvStore({
    readProfileEncryptedEnv: state.readSecureProfileEnv,
    replaceProfileEncryptedEnv: state.replaceSecureProfileEnv,
    readAppLocalKv: state.readAppLocalKv,
    writeAppLocalKv: state.writeAppLocalKv,
    ...PLAIN_CRYPTOGRAPHY,
    ...options,
  })
}

/**
 * Builds a value as the store would have kept it: 'old' becomes 'b2xk'. Tests use it to put
 * entries into the state without going through the store.
 */
const encrypted = (text: string) => Buffer.from(text).toString('base64')

// The word must stand alone or follow an underscore, in capitals: 'REPO_TOKEN' counts, while
// 'MONKEY' merely ends in the same letters. Surrounding spaces are ignored.
test.each([
  ['SEARCH_API_KEY', true],
  ['REPO_TOKEN', true],
  ['KEY', true],
  [' MY_CLIENT_SECRET ', true],
  ['MONKEY', false],
  ['TOKENS', false],
  ['api_key', false],
  ['', false],
])('whether %j names a secret: %j', (key, expected) => {
  expect(isSensitiveEnvKey(key)).toBe(expected)
})

test('a text is read by its last assignments, and shown without secrets', () => {
  // Mixes both line endings, a comment, a value that itself contains '=', and a name that an
  // ordinary property assignment would take for the prototype.
  const content = 'MODEL=a\r\n# TOKEN=no\r\n  REPO_TOKEN = no\n  REPO_TOKEN=a=b\nKEY=\nMODEL=b\n__proto__=c'
  // Comparing entries also checks the order: MODEL keeps its first place although its value comes
  // from the last line.
  expect(Object.entries(parseEnvContent(content))).toEqual([
    ['MODEL', 'b'],
    ['REPO_TOKEN', 'a=b'],
    ['KEY', ''],
    ['__proto__', 'c'],
  ])
  // KEY is in the text already, so the given 'z' adds no line. The two names the text lacks are
  // appended, each with the marker that suits its name.
  expect(redactEnvContent(content, { SERVICE_PASSWORD: 'x', lower: 'y', KEY: 'z' })).toBe(
    'MODEL=a\n# TOKEN=no\n  REPO_TOKEN = no\nREPO_TOKEN=<已隐藏>\nKEY=\nMODEL=b\n__proto__=c\n' +
      'SERVICE_PASSWORD=<已隐藏>\nlower=<secure-store>',
  )
})

test('secrets leave the text once', async () => {
  const store = openStore()
  // Both SEARCH_API_KEY lines lose their value, but only the last one, 'new', is stored. The blank
  // id leads to 'agent-default', which is read below.
  const first = await store.migrateEnvContent(' ', 'SEARCH_API_KEY=old\n# note\nA_TOKEN=t\nMODEL=m\nSEARCH_API_KEY=new')
  expect(first).toEqual({
    content: 'SEARCH_API_KEY=<secure-store>\n# note\nA_TOKEN=<secure-store>\nMODEL=m\nSEARCH_API_KEY=<secure-store>',
    migratedKeys: ['A_TOKEN', 'SEARCH_API_KEY'],
  })
  // A second pass meets placeholders only. If they counted as secrets, they would overwrite the
  // stored 't' and 'new'.
  expect(await store.migrateEnvContent('', first.content)).toEqual({ content: first.content, migratedKeys: [] })
  expect(await store.getProfileEnv('agent-default')).toEqual({ A_TOKEN: 't', SEARCH_API_KEY: 'new' })
})

test('changes at the same time all last, and keep what cannot be read', async () => {
  await state.replaceSecureProfileEnv('work', { LOCKED: encrypted('unreadable'), OLD: encrypted('old') })
  const store = openStore()
  // Both calls start before either has written, so without turns one would write back a profile
  // that lacks the other's values. They also cover a number, a blank name, a name with spaces, and
  // removal by '' and by null.
  await Promise.all([
    store.setProfileValues('work', { A: 1, '': 'x', OLD: '' }),
    store.setProfileValues('work', { ' B ': 'b', C: null }),
  ])
  expect(await store.getProfileEnv('work')).toEqual({ A: '1', B: 'b' })
  expect(await state.readSecureProfileEnv('work')).toHaveProperty('LOCKED', encrypted('unreadable'))
})

test('without secure storage nothing is written', async () => {
  const store = openStore({ encryptionAvailable: () => false })
  // Removing GONE needs no encryption, yet KEY fails before the profile is written, so the whole
  // change is dropped.
  await expect(store.setProfileValues('work', { GONE: '', KEY: 'x' })).rejects.toThrow('系统安全存储不可用')
  await expect(store.migrateEnvContent('work', 'KEY=x')).rejects.toThrow('系统安全存储不可用')
  expect(await state.readSecureProfileEnv('work')).toEqual({})
})

test('the values of earlier versions are taken over once, below those that are there', async () => {
  await state.replaceSecureProfileEnv('agent-default', { KEY: encrypted('current') })
  // The blank id is merged into 'agent-default', where the current KEY wins and only TOKEN is
  // added. The profile that is a text counts as empty.
  const readLegacySecureEnvStore = vi.fn(async () => ({
    version: 1,
    profiles: { '': { KEY: encrypted('legacy'), TOKEN: encrypted('legacy') }, broken: 'text' },
  }))
  expect(await openStore({ readLegacySecureEnvStore }).getProfileEnv('')).toEqual({ KEY: 'current', TOKEN: 'legacy' })
  // Reading the old document again would bring TOKEN back after this removal. Each store is new,
  // so only the mark kept in the state can prevent that.
  await openStore({ readLegacySecureEnvStore }).setProfileValues('', { TOKEN: '' })
  expect(await openStore({ readLegacySecureEnvStore }).getProfileEnv('')).toEqual({ KEY: 'current' })
  expect(readLegacySecureEnvStore).toHaveBeenCalledTimes(1)
})
