/*
 * Tests the encryption of secrets with a key that lies in a file or in a keyring. Each `open`
 * builds a new storage over the same key file, which acts as a restart: only the file and the
 * keyring carry anything over. `noKeyring` throws on each call, which sends a new key into the
 * file, while the memory keyring keeps its secrets in an array.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createSystemKeyring, type Keyring } from './keyring.ts'
import type { RunNow } from './run-now.ts'
import { createSecureStorage } from './secure-storage.ts'

let folder = ''
let keyFile = ''
const log = vi.fn<(message: string) => void>()

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'secure-storage-'))
  // The folder "new" doesn't exist yet, so making the first key has to create it too.
  keyFile = join(folder, 'new', 'storage-key.json')
  log.mockClear()
})

afterEach(() => rmSync(folder, { recursive: true }))

const noKeyring: Keyring = {
  keep: () => {
    throw new Error('no keyring')
  },
  recall: () => {
    throw new Error('no keyring')
  },
}

function createMemoryKeyring(): Keyring & { secrets: string[] } {
  const secrets: string[] = []
  return {
    secrets,
    // The reference is the secret's index: the first push returns 1, so it gets "0".
    keep: (secret) => String(secrets.push(secret) - 1),
    recall: (reference) => secrets[Number(reference)] ?? '',
  }
}

const open = (keyring: Keyring) => createSecureStorage({ keyFile: () => keyFile, keyring, log })

test.each([
  ['a key file', noKeyring, /the file/],
  ['the keyring', createMemoryKeyring(), /keyring/],
])('what was encrypted with a key from %s is read after a restart', (_, keyring, line) => {
  const bytes = open(keyring).encryptString('秘密 token')
  expect(Buffer.from(bytes).toString('latin1')).not.toContain('token')
  expect(open(keyring).decryptString(bytes)).toBe('秘密 token')
  // Encrypting the same text twice must give different bytes, or equal secrets could be
  // recognised.
  expect(open(keyring).encryptString('秘密 token')).not.toEqual(bytes)
  expect(log).toHaveBeenCalledWith(expect.stringMatching(line))
})

test('a key in the keyring is nowhere on the disk', () => {
  const keyring = createMemoryKeyring()
  open(keyring).encryptString('x')
  expect(readFileSync(keyFile, 'utf8')).not.toContain(keyring.secrets[0])
})

test.skipIf(process.platform === 'win32')('only its owner may read the key file, whatever somebody made of it', () => {
  const bytes = open(noKeyring).encryptString('x')
  expect(statSync(keyFile).mode & 0o777).toBe(0o600)
  // 0o644 & 0o077 leaves 0o044, so the next reading sets the mode back to 0o600.
  chmodSync(keyFile, 0o644)
  expect(open(noKeyring).decryptString(bytes)).toBe('x')
  expect(statSync(keyFile).mode & 0o777).toBe(0o600)
})

test('another key reads nothing', () => {
  const bytes = open(noKeyring).encryptString('x')
  // With the file gone, the next storage makes a new key.
  rmSync(keyFile)
  expect(() => open(noKeyring).decryptString(bytes)).toThrow('unable to authenticate data')
})

test('a locked keyring or a damaged key file never leads to a new key', () => {
  const keyring = createMemoryKeyring()
  const bytes = open(keyring).encryptString('x')
  const recall = vi.fn(noKeyring.recall)
  // The key file holds a reference, so the failing `recall` must surface and not lead to
  // `createKey`.
  const locked = open({ ...noKeyring, recall })
  expect(locked.isEncryptionAvailable()).toBe(false)
  expect(() => locked.encryptString('y')).toThrow('no keyring')
  // Two uses but one question: the first error is kept for 30 seconds and thrown again.
  expect(recall).toHaveBeenCalledOnce()
  expect(open(keyring).decryptString(bytes)).toBe('x')

  // This is valid JSON with a `key`, so it gets past `readKeyFile` and is refused only when the
  // key is loaded.
  writeFileSync(keyFile, '{"key":"c2hvcnQ="}')
  expect(open(keyring).isEncryptionAvailable()).toBe(false)
  expect(readFileSync(keyFile, 'utf8')).toBe('{"key":"c2hvcnQ="}')
})

test('changed bytes are refused', () => {
  const storage = open(noKeyring)
  const bytes = storage.encryptString('x'.repeat(50))
  // Flips the lowest bit of one byte at a time, from the first byte to the last; which of the two
  // messages comes depends on the place.
  for (const index of [0, 5, 20, bytes.length - 1]) {
    const changed = bytes.slice()
    changed.set([(changed.at(index) ?? 0) ^ 1], index)
    expect(() => storage.decryptString(changed)).toThrow(/no encrypted text|unable to authenticate data/)
  }
  expect(() => storage.decryptString(new Uint8Array())).toThrow('no encrypted text')
})

// Other programs can often see the arguments of a running one, so the key has to go in as input,
// the third parameter of `run`.
test.each(['linux', 'darwin', 'win32'] as const)('on %s the key is never an argument of a program', (platform) => {
  const run = vi.fn<RunNow>(() => '')
  createSystemKeyring(platform, run).keep('c2VjcmV0')
  expect(run).toHaveBeenCalledOnce()
  expect(run.mock.calls[0]?.[1].join(' ')).not.toContain('c2VjcmV0')
  expect(run.mock.calls[0]?.[2]).toContain('c2VjcmV0')
})
