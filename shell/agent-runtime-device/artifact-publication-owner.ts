/*
 * Writes bundles of artifacts to a temporary folder and lets the page that asked read them by a
 * random handle. A request is authorized against the product port, written under an abort signal
 * and then entered among the handles, from which parts are read until the handle ends. Rights hang
 * on a lease made of two counters: raising one ends the leases built on it at once, while deleting
 * the files may take longer. Page, account and closing can change during any wait, so they are
 * checked again after it.
 */
import { randomUUID } from 'node:crypto'
import { tmpdir } from 'node:os'
import type { ProductContext } from '@quillstead/native-device-host/runtime/background-device-runtime'
import type {
  ArtifactPublicationDescriptor,
  ArtifactPublicationSource,
  ProductArtifact,
} from '@quillstead/types/artifacts'
import { sha256Hex } from '@quillstead/types/digests'
import { isJsonObject } from '@quillstead/types/json-object'
import { isCount } from '@quillstead/types/untested-values'
import type { RuntimeProductPort } from './product-port/runtime-product-port.ts'
import type { PublicationBundle } from './publication-bundle.ts'
import {
  accountKey,
  assertFits,
  assertPublication,
  canonicalJson,
  PART_BYTES,
  publicationSource,
  refusePublication,
  uuid,
  verifiedBytes,
} from './publication-records.ts'

/**
 * Makes copies of artifacts that pages upload. A page gets a handle and reads by it; it never names a file, nor brings a
 * byte of its own. A handle ends with its page, its account or the device's process, and after half an hour.
 */
export interface ArtifactPublicationOwner {
  /**
   * Tells what would be published without writing anything. The expected version may be missing
   * here, while prepare demands it.
   */
  source(payload: unknown): Promise<ArtifactPublicationSource>
  prepare(payload: unknown): Promise<ArtifactPublicationDescriptor>
  readPart(payload: unknown): Promise<{ bytes: Uint8Array; sha256: string }>
  /**
   * A handle that is already gone is no error; one of another page is.
   */
  release(payload: unknown): Promise<void>
  releaseSender(pageId: number): Promise<void>
  releaseAll(): Promise<void>
  /**
   * Final: afterwards nothing can be authorized again.
   */
  close(): Promise<void>
}

export interface ArtifactPublicationOptions {
  productPort(): PublicationPort
  /** Throws while nobody is signed in. */
  productContext(): Pick<ProductContext, 'actor' | 'deviceId'>
  logger?: Pick<Console, 'warn'>
  now?: () => number
  temporaryRoot?: string
  lifetimeMs?: number
  maximumHandles?: number
}

type PublicationPort = Pick<RuntimeProductPort, 'getArtifact' | 'readContent'>

/** A page, as long as neither it nor the device has been replaced. */
interface Lease {
  sender: number
  /**
   * The counters at the time of the request, as text. It is only ever compared as a whole.
   */
  lease: string
}

interface Handle extends Lease, PublicationBundle {
  account: string
  expiresAt: number
  expiryTimer: NodeJS.Timeout
  /**
   * Set before the files are removed. The entry stays until that has worked, so a failed removal
   * still counts against the limit and is tried again by the next prepare.
   */
  closed: boolean
}

/**
 * Exists from the start of writing until the task settles, so that equal requests can share it and
 * a release can abort it.
 */
interface Preparation {
  task: Promise<ArtifactPublicationDescriptor>
  controller: AbortController
  sender: number
}

interface Authorized extends Lease {
  account: string
  artifact: ProductArtifact
  source: ArtifactPublicationSource
  port: PublicationPort
}

