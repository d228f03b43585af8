/*
 * Runs one kernel session for an editor page and checks each reply before the caller gets it. A
 * call is encoded first, then goes through `#run`, which admits one at a time and decides what a
 * failure does to the page. `prepare` stores the view and the places of its objects and texts;
 * `query`, `pick` and `clear` send that view along and expect it back. So `prepare` has to succeed
 * before `query` and `pick`, while `inspect` works without a view.
 */
import type { ImageDecoderComponent, RasterBackend, ShapingBackend } from '../contracts/components.ts'
import { EditorPageComputationError } from '../contracts/errors.ts'
import { failuresOf, joinFailures } from '../contracts/failures.ts'
import type { EditorPageSession, KernelModule } from '../contracts/kernel.ts'
import { MAX_INPUT_BYTES, MAX_REQUEST_BYTES } from '../contracts/limits.ts'
import { fitsUtf8, readOrFree } from '../playback-client/codec.ts'
import { type DocumentInformation, type InspectionInput, requireInformation } from './document-information.ts'
import {
  objectsOfTexts,
  type PickQuery,
  type PickResult,
  type PreparedPage,
  requirePage,
  requirePicks,
  type WantedPage,
} from './page-view.ts'

export interface EditorPageRequest {
  page: { page: WantedPage }
}

export interface EditorPageInputs {
  material: Uint8Array
  fonts: Uint8Array
  decoder: ImageDecoderComponent
  shaping: ShapingBackend
  raster: RasterBackend
}

/**
 * One page in the editor. The kernel remembers what it has shown last, and answers questions about it. A refusal changes
 * nothing; any other failure closes the page.
 */
export class PresentationEditorPage {
  #session: EditorPageSession | null
  #view: string | null = null
  /**
   * Belongs to `#view`, as does `#textObjects`: `prepare` sets the three together. `clear` and
   * `close` reset only the view, which is enough, since `pick` stops without one.
   */
  #objectCount = 0
  #textObjects: readonly number[] = []
  #isClosed = false
  #isBusy = false

  constructor(kernel: KernelModule) {
    this.#session = new kernel.EditorPageSession()
  }

  get closed(): boolean {
    return this.#isClosed
  }

  get view(): string | null {
    return this.#view
  }

