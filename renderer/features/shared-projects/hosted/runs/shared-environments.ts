/*
 * Checks sealed environment bundles, uploads them to the home of a shared project and asks whether
 * the home has one. A bundle passes the size check and the codec before its first byte is sent,
 * and the digest from the codec then identifies the environment in every later comparison. An
 * upload runs as begin, writes, finish and discard under one transfer id, and counts only when the
 * receipt says that this very digest is stored. The class keeps no state between calls.
 */
import type { MessageInitShape } from '@bufbuild/protobuf'
import { decodeReply, sameBytes } from '@quillstead/agent-protocol/codec'
import type { Sha256 } from '@quillstead/agent-protocol/common'
import { HostedExecutionEnvironmentBundleSchema } from '@quillstead/agent-protocol/hosted_environment_bundle'
import type {
  HostedEnvironmentReply,
  HostedEnvironmentRequestSchema,
} from '@quillstead/agent-protocol/hosted_environment_transfer'
import {
  type HostedEnvironmentSpecification,
  HostedEnvironmentSpecificationSchema,
} from '@quillstead/agent-protocol/hosted_execution_environment'
import type { HostedProjectCodec } from '@quillstead/project-codec/codec'
import { MAX_ENVIRONMENT_BUNDLE_BYTES } from '@quillstead/types/shared-project-limits'
import type { ProductRequests } from '../ports.ts'
import { FAILURE, SharedProjectError } from '../shared-errors.ts'
import { sha256Of, uploadPieces } from '../lanes/upload-pieces.ts'

/**
 * Taken from the request schema in its plain form, so that operations can be written as object
 * literals.
 */
type EnvironmentOperation = NonNullable<MessageInitShape<typeof HostedEnvironmentRequestSchema>['operation']>

/**
 * Publishing waits for the discard, so this bounds how long the clean-up can hold back its
 * outcome.
 */
const DISCARD_TIMEOUT_MS = 2000

/**
 * The digest comes from the codec's validation of the whole bundle, the specification from the
 * environment bytes inside it.
 */
export interface DescribedEnvironment {
  digest: Uint8Array
  specification: HostedEnvironmentSpecification
}

/** The environments in which the home of a shared project may run executions. They travel as sealed bundles. */
export class SharedEnvironments {
  readonly #requests: ProductRequests
  readonly #codec: Pick<HostedProjectCodec, 'validateHostedEnvironmentBundle'>

  constructor(requests: ProductRequests, codec: Pick<HostedProjectCodec, 'validateHostedEnvironmentBundle'>) {
    this.#requests = requests
    this.#codec = codec
  }

