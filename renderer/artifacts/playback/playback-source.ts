/*
 * Turns a manifest into a source whose open method brings up an engine in a worker and gives back
 * select, sample and close. The engine code and the packed presentation are fetched side by side,
 * and the worker starts only when both have arrived, so a failed download leaves no worker behind.
 * The commands then go over one channel in a fixed order, start before open. Refusals of the
 * engine become failures in the user's words, while other errors pass through unchanged.
 */
import type { PresentationArtifactManifest } from '@quillstead/artifact-contract/native-presentation-manifest'
import type { OfficeRuntimeAssets } from '@quillstead/quilloffice/contracts/assets'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { ArtifactFailure, type ArtifactFailureName } from '../model/artifact-failure.ts'
import type { PlaybackPicture, PresentationPlaybackSource } from '../model/presentation-record.ts'
import { packDeliveryPlaybackInput } from './delivery-input.ts'
import { fetchVerifiedEngineCode, OFFICE_RUNTIME_ASSETS } from './engine-code.ts'
import type { EngineFiles, PlaybackCommand } from './playback-commands.ts'
import type { ReadContent } from './verified-content.ts'
import { createPlaybackWorkerChannel, PlaybackRefusal } from './worker-channel.ts'

/** Plays a presentation in a worker of its own, which lives as long as the playback. Nothing when there is no engine. */
export function createPlaybackSource(
  manifest: PresentationArtifactManifest,
  read: ReadContent,
  lifetime?: AbortSignal,
  engine: OfficeRuntimeAssets | undefined = OFFICE_RUNTIME_ASSETS,
  startWorker: () => Worker = startPlaybackWorker,
): PresentationPlaybackSource | undefined {
  if (!engine) return undefined
  return {
    async open(width, signal) {
      // The channel listens to this same signal, so the end of either one also ends the worker
      // after open has returned.
      const ended = lifetime ? AbortSignal.any([signal, lifetime]) : signal
      const [code, input] = await Promise.all([
        fetchEngine(engine, ended),
        packDeliveryPlaybackInput(manifest, read, frameWidth(width, manifest.pages), ended),
      ])
      const channel = createPlaybackWorkerChannel(startWorker(), ended)

      async function call(command: PlaybackCommand, transfer?: Transferable[]): Promise<unknown> {
        try {
          return await channel.call(command, transfer)
        } catch (error) {
          throw error instanceof PlaybackRefusal ? inWords(error) : error
        }
      }

      try {
        const entry = new URL(engine.entry, pageRoot()).href
        // Transferring moves the buffers without a copy and leaves the arrays in code empty on
        // this side, so they can't serve a second start.
        await call({ name: 'start', entry, code }, [code.kernel.buffer, code.raster.buffer, code.text.buffer])
        await call({ name: 'open', ...input }, [input.contents.buffer])
      } catch (error) {
        // The caller gets nothing it could close when open fails, so the worker has to end here.
        channel.close()
        throw error
      }
      return {
        select: async (page) => void (await call({ name: 'select', page })),
        sample: async (time, action) => (await call({ name: 'sample', time, action })) as PlaybackPicture,
        close: () => channel.close(),
      }
    },
  }
}

function startPlaybackWorker(): Worker {
  return new Worker(new URL('./playback.worker.ts', import.meta.url), { type: 'module' })
}

/** Wherever the user is in the application. */
function pageRoot(): URL {
  // With the user at /a/b, engine.js becomes /engine.js and not /a/engine.js.
  return new URL('/', location.href)
}

async function fetchEngine({ code }: OfficeRuntimeAssets, signal: AbortSignal): Promise<EngineFiles> {
  const fetchCode = (name: keyof EngineFiles) => fetchVerifiedEngineCode(code[name], pageRoot(), signal)
  const [kernel, raster, text] = await Promise.all([fetchCode('kernel'), fetchCode('raster'), fetchCode('text')])
  return { kernel, raster, text }
}

const MAX_WIDTH = 2560
const MAX_HEIGHT = 8192
const MAX_AREA = 16_777_216

/** As wide as wanted, but never so wide that the highest page gives frames which are too large for the engine. */
export function frameWidth(wanted: number, pages: readonly { width: number; height: number }[]): number {
  // The sizes of the pictures are rounded.
  const ratio = Math.max(...pages.map(({ width, height }) => (height + 1) / width))
  // The area is width × width × ratio, hence the root. For a page of 1600 × 900 the ratio is about
  // 0.563, which would allow some 14547 by height and 5458 by area, so 2560 decides. Without pages
  // the ratio is -Infinity and the result is 1.
  return Math.max(1, Math.floor(Math.min(wanted, MAX_WIDTH, MAX_HEIGHT / ratio, Math.sqrt(MAX_AREA / ratio))))
}

const REASONS: Partial<Record<string, ArtifactFailureName>> = {
  unavailable: 'playbackUnknownKind',
  too_large: 'playbackPageTooLarge',
}

/** The engine speaks English only. */
function inWords(refusal: PlaybackRefusal): ArtifactFailure {
  getLogger('PresentationPlayer').error('The engine could not play a presentation', refusal)
  // A code that is missing or not in the table becomes playbackFailed, and the refusal itself is
  // kept as the cause.
  return new ArtifactFailure(REASONS[refusal.code ?? ''] ?? 'playbackFailed', { cause: refusal })
}
