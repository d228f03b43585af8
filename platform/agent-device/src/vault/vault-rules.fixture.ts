/*
 * Holds any vault that the given factory opens to one set of rules, whether its answers come at
 * once or as promises. Each test opens a vault, moves a credential through its states and follows
 * it by status and generation, which every change of the secret or revocation raises. Refusals
 * during this life are compared by their code, malformed requests by a piece of their message. The
 * factory has to open an empty vault each time, since the tests count generations from the start.
 */
import { beforeEach, expect, test } from 'vitest'

/** What every vault of model keys offers, wherever it keeps them. Answers may come at once or later. */
export interface RuledVault {
  stage(request: { secret: string; credentialRef?: string; secretKind?: string }): Metadata
  reserve(request: { credentialRef?: string; secretKind?: string }): Metadata
  activate(credentialRef: string, generation: number): Metadata
  markInvalid(credentialRef: string, generation: number): Metadata
  status(credentialRef: string): Metadata
  list(): Promise<object[]> | object[]
  revoke(credentialRef: string): Metadata
  updateOAuth(request: { credentialRef: string; expectedGeneration: number; bundle: unknown }): Metadata
  resolve(request: ResolveRequest): Promise<Resolved> | Resolved
  reportResult(request: { leaseId: string; outcome: string }): Promise<object> | object
}

/**
 * Names only the reference, while the tests also compare status, generation and more. That works
 * because `toMatchObject` takes any expected fields and checks them at run time.
 */
type Metadata = Promise<{ credentialRef: string }> | { credentialRef: string }

interface ResolveRequest {
  credentialRef: string
  purpose: string
  expectedGeneration?: number
}

interface Resolved {
  value: string
  leaseId: string
}

const REF = 'quillstead-secure://model-credentials/cred_one'
const inference = { credentialRef: REF, purpose: 'inference' }
const validation = { credentialRef: REF, purpose: 'validation' }