export function createArtifactPublicationOwner(
  options: ArtifactPublicationOptions,
): Readonly<ArtifactPublicationOwner> {
  const { productPort, productContext, logger = console, now = Date.now, temporaryRoot = tmpdir() } = options
  const { lifetimeMs = 30 * 60 * 1000, maximumHandles = 8 } = options
  const handles = new Map<string, Handle>()
  const preparations = new Map<string, Preparation>()
  const senderGenerations = new Map<number, number>()
  let generation = 0
  let closing: Promise<void> | undefined
  let forgottenBundles: Promise<void> | undefined

  const currentAccount = () => accountKey(productContext())
  // With one general release and two of this page the lease is 1:2. The next release of the page
  // makes it 1:3, and as the counters only rise, an old lease can't become valid again.
  const leaseOf = (sender: number) => `${generation}:${senderGenerations.get(sender) ?? 0}`
  const isCurrent = ({ sender, lease }: Lease) => !closing && leaseOf(sender) === lease

  async function authorized(payload: unknown, requireVersion: boolean): Promise<Authorized> {
    assertPublication(!closing, UNAVAILABLE)
    const request = closedPayload(payload, ['conversationId', 'artifactId', 'expectedVersionId'])
    const { sender, expectedVersionId } = request
    // Taken before the first wait, so that a release during the request shows in the check at the
    // end.
    const lease = leaseOf(sender)
    const conversationId = uuid(request.conversationId)
    const artifactId = uuid(request.artifactId)
    if (requireVersion) uuid(expectedVersionId)

    // A copy, so that account and source come from the same state even if the context changes
    // during the wait.
    const context = structuredClone(productContext())
    const account = accountKey(context)
    const port = productPort()
    const reply = await port.getArtifact(artifactId)
    assertPublication(currentAccount() === account, 'ARTIFACT_PUBLICATION_ACCOUNT_CHANGED')
    const artifact = structuredClone(reply.artifact)
    const isAskedFor = artifact.artifact_id === artifactId && artifact.conversation_id === conversationId
    assertPublication(isAskedFor, 'ARTIFACT_PUBLICATION_AUTHORITY_MISMATCH')
    const source = publicationSource(context, artifact, expectedVersionId)
    const listed = reply.versions.find(({ artifact_version_id }) => artifact_version_id === source.artifact_version_id)
    // The current version must also stand in the list of versions, with the same content.
    // Canonical text makes the order of members irrelevant.
    const isListed = listed && canonicalJson(listed) === canonicalJson(artifact.current_version_view)
    assertPublication(isListed, 'ARTIFACT_PUBLICATION_AUTHORITY_MISMATCH')
    assertPublication(isCurrent({ sender, lease }), UNAVAILABLE)
    return { account, artifact, source, port, sender, lease }
  }

  async function write(request: Authorized, payload: unknown, signal: AbortSignal) {
    const { account, artifact, source, port, sender, lease } = request
    // Abort, release, closing and another account all end in the same code.
    function assertCurrent(): void {
      const isSame = !signal.aborted && isCurrent(request) && currentAccount() === account
      assertPublication(isSame, 'ARTIFACT_PUBLICATION_ACCOUNT_CHANGED')
    }
    // Nothing that happens at the start needs the readers of notes and presentations.
    const { writePublicationBundle } = await import('./publication-bundle.ts')
    const bundle = await writePublicationBundle({
      artifact,
      source,
      temporaryRoot,
      assertCurrent,
      async read(content, maximum) {
        assertCurrent()
        assertFits(content, maximum)
        const bytes = await port.readContent(content, signal, source.conversation_id).catch((error: unknown) => {
          // An aborted read fails with an error of its own. Checking first reports the reason
          // behind it instead.
          assertCurrent()
          throw error
        })
        await verifiedBytes(content, bytes, maximum)
        // Verifying takes time as well, so the state is checked once more before the bytes go into
        // the bundle.
        assertCurrent()
        return bytes
      },
      async confirmVersion() {
        // Goes through the whole authorization again with the same payload, so a version that
        // changed during the writing is noticed.
        const latest = await authorized(payload, true)
        const isSame = latest.account === account && canonicalJson(latest.source) === canonicalJson(source)
        assertPublication(isSame, 'ARTIFACT_PUBLICATION_VERSION_CHANGED')
      },
    })
    const handle = randomUUID()
    // Doesn't keep the process alive. Nobody waits for this call, so a failure has to be logged
    // rather than thrown.
    const expiryTimer = setTimeout(() => void discardLater(handle), lifetimeMs).unref()
    // Kept beside the timer, because readPart and prepare go by the clock even if the timer hasn't
    // fired yet.
    const expiresAt = now() + lifetimeMs
    handles.set(handle, { ...bundle, account, sender, lease, expiresAt, expiryTimer, closed: false })
    return describe(handle, source, bundle)
  }

  async function discard(handle: string): Promise<void> {
    const entry = handles.get(handle)
    if (!entry) return
    entry.closed = true
    clearTimeout(entry.expiryTimer)
    const { removeBundle } = await import('./publication-bundle.ts')
    await removeBundle(entry.directory)
    handles.delete(handle)
  }

  async function discardLater(handle: string): Promise<void> {
    await discard(handle).catch((error: unknown) => {
      const { code = 'UNKNOWN' } = (error ?? {}) as { code?: unknown }
      logger.warn('Artifact publication cleanup failed', code)
    })
  }

  async function discardWhere(isOver: (entry: Handle) => boolean): Promise<void> {
    // Copied first, since discard deletes from the map while the loop is waiting.
    const over = [...handles].filter(([, entry]) => isOver(entry))
    for (const [handle] of over) await discard(handle)
  }

  // Unknown, closed, foreign and outdated handles all get the same answer, so a page can't learn
  // which handles exist.
  function ownHandle(value: unknown, sender: number): [string, Handle] {
    const entry = handles.get(String(value))
    const isOwn = entry && !entry.closed && entry.sender === sender && isCurrent(entry)
    assertPublication(isOwn && entry.account === currentAccount(), UNAVAILABLE)
    return [String(value), entry]
  }

  // Only gives the signal. The preparation stops at its next check and takes itself out of the
  // map.
  function abortPreparations(isOver: (preparation: Preparation) => boolean): void {
    for (const preparation of preparations.values()) if (isOver(preparation)) preparation.controller.abort()
  }

  return Object.freeze({
    source: async (payload) => (await authorized(payload, false)).source,

    async prepare(payload) {
      // Runs once for each owner; later calls wait for the same promise. A failure is only logged
      // and doesn't stop the publication.
      forgottenBundles ??= import('./publication-bundle.ts')
        .then(({ removeForgottenBundles }) => removeForgottenBundles(temporaryRoot, now()))
        .catch((error: unknown) => logger.warn('Artifact publication cleanup failed', error))
      await forgottenBundles
      const account = currentAccount()
      // Comes before the limit is checked, so that handles which are over don't take up places.
      await discardWhere((entry) => entry.closed || entry.expiresAt <= now() || entry.account !== account)
      const request = await authorized(payload, true)
      const key = [request.account, request.sender, request.lease, canonicalJson(request.source)].join(':')
      // There is no wait between this look and the entry below, so two equal requests can't both
      // start writing.
      const running = preparations.get(key)
      if (running) return running.task
      // Running preparations count as handles to come: with a limit of 8, seven handles and one
      // preparation leave no room. A request that joined a running one above needs no place.
      assertPublication(handles.size + preparations.size < maximumHandles, 'ARTIFACT_PUBLICATION_BUSY')
      const controller = new AbortController()
      const task = write(request, payload, controller.signal).finally(() => preparations.delete(key))
      preparations.set(key, { task, controller, sender: request.sender })
      return task
    },

    async readPart(payload) {
      const { handle: given, offset, length, sender } = closedPayload(payload, ['handle', 'offset', 'length'])
      const [handle, entry] = ownHandle(given, sender)
      if (entry.expiresAt <= now()) {
        await discard(handle)
        refusePublication(UNAVAILABLE)
      }
      assertPublication(isCount(offset) && isCount(length) && length >= 1 && length <= PART_BYTES)
      // Of 250 bytes, 50 can be read from offset 200, but not 51.
      assertPublication(offset + length <= entry.sizeBytes)
      const { readBundlePart } = await import('./publication-bundle.ts')
      const bytes = await readBundlePart(entry.file, offset, length)
      const sha256 = await sha256Hex(bytes as Uint8Array<ArrayBuffer>)
      // The handle may have been released, or its time run out, while the part was read. Then the
      // bytes are withheld.
      ownHandle(given, sender)
      assertPublication(entry.expiresAt > now(), UNAVAILABLE)
      return { bytes, sha256 }
    },

    async release(payload) {
      const { handle, sender } = closedPayload(payload, ['handle'])
      if (handles.has(String(handle))) await discard(ownHandle(handle, sender)[0])
    },

    async releaseSender(pageId) {
      // The counter goes first: from here on reads and preparations of this page fail, however
      // long the removal takes.
      senderGenerations.set(pageId, (senderGenerations.get(pageId) ?? 0) + 1)
      abortPreparations(({ sender }) => sender === pageId)
      await discardWhere(({ sender }) => sender === pageId)
    },

    async releaseAll() {
      generation += 1
      abortPreparations(() => true)
      await discardWhere(() => true)
    },

    close() {
      // Repeated calls share one promise, and so wait for the same cleanup.
      closing ??= (async () => {
        generation += 1
        abortPreparations(() => true)
        // A preparation may still finish and enter its handle. Waiting for it first lets the
        // removal below find that one too.
        await Promise.allSettled([...preparations.values()].map(({ task }) => task))
        await discardWhere(() => true)
      })()
      return closing
    },
  } satisfies ArtifactPublicationOwner)
}

