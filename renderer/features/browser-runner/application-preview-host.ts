import { utf8Length } from '@quillstead/types/utf8'
import { isCanonicalUuid } from '@quillstead/types/uuid'
import { BrowserRunnerClient, type BrowserRunnerClientOptions } from './browser-runner-client.ts'
import type { PreviewBundle, ReadPreviewFile } from './preview-bundle.ts'
import {
  createPreviewStorageBudget,
  isOriginTemplate,
  type PreviewReservation,
  type PreviewStorageBudget,
} from './preview-storage-budget.ts'

/** Shows web sites apart from the application. */
export interface ApplicationPreviewHost {
  /** Lazy files need a reader. A failure leaves nothing behind. The bytes of the bundle are gone afterwards. */
  open(bundle: PreviewBundle, signal: AbortSignal, reader?: ReadPreviewFile): Promise<ApplicationPreview>
}

export interface ApplicationPreview {
  /** For a sandboxed frame. */
  url: string
  /** In milliseconds since the epoch. Drop the preview then. */
  expiresAt: number
  /** May be called any number of times. */
  release(): Promise<void>
}

export interface ApplicationPreviewHostOptions extends Omit<BrowserRunnerClientOptions, 'runnerUrl' | 'previewOnly'> {
  /** Such as "https://{sessionId}.example.com/". Without it no preview opens. */
  originTemplate: string
  /** One of this page, unless given. */
  storageBudget?: PreviewStorageBudget
}

/** The engine needs up to three seconds to end what hangs, from when nobody has a frame there any more. */
const ENDING_MS = 4000

/** The message is the code as well. */
export class ApplicationPreviewError extends Error {
  override readonly name = 'ApplicationPreviewError'
  readonly code: string
  /** What went wrong at first, and then while cleaning up. */
  readonly causes: readonly unknown[]

  constructor(code: string, causes: readonly unknown[] = []) {
    super(code)
    this.code = code
    this.causes = causes
  }
}

export function createApplicationPreviewHost(options: ApplicationPreviewHostOptions): ApplicationPreviewHost {
  const { originTemplate, storageBudget, ...clientOptions } = options
  let budget = storageBudget

  /** Each preview has an origin of its own, and so its own runner. */
  function createClient(sessionId: string): BrowserRunnerClient {
    const runnerUrl = originTemplate.replace('{sessionId}', sessionId)
    return new BrowserRunnerClient({ ...clientOptions, runnerUrl, previewOnly: true })
  }

  async function releaseOrphan({ sessionId }: { sessionId: string }): Promise<void> {
    const client = createClient(sessionId)
    try {
      await client.connect()
      await client.releasePreviewAndWait(sessionId)
    } finally {
      client.dispose()
    }
  }

  async function open(
    bundle: PreviewBundle,
    signal: AbortSignal,
    reader?: ReadPreviewFile,
  ): Promise<ApplicationPreview> {
    signal.throwIfAborted()
    const { sessionId, expiresAt } = bundle
    if (!isCanonicalUuid(sessionId) || !isOriginTemplate(originTemplate)) {
      throw new ApplicationPreviewError('SHARED_APPLICATION_PREVIEW_ORIGIN_UNAVAILABLE')
    }
    budget ??= createPreviewStorageBudget()
    await budget.recover(originTemplate, releaseOrphan)

    let reservation: PreviewReservation | undefined
    let client: BrowserRunnerClient | undefined
    let mayBeInstalled = false
    let releasing: Promise<void> | undefined
    const release = () => (releasing ??= releaseNow())

    async function releaseNow(): Promise<void> {
      try {
        if (mayBeInstalled) await client!.releasePreviewAndWait(sessionId)
        await reservation?.acknowledge()
      } catch (error) {
        // Perhaps a script of the site never ends. Whoever cleans up before the engine has ended it would hang as well.
        setTimeout(() => void reservation?.abandon(), ENDING_MS)
        throw error
      } finally {
        client?.dispose()
      }
    }

    try {
      reservation = await budget.reserve({ sessionId, originTemplate, expiresAt, bytes: estimateBytes(bundle) })
      signal.throwIfAborted()
      client = createClient(sessionId)
      await client.connect()
      signal.throwIfAborted()
      requireFeatures(client, bundle, reader)
      mayBeInstalled = true
      const { url } = await client.installPreview(bundle, reader)
      signal.throwIfAborted()
      return { url, expiresAt, release }
    } catch (failure) {
      await release().catch((error: unknown) => {
        throw new ApplicationPreviewError('SHARED_APPLICATION_PREVIEW_CLEANUP_UNCONFIRMED', [failure, error])
      })
      throw failure
    }
  }

  return {
    open: (bundle, signal, reader) => open(bundle, signal, reader).finally(() => overwriteBytes(bundle)),
  }
}

function requireFeatures(client: BrowserRunnerClient, { files }: PreviewBundle, reader?: ReadPreviewFile): void {
  const probe = client.negotiatedFeatureProbe
  const hasLazyFiles = files.some(({ bytes }) => !bytes)
  const isSuited =
    probe?.previewReleaseAcknowledgement &&
    probe.previewWorkerIsolation &&
    (!hasLazyFiles || (reader && probe.previewLazyResources))
  if (!isSuited) throw new ApplicationPreviewError('SHARED_APPLICATION_PREVIEW_OWNER_UNAVAILABLE')
}

function estimateBytes(bundle: PreviewBundle): number {
  const text = JSON.stringify(bundle, (member, value: unknown) => (member === 'bytes' ? undefined : value))
  const inline = bundle.files.reduce((sum, { bytes }) => sum + (bytes?.length ?? 0) + 64, 0)
  return inline + utf8Length(text)
}

/** Those that the runner has taken over are empty here. */
function overwriteBytes({ files }: PreviewBundle): void {
  for (const { bytes } of files) if (bytes?.length) bytes.fill(0)
}
