/*
 * Has the kernel turn a published presentation into what is needed to play its pages, and passes
 * the result on when it matches the request. The request goes out encoded beside the packed bytes,
 * and the decoded reply counts as unproven until profile, document, revision, source and pages
 * have been compared with what was asked for. A refusal becomes a `DeliveryPlaybackError`, and any
 * mismatch an invalid response.
 */
import { DeliveryPlaybackError, type KernelDiagnostic } from '../contracts/errors.ts'
import type { KernelModule } from '../contracts/kernel.ts'
import { MAX_FRAME_SIDE } from '../contracts/limits.ts'
import { decode, encode, inputBytes, requireResponse } from './codec.ts'
import type { Unproven } from './identity.ts'
import { fitsViewport, type Viewport } from './viewport.ts'

/** A published presentation, whose pieces lie behind each other in one buffer. */
export interface DeliveryRequest {
  /** Of the frames, in pixels. */
  width: number
  /**
   * Without a height a page must be exactly `width` wide. With one, the two are a box that the
   * page has to fit into.
   */
  height?: number | null
  delivery: {
    bundle: { pptxAssetId: string; previews: readonly { pageId: string }[] }
    /** Places are decimal texts. */
    contents: readonly { assetId: string; byteOffset: string; byteLength: string }[]
    expected: { documentId: string; revision: string }
  }
}

/** With these each page can be played. */
export interface DeliveryInputs {
  profile: string
  documentId: string
  revision: string
  source: { id: string; sha256: string }
  pages: { pageId: string; request: DeliveredPage }[]
}

/** What `prepareSource` wants as the page. */
export interface DeliveredPage {
  page: { viewport: Viewport; expectedSourceSha256: string; slide: string }
}

const PROFILE = 'delivery-playback-inputs-v1-draft'

export function prepareDeliveryInputs(
  kernel: KernelModule,
  request: DeliveryRequest,
  contents: Uint8Array,
): DeliveryInputs {
  const packed = inputBytes(contents)
  const reply = decode(kernel.prepare_delivery_playback(encode(request), packed))
  if (reply.status === 'error') throw new DeliveryPlaybackError(reply.error as KernelDiagnostic)
  requireResponse(reply.status === 'prepared' && isWanted(reply.inputs as Unproven<DeliveryInputs>, request))
  return reply.inputs as DeliveryInputs
}

function isWanted(inputs: Unproven<DeliveryInputs>, { width, height, delivery }: DeliveryRequest): boolean {
  const { bundle, expected } = delivery
  const isSamePage = (page: Unproven<DeliveryInputs['pages'][number]> | undefined, index: number): boolean => {
    const { viewport, expectedSourceSha256 } = page?.request?.page ?? {}
    // With `width` 100, a page 99 wide passes if the height is 60, and fails if the height is null
    // or left out.
    const isWide = (height ?? null) !== null || viewport?.width === width
    return (
      page?.pageId === bundle.previews[index]?.pageId &&
      expectedSourceSha256 === inputs?.source?.sha256 &&
      isWide &&
      fitsViewport(viewport, { width, height: height ?? MAX_FRAME_SIDE })
    )
  }
  // Pages are compared by index, so they must be as many as the previews and in the same order.
  return (
    inputs?.profile === PROFILE &&
    inputs.documentId === expected.documentId &&
    inputs.revision === expected.revision &&
    inputs.source?.id === bundle.pptxAssetId &&
    Array.isArray(inputs.pages) &&
    inputs.pages.length === bundle.previews.length &&
    inputs.pages.every(isSamePage)
  )
}