  /** Reads what a document is, and leaves the view alone. */
  inspect(input: InspectionInput, material: Uint8Array = new Uint8Array()): DocumentInformation {
    requireMaterial(material)
    const request = encode({ operation: 'inspect', input })
    return this.#run((session) => {
      const { status, info } = readReply(session.inspect(request, material))
      if (status !== 'inspected') throw new Error('Invalid editor document inspection reply')
      return requireInformation(info, input)
    })
  }

  prepare(request: EditorPageRequest, inputs: EditorPageInputs): PreparedPage {
    const { material, fonts, decoder, shaping, raster } = inputs
    requireMaterial(material, fonts)
    const text = encode({ operation: 'prepare', request })
    const { viewport, expectedSourceSha256, slide } = request.page.page
    // A copy made before the kernel runs, so the answer is measured against what was sent even if
    // the caller's object changes meanwhile.
    const wanted = structuredClone({ viewport, expectedSourceSha256, slide })
    return this.#run((session) => {
      const rendered = session.prepare(text, material, fonts, decoder, shaping, raster)
      const metadata = readOrFree(rendered, () => rendered.metadata, 'Editor page failed and release failed')
      // Consumes the picture before the JSON is parsed, so a reply that can't be read leaves
      // nothing to free.
      const pixels = rendered.take_pixels()
      const reply = JSON.parse(metadata) as EditorPageReply
      // Thrown as a plain error, this closes the page; a proper refusal has no pixels and leaves
      // through the next line as `EditorPageComputationError`.
      if (reply.status === 'error' && pixels.length > 0) throw new Error('Editor error included pixels')
      const page = requirePage(requireAccepted(reply), pixels, wanted)
      const textObjects = objectsOfTexts(page.info)
      // Set only after all checks, so a refused `prepare` leaves the former view and its places
      // usable.
      this.#view = page.view
      this.#objectCount = page.info.objects.length
      this.#textObjects = textObjects
      return page
    })
  }

  query(queries: readonly unknown[]): unknown[] {
    const view = this.#requireView()
    const request = encode({ operation: 'query', view, queries })
    return this.#run((session) => {
      const reply = readReply(session.command(request))
      return requireResults(reply, 'queried', view, queries.length, 'Invalid editor page query reply')
    })
  }

  pick(queries: readonly PickQuery[], raster: RasterBackend): PickResult[] {
    const view = this.#requireView()
    // Read before the call, for `requirePicks` to hold each result against the limit at the same
    // index.
    const limits = queries.map(({ maxHits }) => maxHits)
    const request = encode({ operation: 'pick', view, queries })
    return this.#run((session) => {
      const reply = readReply(session.pick(request, raster))
      const results = requireResults(reply, 'picked', view, limits.length, 'Invalid editor page picking reply')
      return requirePicks(results, limits, this.#objectCount, this.#textObjects)
    })
  }

  clear(): void {
    const view = this.#view
    if (view === null) return
    const request = encode({ operation: 'clear', view })
    this.#run((session) => {
      const reply = readReply(session.command(request))
      if (reply.status !== 'cleared' || reply.view !== view) throw new Error('Invalid editor page clear reply')
      this.#view = null
    })
  }

  /** A call that is running still ends first. */
  close(): void {
    this.#isClosed = true
    this.#view = null
    if (!this.#isBusy) this.#free()
  }

  #requireView(): string {
    if (this.#view === null) throw new Error('Editor page has not been prepared')
    return this.#view
  }

  #run<Result>(body: (session: EditorPageSession) => Result): Result {
    // Stands outside the `try`: a call made from inside another one is turned away without closing
    // the page or clearing the busy mark of the outer call.
    if (!this.#session || this.#isClosed || this.#isBusy) throw new Error('Editor page is closed or busy')
    this.#isBusy = true
    try {
      const result = body(this.#session)
      // `close` may have come while `body` ran, and then even a good result is dropped.
      if (this.#isClosed) throw new Error('Editor page closed during calculation')
      return result
    } catch (error) {
      if (!(error instanceof EditorPageComputationError)) this.#isClosed = true
      if (!this.#isClosed) throw error
      // `body` may have set a view after `close` had cleared it.
      this.#view = null
      // `#free` runs here since `close` skips it during a call. If releasing fails as well, both
      // errors go out in one `AggregateError`.
      throw joinFailures('Editor page failed and release failed', [error, ...failuresOf(() => this.#free())])
    } finally {
      this.#isBusy = false
    }
  }

  #free(): void {
    const session = this.#session
    // Forgotten before it is freed, so a second `close`, or a `free` that throws, can't lead to
    // another release.
    this.#session = null
    session?.free()
  }
}

interface EditorPageReply {
  status?: unknown
  error?: { error?: { message?: string } }
  view?: unknown
  info?: unknown
  results?: unknown
}

function encode(value: unknown): string {
  const text = JSON.stringify(value)
  if (!fitsUtf8(text, MAX_REQUEST_BYTES)) throw new RangeError('Editor request exceeds byte limit')
  return text
}

function requireMaterial(...inputs: unknown[]): void {
  // Each input has the limit to itself: two of 128 MiB pass, one byte more in either does not.
  const isUsable = inputs.every((input) => input instanceof Uint8Array && input.length <= MAX_INPUT_BYTES)
  if (!isUsable) throw new RangeError('Editor material exceeds byte limit')
}

function readReply(text: string): EditorPageReply {
  return requireAccepted(JSON.parse(text) as EditorPageReply)
}

function requireAccepted(reply: EditorPageReply): EditorPageReply {
  if (reply.status === 'error') throw new EditorPageComputationError(reply.error ?? {})
  return reply
}

function requireResults(
  reply: EditorPageReply,
  status: string,
  view: string,
  count: number,
  message: string,
): unknown[] {
  const { results } = reply
  const isAnswer = reply.status === status && reply.view === view && Array.isArray(results) && results.length === count
  if (!isAnswer) throw new Error(message)
  return results
}
