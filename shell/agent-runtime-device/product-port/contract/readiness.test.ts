/*
 * Tests the readiness report and the check of the mapping's decoders. The cases start from
 * `whole`, a set of inputs with nothing missing, and swap a single part by means of `without` and
 * `context`, so that a blocker in the result can be traced to that part. The fixtures are shared
 * by all cases and are copied, not changed.
 */
import { inMemoryClient } from '@quillstead/agent-device/src/in-memory-client.fixture'
import { expect, test } from 'vitest'
import { DEVICE, PRINCIPAL, PRODUCT_CONTEXT, TENANT, testControlPlane } from '../port.fixture.ts'
import { inspectRuntimeProductReadiness, type ProductMapping, validateProductProtocol } from './readiness.ts'

/**
 * The order counts twice: the report must list its blockers this way, and the destructuring below
 * gives them their short names by position.
 */
const BLOCKERS = [
  'RUNTIME_SERVICE_CLIENT_UNAVAILABLE',
  'BACKEND_DEVICE_COMMAND_CONTROL_PLANE_UNAVAILABLE',
  'DEVICE_IDENTITY_UNAVAILABLE',
  'AUTHENTICATED_ACTOR_UNAVAILABLE',
  'EXECUTION_GRANT_TRUST_ROOT_UNAVAILABLE',
  'OS_VAULT_MODEL_CREDENTIAL_BINDING_UNAVAILABLE',
]
const [CLIENT, CONTROL_PLANE, IDENTITY, ACTOR, TRUST_ROOT, VAULT] = BLOCKERS

const runtimeClient = inMemoryClient({})
const whole = { runtimeClient, productContext: PRODUCT_CONTEXT, controlPlane: testControlPlane() }
const { actor, executionGrantTrustRoot, osVaultModelCredentialBinding } = PRODUCT_CONTEXT
/**
 * The key stays and its value becomes undefined; the owner itself is left as it was.
 */
const without = (owner: object, name: string) => ({ ...owner, [name]: undefined })
/**
 * Builds the entire product context anew, because the cases spread it over `whole`, which replaces
 * `productContext` as one value instead of merging it.
 */
const context = (part: object) => ({ productContext: { ...PRODUCT_CONTEXT, ...part } })

test('the product works when nothing is missing', () => {
  expect(inspectRuntimeProductReadiness(whole)).toEqual({
    schemaVersion: 'quillstead.desktop.agent-runtime-product-readiness.v1',
    ready: true,
    transport: { owner: 'RuntimeProductPort', service: 'RuntimeServiceClient', ready: true },
    authority: {
      authenticatedActor: true,
      deviceIdentity: true,
      executionGrantTrustRoot: true,
      osVaultModelCredentialBinding: true,
    },
    identity: { tenantId: TENANT, principalId: PRINCIPAL, deviceId: DEVICE },
    blockers: [],
  })
})

test('without anything every blocker is named, in order, and nobody can change that', () => {
  const readiness = inspectRuntimeProductReadiness({})
  expect(readiness).toMatchObject({ ready: false, transport: { ready: false }, identity: null, blockers: BLOCKERS })
  // Object.freeze doesn't reach nested objects, so the parts are examined one by one.
  for (const part of [readiness, readiness.transport, readiness.authority, readiness.blockers]) {
    expect(Object.isFrozen(part)).toBe(true)
  }
})

// A null in the second place means that no blocker is expected. Two of those rows take the actor
// or the trust root out of the product context and supply it beside the context, which shows the
// fallbacks; the third shows that an actor may have null as its `principalKind`.
test.each([
  [{ runtimeClient: without(runtimeClient, 'putContent') }, CLIENT],
  [{ runtimeClient: without(runtimeClient, 'recoverConversationCreation') }, CLIENT],
  [{ controlPlane: without(testControlPlane(), 'prepareRecoverConversationCreation') }, CONTROL_PLANE],
  [context({ deviceId: DEVICE.replace('-4', '-9') }), IDENTITY],
  [context({ actor: { ...actor, tenantId: 'x'.repeat(257) } }), ACTOR],
  [context({ actor: { ...actor, principalKind: 4 } }), ACTOR],
  [context({ actor: { ...actor, principalKind: 'USER' } }), ACTOR],
  [context({ actor: { ...actor, principalKind: null } }), null],
  [{ ...context({ actor: undefined }), actor }, null],
  [context({ executionGrantTrustRoot: { ...executionGrantTrustRoot, verified: 'true' } }), TRUST_ROOT],
  [context({ executionGrantTrustRoot: { ...executionGrantTrustRoot, keyringId: ' ' } }), TRUST_ROOT],
  [{ ...context({ executionGrantTrustRoot: null }), authority: { executionGrantTrustRoot } }, null],
  [context({ osVaultModelCredentialBinding: { ...osVaultModelCredentialBinding, expiresAtUnixMs: 0 } }), VAULT],
  [context({ osVaultModelCredentialBinding: { ...osVaultModelCredentialBinding, expiresAtUnixMs: 1.5 } }), VAULT],
])('%# has the one blocker %3$s', (part, blocker) => {
  // Compares the whole list, so a broken part that raised a second blocker as well would fail the
  // case.
  expect(inspectRuntimeProductReadiness({ ...whole, ...part }).blockers).toEqual(blocker === null ? [] : [blocker])
})

test('a mapping without one of its decoders is refused', async () => {
  const mapping = await import('@quillstead/agent-runtime-product-client/shell')
  expect(validateProductProtocol(mapping)).toBe(mapping)
  // The spread makes a plain object of the module, whose own exports can't be replaced; the cast
  // is needed because the type demands all decoders.
  const broken = { ...mapping, decodeRecord: undefined } as unknown as ProductMapping
  expect(() => validateProductProtocol(broken)).toThrow(expect.objectContaining({ code: 'INVALID_PRODUCT_PROTOCOL' }))
})
