/*
 * Opens a kernel session for a page and hands it out as a playback once the kernel's answer
 * matches the request. Both ways give a new session to `initialize`, send the prepare request
 * through the owner and compare the reported info with the wanted values before the playback is
 * built. An author request names its document by a digest, while a source request comes with the
 * bytes of the file and fonts, a decoder and a shaping backend.
 */
import type { ImageDecoderComponent, ShapingBackend } from '../contracts/components.ts'
import type { KernelModule } from '../contracts/kernel.ts'
import { encode, inputBytes, requireResponse, requireStatus } from './codec.ts'
import { type DeliveryInputs, type DeliveryRequest, prepareDeliveryInputs } from './delivery-inputs.ts'
import { type PlaybackBinding, sameBinding, type Unproven } from './identity.ts'
import { initialize } from './owner.ts'
import { AuthorPlayback, type PlaybackInfo, SourcePlayback } from './playback.ts'
import { sameViewport, type Viewport } from './viewport.ts'

export interface AuthorPlaybackRequest {
  binding: PlaybackBinding
  slide: string
  snapshot: { semanticDigest: string }
  viewport: Viewport
}

export interface SourcePlaybackRequest {
  binding: PlaybackBinding
  page: { page: { slide: string; expectedSourceSha256: string; viewport: Viewport } }
}

export interface SourcePlaybackInputs {
  /** The .pptx. */
  source: Uint8Array
  fonts: Uint8Array
  decoder: ImageDecoderComponent
  shaping: ShapingBackend
}

/** Makes frames of pages. Keeps nothing but the playbacks that it hands out, and loads nothing. */
export class WasmPlayback {
  readonly #kernel: KernelModule

  constructor(kernel: KernelModule) {
    this.#kernel = kernel
  }

  prepareAuthor(request: AuthorPlaybackRequest): AuthorPlayback {
    return initialize(new this.#kernel.PlaybackSession(), (owner) => {
      const info = owner.run((session) => {
        const { binding, slide, snapshot, viewport } = request
        // A copy, so that a later change to the caller's request can't alter what the reply is
        // compared with.
        const wanted = structuredClone({ binding, slide, documentSha256: snapshot.semanticDigest, viewport })
        const reply = session.command(encode({ operation: 'prepare', request }))
        return requirePrepared(requireStatus('author', reply, 'prepared').info, wanted)
      })
      return new AuthorPlayback(owner, info)
    })
  }

  prepareSource(request: SourcePlaybackRequest, inputs: SourcePlaybackInputs): SourcePlayback {
    return initialize(new this.#kernel.PptxPlaybackSession(), (owner) => {
      const info = owner.run((session) => {
        const [source, fonts] = [inputBytes(inputs.source), inputBytes(inputs.fonts)]
        const { slide, expectedSourceSha256, viewport } = request.page.page
        const wanted = structuredClone({
          binding: request.binding,
          slide,
          sourceSha256: expectedSourceSha256,
          viewport,
        })
        const text = encode({ operation: 'prepare', request })
        const reply = session.prepare(text, source, fonts, inputs.decoder, inputs.shaping)
        return requirePrepared(requireStatus('source', reply, 'prepared').info, wanted)
      })
      return new SourcePlayback(owner, info)
    })
  }

  /** Tests a published presentation once, and answers what its pages need to be played. */
  prepareDeliveryInputs(request: DeliveryRequest, contents: Uint8Array): DeliveryInputs {
    return prepareDeliveryInputs(this.#kernel, request, contents)
  }
}

/**
 * Each way sets one of the two digests and leaves the other undefined.
 */
type WantedPlayback = Pick<PlaybackInfo, 'binding' | 'slide' | 'documentSha256' | 'sourceSha256' | 'viewport'>

function requirePrepared(info: unknown, wanted: WantedPlayback): PlaybackInfo {
  const made = info as Unproven<PlaybackInfo> | undefined
  // The wanted slide is a string, so equality also rules out a missing info, and the lines below
  // can read `made` directly.
  requireResponse(sameBinding(made?.binding, wanted.binding) && made?.slide === wanted.slide)
  // The digest that isn't wanted must be absent from the reply: info for a source playback that
  // also carries a `documentSha256` is refused.
  requireResponse(made.documentSha256 === wanted.documentSha256 && made.sourceSha256 === wanted.sourceSha256)
  // A session that was just prepared has to report revision 0, along with exactly the viewport
  // that was asked for.
  requireResponse(made.viewportRevision === 0 && sameViewport(made.viewport, wanted.viewport))
  return info as PlaybackInfo
}
