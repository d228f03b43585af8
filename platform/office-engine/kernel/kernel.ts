/*
 * Puts together the object through which callers reach the engine. Two of its entries do real
 * work, `prepare_delivery_playback` and `PptxPlaybackSession`: the first gives the page requests
 * with which the second is prepared. The others keep to the shape of the contract and answer with
 * a refusal.
 */
import type {
  EditorPageSession,
  KernelModule,
  PlaybackSession,
  PreparedPlaybackRaster,
} from '@quillstead/quilloffice/contracts/kernel'
import { openResvg } from '../open-resvg.ts'
import { type DeliveryRequest, prepareDelivery } from './delivery.ts'
import { PptxPlayback } from './pptx-playback.ts'
import { completedRaster, errorReply, renderedRaster, replyTo, unavailable } from './replies.ts'

/** The kernel plays published presentations. What it can't do it refuses, and never pretends. */
export async function createKernel(compiled: WebAssembly.Module): Promise<KernelModule> {
  // Awaited before the kernel is handed out, so that no session can draw before the library is
  // open.
  await openResvg(compiled)
  return {
    dispatch_json: () => errorReply(EDITING),
    page_placements: () => errorReply(EDITING),
    paragraph_interaction: () => errorReply(EDITING),
    analyze_text() {
      const { code, message } = unavailable('The analysis of texts')
      return JSON.stringify({ status: 'error', code, message, error: { code, message } })
    },
    // Parsing happens inside `replyTo`, but only a `Refusal` becomes a reply there: text that
    // isn't JSON makes this call throw.
    prepare_delivery_playback: (request, contents) =>
      replyTo(() => prepareDelivery(JSON.parse(request) as DeliveryRequest, contents)),
    EditorPageSession: NoEditorPage,
    PlaybackSession: NoAuthorPlayback,
    PptxPlaybackSession: PptxPlayback,
  }
}

/**
 * These are set when the module loads, before `createKernel` can be called. `EDITING` has to stay
 * above `NO_EDITOR_PAGE`, which is built from it at once.
 */
const EDITING = unavailable('Editing presentations')
const AUTHOR_PLAYBACK = unavailable('Playing a presentation while it is edited')

class NoEditorPage implements EditorPageSession {
  inspect = (): string => NO_EDITOR_PAGE
  command = (): string => NO_EDITOR_PAGE
  pick = (): string => NO_EDITOR_PAGE
  prepare = () => renderedRaster(NO_EDITOR_PAGE)
  free(): void {}
}

/** Pages of the editor have their reasons one level deeper. */
const NO_EDITOR_PAGE = JSON.stringify({
  status: 'error',
  error: { error: { code: EDITING.code, message: EDITING.message } },
})

class NoAuthorPlayback implements PlaybackSession {
  command = (): string => errorReply(AUTHOR_PLAYBACK)
  render = () => renderedRaster(errorReply(AUTHOR_PLAYBACK))
  complete_render = () => completedRaster(renderedRaster(errorReply(AUTHOR_PLAYBACK)), false)
  complete_validation = () => completedRaster(renderedRaster(errorReply(AUTHOR_PLAYBACK)), false)
  free(): void {}

  /**
   * Preparing doesn't throw: the refusal stands in `failure`. Whoever begins all the same gets it
   * thrown.
   */
  prepare_render(): PreparedPlaybackRaster {
    const refuse = (): never => {
      throw AUTHOR_PLAYBACK
    }
    return { failure: errorReply(AUTHOR_PLAYBACK), begin: refuse, begin_validation: refuse, free() {} }
  }
}
