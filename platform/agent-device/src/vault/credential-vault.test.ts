import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { CredentialMetadata } from './credential-metadata.ts'
import { connectedModels } from './connected-models.ts'
import { type CredentialVault, openCredentialVault } from './credential-vault.ts'
import { createServerSecrets } from './server-secrets.ts'
import { testVaultRules } from './vault-rules.fixture.ts'

let folder = ''
let vault: CredentialVault

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'vault-'))
  vault = openCredentialVault(folder)
})

afterEach(() => {
  vault.close()
  rmSync(folder, { recursive: true })
})

testVaultRules(() => vault)

test('who names a replaced key for a model gets the latest, until it is revoked without another', () => {
  const refs = ['one', 'two', 'three'].map((secret) => {
    const { credentialRef, generation } = vault.stage({ secret })
    vault.activate(credentialRef, generation)
    return credentialRef
  })
  const [one, two, three] = refs as [string, string, string]
  const used = (credentialRef: string, purpose = 'inference') => vault.resolve({ credentialRef, purpose })
  vault.revoke(one, two)
  vault.revoke(two, three)
  const { value, leaseId } = used(one)
  expect(value).toBe('three')
  expect(() => used(one, 'validation')).toThrow(expect.objectContaining({ status: 'revoked' }))
  vault.reportResult({ leaseId, outcome: 'auth_rejected' })
  expect(() => used(one)).toThrow(expect.objectContaining({ status: 'invalid' }))

  expect(vault.hasKey(one)).toBe(true)
  vault.revoke(three, one)
  expect(() => used(two)).toThrow(expect.objectContaining({ status: 'revoked' }))
  vault.revoke(two)
  expect(vault.hasKey(one)).toBe(false)
  vault.activate(three, vault.stage({ credentialRef: three, secret: 'again' }).generation)
  expect(() => used(one)).toThrow(expect.objectContaining({ status: 'revoked' }))
})

test('the device learns what is connected, until it hears of other connections', () => {
  expect(vault.connections()).toBeNull()
  const defaultRoute = {
    route_kind: 'device_direct' as const,
    connection_id: 'custom:one',
    model_id: 'pen',
    provider: { base_url: 'https://models.example/v1', api_format: 'openai' },
    credential_ref: '',
    vision: true,
    context_window: 9000,
  }
  vault.keepConnections({ connectionIds: ['custom:one', 'builtin:acme'], defaultRoute })
  expect(connectedModels(vault.connections()!)).toMatchObject({
    connectionIds: ['custom:one', 'builtin:acme'],
    defaultRoute: { connectionId: 'custom:one', modelId: 'pen', vision: true, contextWindow: 9000 },
  })
  vault.keepConnections({ connectionIds: [], defaultRoute: null })
  expect(connectedModels(vault.connections()!)).toEqual({ connectionIds: [] })
})

test('two processes share a vault, and its files hold no key', () => {
  const { credentialRef } = vault.stage({ secret: 'sk-marked-key' })
  const other = openCredentialVault(folder)
  expect(other.resolve({ credentialRef, purpose: 'validation' }).value).toBe('sk-marked-key')
  expect(other.probe()).toEqual(vault.probe())
  other.close()
  const files = readdirSync(folder).map((name) => readFileSync(path.join(folder, name), 'latin1'))
  expect(files.length).toBeGreaterThan(1)
  for (const content of files) expect(content).not.toContain('marked-key')
})

test.each([
  ['vault.key', null],
  ['vault.key', 'torn'],
  ['vault.db', 'torn'.repeat(1000)],
])('after %s has become %j, keys must be entered again, and can be', (name, content) => {
  const { credentialRef } = vault.stage({ secret: 'lost' })
  vault.close()
  const file = path.join(folder, name)
  if (content === null) rmSync(file)
  else writeFileSync(file, content)

  vault = openCredentialVault(folder)
  expect(() => vault.resolve({ credentialRef, purpose: 'validation' })).toThrow(
    expect.objectContaining({ code: 'MODEL_CREDENTIAL_REQUIRED' }),
  )
  vault.stage({ credentialRef, secret: 'again' })
  expect(vault.resolve({ credentialRef, purpose: 'validation' }).value).toBe('again')
  const kept = readdirSync(folder).filter((each) => each.startsWith(`${name}.damaged-`) && each.endsWith('Z'))
  expect(kept.map((each) => readFileSync(path.join(folder, each), 'utf8'))).toEqual(content === null ? [] : [content])
})

test('whoever has the vault open goes on with the one that another process has put in its place', () => {
  const secrets = createServerSecrets(folder)
  secrets.put('a', 'first')
  vault.close()
  writeFileSync(path.join(folder, 'vault.db'), 'torn'.repeat(1000))
  vault = openCredentialVault(folder)
  secrets.put('b', 'second')
  secrets.close()
  expect(createServerSecrets(folder).get('b')).toBe('second')
})

test('an import happens once, and never over a later change', () => {
  const credentialRef = 'quillstead-secure://model-credentials/old'
  const legacy: CredentialMetadata = {
    credentialRef,
    configured: true,
    status: 'active',
    generation: 7,
    secretKind: 'api_key',
    createdAtMs: 1,
    updatedAtMs: 2,
    revokedAtMs: null,
  }
  expect(vault.importStatus(credentialRef, 7)).toBe(false)
  vault.importLegacy(legacy, 'old')
  expect(vault.importStatus(credentialRef, 7)).toBe(true)
  expect(vault.status(credentialRef)).toEqual(legacy)
  expect(vault.stage({ credentialRef, secret: 'new' }).generation).toBe(8)
  vault.importLegacy(legacy, 'old')
  expect(vault.resolve({ credentialRef, purpose: 'validation' }).value).toBe('new')
  vault.revoke(credentialRef)
  expect(vault.importStatus(credentialRef, 7)).toBe(true)
})
