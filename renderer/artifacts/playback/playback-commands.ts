import type { OfficeRuntimeAssets } from '@quillstead/quilloffice/contracts/assets'
import type { KernelDiagnostic, PlaybackComputationError } from '@quillstead/quilloffice/contracts/errors'
import type { DeliveredPage } from '@quillstead/quilloffice/playback-client/delivery-inputs'
import type { SourcePlayback } from '@quillstead/quilloffice/playback-client/playback'
import type { CreatePlaybackRuntime, PlaybackRuntime } from '@quillstead/quilloffice/runtime'
import type { PlaybackAction, PlaybackPicture } from '../model/presentation-record.ts'
import type { DeliveryPlaybackInput } from './delivery-input.ts'

/** What the page asks of the worker that plays, in this order, the last two as often as it likes. */
export type PlaybackCommand =
  | { name: 'start'; entry: string; code: EngineFiles }
  | ({ name: 'open' } & DeliveryPlaybackInput)
  | { name: 'select'; page: number }
  | { name: 'sample'; time: number; action?: PlaybackAction }

export type EngineFiles = Record<keyof OfficeRuntimeAssets['code'], Uint8Array<ArrayBuffer>>

/** The engine's module, by its address. */
export type ImportEngine = (entry: string) => Promise<{ createPlaybackRuntime: CreatePlaybackRuntime }>

/** What the user has done on a page. Times are milliseconds since the page came. */
interface PastAction {
  kind: PlaybackAction
  at: number
  /** Nobody would see the animation, because the clock stands still: it shows its end at once. */
  isAtRest: boolean
}

interface Theatre {
  source: Uint8Array<ArrayBuffer>
  pages: readonly { request: DeliveredPage }[]
}

/** Plays one presentation, of which one page at a time is ready. */
export function createPlaybackCommands(importEngine: ImportEngine) {
  let runtime: PlaybackRuntime | undefined
  let theatre: Theatre | undefined
  let slide: SourcePlayback | undefined
  let history: readonly PastAction[] = []
  let lastTime = 0

  async function start(entry: string, code: EngineFiles): Promise<void> {
    const [{ createPlaybackRuntime }, kernel, raster, text] = await Promise.all([
      importEngine(entry),
      WebAssembly.compile(code.kernel),
      WebAssembly.compile(code.raster),
      WebAssembly.compile(code.text),
    ])
    runtime = await createPlaybackRuntime({ kernel, raster, text })
  }

  function open({ contents, request }: DeliveryPlaybackInput): void {
    const { source, pages } = runtime!.playback.prepareDeliveryInputs(request, contents)
    const { byteOffset, byteLength } = request.delivery.contents.find(({ assetId }) => assetId === source.id)!
    const start = Number(byteOffset)
    theatre = { source: contents.subarray(start, start + Number(byteLength)), pages }
  }

  function select(page: number): void {
    slide?.close()
    slide = undefined
    const { playback, raster, shaping } = runtime!
    const binding = { session: 'player', revision: 1, generation: 1 }
    const inputs = { source: theatre!.source, fonts: new Uint8Array(), decoder: raster, shaping }
    slide = playback.prepareSource({ binding, page: theatre!.pages[page]!.request }, inputs)
    history = []
    lastTime = 0
  }

  function sample(time: number, action?: PlaybackAction): PlaybackPicture {
    const done = action ? [...history, { kind: action, at: time, isAtRest: time === lastTime }] : history
    const { pixels } = slide!.sample({ ticks: time, timescale: 1000 }, runtime!.raster, done)
    history = done
    lastTime = time
    const { width, height } = slide!.info.viewport
    return { width, height, pixels }
  }

  return async (command: PlaybackCommand): Promise<PlaybackPicture | void> => {
    switch (command.name) {
      case 'start':
        return start(command.entry, command.code)
      case 'open':
        return open(command)
      case 'select':
        return select(command.page)
      case 'sample':
        return sample(command.time, command.action)
    }
  }
}

type PossibleRefusal = Error & Partial<Pick<PlaybackComputationError, 'diagnostic' | 'invalidatesBackend'>>

/** What the page hears of a failure. When the engine has refused something, everything else still works. */
export function refusalOf(error: unknown): { message: string; code?: string; fatal: boolean } {
  const { name, message, diagnostic, invalidatesBackend = false } = error as PossibleRefusal
  if (!REFUSALS.includes(name)) return { message, fatal: true }
  const reason = diagnostic as KernelDiagnostic
  return { message: reason.message ?? message, code: reason.code, fatal: invalidatesBackend }
}

const REFUSALS = ['PlaybackComputationError', 'DeliveryPlaybackError']
