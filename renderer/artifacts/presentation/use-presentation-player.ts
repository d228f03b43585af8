import { onBeforeUnmount, onMounted, type Ref, shallowRef, watch } from 'vue'
import { messageOf } from '../../shell/diagnostics/thrown-values.ts'
import { translate } from '../../shell/text/translate.ts'
import { ArtifactFailure } from '../model/artifact-failure.ts'
import type {
  PlaybackAction,
  PlaybackPicture,
  PresentationPlaybackSession,
  PresentationPlaybackSource,
} from '../model/presentation-record.ts'
import { createPlayClock } from './play-clock.ts'

const DEFAULT_WIDTH = 1280
const MAX_WIDTH = 8192

/** Plays one page at a time on a canvas. The engine answers one call at a time, so all of them stand in a line. */
export function usePresentationPlayer(
  source: () => PresentationPlaybackSource,
  page: () => number,
  canvas: Readonly<Ref<HTMLCanvasElement | null>>,
) {
  const isPreparing = shallowRef(true)
  const isRunning = shallowRef(false)
  /** For the user. */
  const failure = shallowRef('')
  const clock = createPlayClock()
  const lifetime = new AbortController()
  let playback: PresentationPlaybackSession | undefined
  let lastStep: Promise<void> = Promise.resolve()
  /** Counts the pages that were opened: what belongs to an earlier one is dropped. */
  let generation = 0

  function pause(): void {
    clock.stop()
    isRunning.value = false
  }

  function closePlayback(): void {
    playback?.close()
    playback = undefined
  }

  /** The step learns whether it is still wanted. */
  function append(step: (isWanted: () => boolean) => Promise<void>): Promise<void> {
    const current = generation
    const isWanted = (): boolean => current === generation && !lifetime.signal.aborted
    lastStep = lastStep.then(async () => {
      if (!isWanted()) return
      try {
        await step(isWanted)
      } catch (error) {
        // Also a page that nobody waits for any more leaves no broken playback to the next one.
        closePlayback()
        if (!isWanted()) return
        pause()
        failure.value = messageOf(error)
      }
    })
    return lastStep
  }

  async function draw(time: number, isWanted: () => boolean, action?: PlaybackAction): Promise<void> {
    const picture = await playback?.sample(time, action)
    if (picture && isWanted()) paint(canvas.value, picture)
  }

  function open(): void {
    generation += 1
    pause()
    clock.reset()
    isPreparing.value = true
    failure.value = ''
    const opened = generation
    void append(async (isWanted) => {
      if (!playback) {
        const begun = await source().open(widthOf(canvas.value), lifetime.signal)
        // Also a page that nobody waits for any more leaves its playback to the next one.
        if (lifetime.signal.aborted) return begun.close()
        playback = begun
        if (!isWanted()) return
      }
      await playback.select(page())
      if (isWanted()) await draw(0, isWanted)
    }).then(() => {
      if (opened === generation) isPreparing.value = false
    })
  }

  onMounted(open)
  watch(page, open)
  onBeforeUnmount(() => {
    generation += 1
    pause()
    lifetime.abort()
    closePlayback()
  })

  return {
    isPreparing,
    isRunning,
    failure,
    open,
    toggle(): void {
      if (isRunning.value) return pause()
      isRunning.value = true
      const started = generation
      clock.start(async () => {
        const time = clock.time()
        await append((isWanted) => draw(time, isWanted))
        return started === generation
      })
    },
    step(action: PlaybackAction): void {
      if (isPreparing.value || failure.value) return
      const time = clock.time()
      void append((isWanted) => draw(time, isWanted, action))
    },
  }
}

function widthOf(canvas: HTMLCanvasElement | null): number {
  const width = (canvas?.clientWidth || DEFAULT_WIDTH) * (window.devicePixelRatio || 1)
  return Math.min(MAX_WIDTH, Math.max(1, Math.ceil(width)))
}

function paint(canvas: HTMLCanvasElement | null, { width, height, pixels }: PlaybackPicture): void {
  const context = canvas?.getContext('2d')
  if (!canvas || !context) throw new Error(translate('desktop.shared.artifacts.preview.pptCanvasUnavailable'))
  if (!(pixels.buffer instanceof ArrayBuffer)) throw new ArtifactFailure('playbackFrame')
  if (canvas.width !== width) canvas.width = width
  if (canvas.height !== height) canvas.height = height
  const colours = new Uint8ClampedArray(pixels.buffer, pixels.byteOffset, pixels.byteLength)
  context.putImageData(new ImageData(colours, width, height), 0, 0)
}