  /**
   * Validation comes before decoding, so nothing is read from a bundle that the codec refuses.
   */
  describe(bundle: Uint8Array): DescribedEnvironment {
    ensureSize(bundle)
    const digest = requireDigest(this.#digestOf(bundle))
    const { environment } = decodeReply(HostedExecutionEnvironmentBundleSchema, bundle)
    return { digest, specification: decodeReply(HostedEnvironmentSpecificationSchema, environment) }
  }

  /** Whether the home has the environment of that digest. */
  async status(digest: Uint8Array, signal?: AbortSignal): Promise<boolean> {
    // The copy keeps the comparison below true to what was asked, even if the caller changes its
    // array during the request.
    const value = requireDigest(digest)
    const result = await this.#ask({ case: 'status', value: { value } }, signal)
    if (result.case === 'status' && isSame(result.value.environmentDigest, value)) return result.value.stored
    throw new SharedProjectError(FAILURE.changed, 'Environment status identity changed')
  }

  /** Gives the digest under which the home has kept it. */
  async publish(bundle: Uint8Array, signal?: AbortSignal): Promise<Uint8Array> {
    // Checked ahead of the copy, so that an oversized bundle is not duplicated first.
    ensureSize(bundle)
    // Validation, hashing and upload must see the same bytes, though the caller may change its own
    // array while they are under way.
    const bytes = new Uint8Array(bundle)
    try {
      const { digest } = this.describe(bytes)
      await this.#transfer(bytes, digest, signal)
      return digest
    } finally {
      // Wipes the private copy on success and failure alike. The caller's bundle stays as it is,
      // and the digest survives because requireDigest copied it.
      bytes.fill(0)
    }
  }

  /**
   * Two digests travel with the beginning: one over all bytes of the bundle, and the one that
   * names the environment. Both are ready before the try block, so a failure up to there leaves no
   * transfer to discard.
   */
  async #transfer(bytes: Uint8Array<ArrayBuffer>, digest: Uint8Array, signal?: AbortSignal): Promise<void> {
    const transferId = { value: crypto.randomUUID() }
    const begin = {
      transferId,
      byteLength: BigInt(bytes.length),
      bundleSha256: await sha256Of(bytes),
      environmentDigest: { value: digest },
    }
    // An answer other than progress becomes undefined. The signal goes to uploadPieces and not
    // into the single requests.
    const send = async (operation: EnvironmentOperation) => {
      const result = await this.#ask(operation)
      return result.case === 'progress' ? result.value : undefined
    }
    try {
      await uploadPieces(
        transferId,
        bytes,
        {
          begin: () => send({ case: 'begin', value: begin }),
          write: (piece) => send({ case: 'write', value: piece }),
          defect: () => new SharedProjectError(FAILURE.changed, 'Environment upload progress changed'),
        },
        signal,
      )
      const receipt = await this.#ask({ case: 'finish', value: { transferId } })
      // A status alone is not enough: with stored false, or with another digest, the upload counts
      // as failed.
      if (receipt.case !== 'status' || !receipt.value.stored || !isSame(receipt.value.environmentDigest, digest)) {
        throw new SharedProjectError(FAILURE.changed, 'Environment publication receipt changed')
      }
    } finally {
      const operation = { case: 'discard' as const, value: { transferId } }
      const options = { timeoutMs: DISCARD_TIMEOUT_MS }
      // Runs after success too. Its own failure is swallowed, as it would otherwise replace the
      // result or the error that is already on its way out.
      await this.#requests.request({ case: 'environment', value: { operation } }, options).catch(() => {})
    }
  }

  /**
   * Makes sure that the reply is about environments at all; which result fits the operation is for
   * the callers to check.
   */
  async #ask(operation: EnvironmentOperation, signal?: AbortSignal): Promise<HostedEnvironmentReply['result']> {
    const reply = await this.#requests.request({ case: 'environment', value: { operation } }, { signal })
    if (reply.case === 'environment') return reply.value.result
    throw new SharedProjectError(FAILURE.invalid, 'Invalid environment reply')
  }

  /**
   * Whatever the codec throws becomes one error with a known code, and the cause is dropped.
   */
  #digestOf(bundle: Uint8Array): Uint8Array {
    try {
      return this.#codec.validateHostedEnvironmentBundle(bundle)
    } catch {
      throw new SharedProjectError(FAILURE.invalid, 'Environment bundle validation failed')
    }
  }
}

/**
 * The limit itself is still allowed. Zero bytes are refused with the same message.
 */
function ensureSize({ length }: Uint8Array): void {
  if (length > 0 && length <= MAX_ENVIRONMENT_BUNDLE_BYTES) return
  throw new SharedProjectError(FAILURE.invalid, 'Environment bundle exceeds its byte limit')
}

/** Gives a copy, since the owner may go on using the original. */
function requireDigest(digest: Uint8Array): Uint8Array {
  // One byte other than zero is enough; 31 or 33 bytes are refused whatever they hold.
  if (digest.length === 32 && digest.some((byte) => byte !== 0)) return digest.slice()
  throw new SharedProjectError(FAILURE.invalid, 'Invalid environment digest')
}

/**
 * A missing digest counts as a different one.
 */
function isSame(answered: Sha256 | undefined, digest: Uint8Array): boolean {
  return answered !== undefined && sameBytes(answered.value, digest)
}
