/*
 * These tests publish an environment bundle to a scripted home and read back what was asked of it.
 * The home notes the kind of each operation, adds up the bytes of the writes and answers the rest
 * with one fixed status, so the order of an upload and the checks on its receipt can be seen
 * without a network. The bundle is checked by the real codec, which is why it is built from real
 * encoded messages.
 */
import { create, toBinary } from '@bufbuild/protobuf'
import { sha256 } from '@noble/hashes/sha2.js'
import { HostedExecutionEnvironmentBundleSchema } from '@quillstead/agent-protocol/hosted_environment_bundle'
import { HostedEnvironmentSpecificationSchema } from '@quillstead/agent-protocol/hosted_execution_environment'
import { hostedProjectCodec } from '@quillstead/project-codec/codec'
import { expect, test } from 'vitest'
import { scriptedHome } from '../lanes/product-requests.fixture.ts'
import { SharedEnvironments } from './shared-environments.ts'

/**
 * Serves as both image manifest and network policy, so one digest fits both and the bundle comes
 * to a little over 80,000 bytes, too much for a single write.
 */
const part = new Uint8Array(40_000).fill(7)
const named = { value: sha256(part) }
const environment = toBinary(
  HostedEnvironmentSpecificationSchema,
  create(HostedEnvironmentSpecificationSchema, {
    schemaVersion: 1,
    imageManifestDigest: named,
    networkPolicyDigest: named,
  }),
)
const bundle = toBinary(
  HostedExecutionEnvironmentBundleSchema,
  create(HostedExecutionEnvironmentBundleSchema, {
    schemaVersion: 1,
    environment,
    imageManifest: part,
    networkPolicy: part,
  }),
)

function home({ isStored = true } = {}) {
  const steps: (string | undefined)[] = []
  // A running total: progress is 0 after the beginning and grows by the length of each piece.
  let receivedBytes = 0n
  const { requests } = scriptedHome((request) => {
    const operation = request.case === 'environment' ? request.value.operation : undefined
    steps.push(operation?.case)
    switch (operation?.case) {
      case 'begin':
      case 'write': {
        const { transferId } = operation.value
        if (operation.case === 'write') receivedBytes += BigInt(operation.value.content.length)
        const progress = { case: 'progress' as const, value: { transferId, receivedBytes } }
        return { case: 'environment', value: { result: progress } }
      }
      default: {
        // Status, finish and discard all get this answer, whichever digest was asked about.
        const value = { environmentDigest: { value: sha256(environment) }, stored: isStored }
        return { case: 'environment', value: { result: { case: 'status', value } } }
      }
    }
  })
  return { steps, environments: new SharedEnvironments(requests, hostedProjectCodec) }
}

test('an environment is published in pieces, and known by its digest', async () => {
  const { environments, steps } = home()
  const digest = await environments.publish(bundle)
  expect(digest).toEqual(sha256(environment))
  // The discard follows even a successful finish.
  expect(steps).toEqual(['begin', 'write', 'write', 'write', 'finish', 'discard'])
  expect(environments.describe(bundle).specification.imageManifestDigest?.value).toEqual(named.value)
  expect(await environments.status(digest)).toBe(true)
  // The home answers with the digest of the environment, which is not the one asked about here, so
  // the answer is refused.
  await expect(environments.status(named.value)).rejects.toMatchObject({ code: 5 })
})

test('what the home has not kept is not published', async () => {
  const { environments, steps } = home({ isStored: false })
  await expect(environments.publish(bundle)).rejects.toThrow('Environment publication receipt changed')
  expect(steps.at(-1)).toBe('discard')
})

test('only whole bundles are looked at', () => {
  const { environments } = home()
  // An empty bundle fails the same size check as one that is too large, hence the wording.
  expect(() => environments.describe(new Uint8Array())).toThrow('Environment bundle exceeds its byte limit')
  expect(() => environments.describe(bundle.subarray(1))).toThrow('Environment bundle validation failed')
})
