import type { CompletedPlaybackRaster, RenderedRaster } from '@quillstead/quilloffice/contracts/kernel'

/** A request that this engine refuses. Everything else that goes wrong ends the object that was asked. */
export class Refusal extends Error {
  override readonly name = 'Refusal'
  readonly code: 'unavailable' | 'invalid_input' | 'too_large' | 'raster_failed'

  constructor(code: Refusal['code'], message: string) {
    super(message)
    this.code = code
  }
}

export function refuse(code: Refusal['code'], message: string): never {
  throw new Refusal(code, message)
}

export function unavailable(capability: string): Refusal {
  return new Refusal('unavailable', `${capability} is not available in this version`)
}

/** The answer, or the refusal in words. */
export function replyTo(answer: () => object): string {
  try {
    return JSON.stringify(answer())
  } catch (error) {
    if (error instanceof Refusal) return errorReply(error)
    throw error
  }
}

export function errorReply({ code, message }: Refusal): string {
  return JSON.stringify({ status: 'error', error: { code, message } })
}

/** A drawn frame, or the refusal to draw one, which has no pixels. */
export function renderedRaster(metadata: string, pixels: Uint8Array = new Uint8Array()): RenderedRaster {
  let held: Uint8Array | null = pixels
  return {
    metadata,
    take_pixels() {
      if (!held) throw new Error('These pixels were taken')
      const taken = held
      held = null
      return taken
    },
    free: () => void (held = null),
  }
}

export function completedRaster(raster: RenderedRaster, invalidatesBackend: boolean): CompletedPlaybackRaster {
  return Object.assign(raster, { invalidates_backend: invalidatesBackend })
}