const UNAVAILABLE = 'ARTIFACT_PUBLICATION_HANDLE_UNAVAILABLE'

/** Takes no member that it doesn't know. */
function closedPayload<Key extends string>(payload: unknown, keys: readonly Key[]) {
  assertPublication(isJsonObject(payload))
  const known: readonly string[] = [...keys, 'senderWebContentsId']
  assertPublication(Object.keys(payload).every((key) => known.includes(key)))
  const sender = payload.senderWebContentsId
  assertPublication(isCount(sender) && sender > 0)
  // Only the sender has been checked. The other members stay unknown or missing, and each caller
  // has to test its own.
  return { ...(payload as Partial<Record<Key, unknown>>), sender }
}

function describe(
  handle: string,
  source: ArtifactPublicationSource,
  { sizeBytes, sha256 }: PublicationBundle,
): ArtifactPublicationDescriptor {
  const { device_id, artifact_id, artifact_version_id } = source
  // The handle isn't part of it, so preparing the same version again with the same bytes gives the
  // same key, and a repeated upload can be recognized.
  const idempotencyKey = ['device-artifact-publication', device_id, artifact_id, artifact_version_id, sha256].join(':')
  return { handle, source, bundleSizeBytes: sizeBytes, bundleSha256: sha256, idempotencyKey }
}