/** The rules that callers rely on, whichever vault answers them. */
export function testVaultRules(openVault: () => Promise<RuledVault> | RuledVault): void {
  let vault: RuledVault

  beforeEach(async () => {
    vault = await openVault()
  })

  /** The code of the refusal. */
  async function refusal(act: () => unknown): Promise<unknown> {
    // The await stands inside the try, so a synchronous throw and a rejected promise end in the
    // same catch. An act that succeeds gives 'none', which matches no expected code.
    try {
      await act()
    } catch (error) {
      return (error as { code?: unknown }).code
    }
    return 'none'
  }

  test('a key serves its validation first, and inference once it is active', async () => {
    // An unknown reference is answered rather than refused, and counts as generation 0, so that
    // the first stage makes 1.
    expect(await vault.status(REF)).toMatchObject({ status: 'missing', configured: false, generation: 0 })
    // The spaces around the secret are dropped: '  key ' comes back as 'key'.
    const staged = await vault.stage({ credentialRef: REF, secret: '  key ' })
    expect(staged).toMatchObject({ credentialRef: REF, status: 'staged', configured: false, generation: 1 })
    expect(await vault.resolve(validation)).toMatchObject({ value: 'key', secretKind: 'api_key', generation: 1 })
    expect(await refusal(() => vault.resolve(inference))).toBe('MODEL_CREDENTIAL_PENDING')

    expect(await vault.activate(REF, 1)).toMatchObject({ status: 'active', configured: true, generation: 1 })
    expect(await vault.resolve({ ...inference, expectedGeneration: 1 })).toMatchObject({ value: 'key' })
    expect(await vault.list()).toMatchObject([{ credentialRef: REF, status: 'active' }])
    // Activation isn't repeatable: even the current generation is refused once it is active.
    expect(await refusal(() => vault.activate(REF, 1))).toBe('MODEL_CREDENTIAL_REVISION_CONFLICT')
    expect(await refusal(() => vault.resolve({ ...inference, expectedGeneration: 2 }))).toBe(
      'MODEL_CREDENTIAL_REVISION_CONFLICT',
    )
  })

  test('a new key takes the place of the old one, which can settle nothing any more', async () => {
    await vault.stage({ credentialRef: REF, secret: 'old' })
    // Staging over an existing key raises the generation from 1 to 2, so a late verdict on 1
    // conflicts instead of hitting the new key.
    expect(await vault.stage({ credentialRef: REF, secret: 'new' })).toMatchObject({ generation: 2, status: 'staged' })
    expect(await refusal(() => vault.markInvalid(REF, 1))).toBe('MODEL_CREDENTIAL_REVISION_CONFLICT')
    expect(await vault.markInvalid(REF, 2)).toMatchObject({ status: 'invalid', configured: false })
    expect(await refusal(() => vault.resolve(inference))).toBe('MODEL_CREDENTIAL_REQUIRED')
  })

  test('a refused key can be tested again, and works from the moment that it is taken', async () => {
    await vault.stage({ credentialRef: REF, secret: 'key' })
    await vault.markInvalid(REF, 1)
    // Validation still gets an invalid key. The accepted report on its lease then does the work of
    // `activate`, which is not called here.
    const { leaseId } = await vault.resolve(validation)
    await vault.reportResult({ leaseId, outcome: 'accepted' })
    expect(await vault.resolve(inference)).toMatchObject({ value: 'key' })
  })

  test('a revoked key is gone', async () => {
    // Revoking what was never there leaves no trace: the stage below still makes generation 1, and
    // the two revocations after it 2 and 3.
    expect(await vault.revoke(REF)).toMatchObject({ status: 'missing' })
    await vault.stage({ credentialRef: REF, secret: 'key' })
    expect(await vault.revoke(REF)).toMatchObject({ status: 'revoked', generation: 2 })
    expect(await vault.revoke(REF)).toMatchObject({ status: 'revoked', generation: 3 })
    expect(await refusal(() => vault.resolve(validation))).toBe('MODEL_CREDENTIAL_REVOKED')
    // The count goes on after a revocation, so a generation known from before can't fit the next
    // key.
    expect(await vault.stage({ credentialRef: REF, secret: 'next' })).toMatchObject({ generation: 4, status: 'staged' })
  })

  test('only the refusal of the key in use makes it invalid, and only once', async () => {
    await vault.stage({ credentialRef: REF, secret: 'old' })
    // This lease belongs to generation 1 and is reported only after generation 2 has become
    // active.
    const old = await vault.resolve(validation)
    await vault.stage({ credentialRef: REF, secret: 'new' })
    await vault.activate(REF, 2)
    // An unknown outcome must not use up the lease, as the next report on the same one still
    // counts.
    expect(await refusal(() => vault.reportResult({ leaseId: old.leaseId, outcome: 'lost' }))).toBe(
      'MODEL_CREDENTIAL_OUTCOME_INVALID',
    )
    expect(await vault.reportResult({ leaseId: old.leaseId, outcome: 'auth_rejected' })).toEqual({ reported: true })
    expect(await vault.status(REF)).toMatchObject({ status: 'active' })

    const { leaseId } = await vault.resolve(inference)
    expect(await vault.reportResult({ leaseId, outcome: 'auth_rejected' })).toEqual({ reported: true })
    // A lease settles once. A second report is no error, but it changes nothing, so 'accepted'
    // can't bring the key back.
    expect(await vault.reportResult({ leaseId, outcome: 'accepted' })).toEqual({ reported: false })
    expect(await vault.status(REF)).toMatchObject({ status: 'invalid' })
  })

  test('a bundle comes into its reserved place', async () => {
    expect(await vault.reserve({ credentialRef: REF })).toMatchObject({ secretKind: 'oauth_bundle', generation: 1 })
    expect(await refusal(() => vault.resolve(validation))).toBe('MODEL_CREDENTIAL_REQUIRED')
    // Used twice on purpose: generation 1 fits the reservation, but the first update makes it 2,
    // so the same request then conflicts.
    const update = { credentialRef: REF, expectedGeneration: 1, bundle: { access_token: 'token' } }
    expect(await vault.updateOAuth(update)).toMatchObject({ status: 'staged', generation: 2 })
    const { value } = await vault.resolve({ credentialRef: REF, purpose: 'oauth_refresh' })
    expect(value).toBe('{"access_token":"token"}')
    expect(await refusal(() => vault.updateOAuth(update))).toBe('MODEL_CREDENTIAL_REVISION_CONFLICT')

    // The limit is for the whole JSON text: 131072 less the 19 characters around the token leaves
    // 131053. That length is taken, one more is not.
    const longest = 128 * 1024 - '{"access_token":""}'.length
    const bundle = (length: number) => ({ access_token: 'x'.repeat(length) })
    const filled = (length: number) => ({ ...update, expectedGeneration: 2, bundle: bundle(length) })
    // The refused bundle must leave generation 2 as it was, because the next update expects it
    // again and makes 3.
    await expect(async () => vault.updateOAuth(filled(longest + 1))).rejects.toThrow('too large')
    expect(await vault.updateOAuth(filled(longest))).toMatchObject({ generation: 3 })
    await vault.revoke(REF)
    // The revocation has made generation 4, so the number fits and the refusal can only come from
    // the revocation.
    const late = { ...update, expectedGeneration: 4 }
    expect(await refusal(() => vault.updateOAuth(late))).toBe('MODEL_CREDENTIAL_REVOKED')
  })

  // The rows hold functions because the table is built before `beforeEach` has set `vault`. They
  // run on an empty vault, so a malformed request has to be refused for its form, before the
  // missing credential matters.
  test.each([
    ['purpose', () => vault.resolve({ credentialRef: REF, purpose: 'export' }), 'unsupported model credential purpose'],
    ['place', () => vault.stage({ credentialRef: 'https://x/cred', secret: 'k' }), 'outside the Quillstead model'],
    ['kind', () => vault.stage({ secret: 'k', secretKind: 'password' }), 'secret kind is unsupported'],
    ['key', () => vault.stage({ secret: '  ' }), 'requires secret'],
    ['reservation', () => vault.reserve({ secretKind: 'api_key' }), 'only OAuth bundles'],
    ['bundle', () => vault.updateOAuth({ credentialRef: REF, expectedGeneration: 1, bundle: {} }), 'access_token'],
  ])('a wrong %s is refused', async (_what, act, message) => {
    await expect(async () => act()).rejects.toThrow(message)
  })
}
