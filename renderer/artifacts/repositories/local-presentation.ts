/*
 * Turns the drawing of a local .pptx into a record whose pictures are fetched page by page. One
 * function passes a failed drawing on as an error, the other logs it and gives undefined. The
 * record carries a page source that holds the newest set of picture addresses and replaces it when
 * a picture can't be fetched.
 */
import type { WorkspacePresentationBundle } from '@quillstead/types/workspace-files'
import { requireCommandResult } from '../../shell/bridge/desktop-bridge.ts'
import { type LocalFileOptions, readLocalPresentation } from '../../shell/bridge/local-files.ts'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { messageOf } from '../../shell/diagnostics/thrown-values.ts'
import { ArtifactFailure } from '../model/artifact-failure.ts'
import type { PresentationPageSource, PresentationRecord } from '../model/presentation-record.ts'

/** Undefined when the slides can't be drawn. What the file holds then tells why, or shows its texts. */
export async function findLocalPresentation(
  path: string,
  options?: LocalFileOptions,
): Promise<PresentationRecord | undefined> {
  try {
    return await readLocalPresentationRecord(path, options)
  } catch (error) {
    getLogger('LocalPresentation').warn('The slides could not be drawn', { path, error: messageOf(error) })
    return undefined
  }
}

/** A .pptx on this computer, by pictures of its slides. */
export async function readLocalPresentationRecord(
  path: string,
  options?: LocalFileOptions,
): Promise<PresentationRecord> {
  const readBundle = async () => requireCommandResult(await readLocalPresentation(path, options))
  const bundle = await readBundle()
  const { slidespec, slidespec_path, slides } = bundle
  // The slides go out without addresses, because these end; pictures are to be had through
  // `office.readPage`.
  return {
    path,
    editable: false,
    slides: slides.map((slide) => ({ ...slide, image_url: '' })),
    ...(slidespec_path && { slidespec_path, slidespec }),
    quality: null,
    office: pageSource(bundle, readBundle),
  }
}

/** The addresses of the pictures end after a while. Then it asks for new ones, once for all slides. */
function pageSource(
  bundle: WorkspacePresentationBundle,
  readBundle: () => Promise<WorkspacePresentationBundle>,
): PresentationPageSource {
  let current = bundle
  // Set only while a renewal runs, so that pages failing meanwhile can wait for the same one.
  let renewal: Promise<void> | undefined

  function fetchPage({ slides }: WorkspacePresentationBundle, index: number, signal?: AbortSignal): Promise<Response> {
    const url = slides[index]?.image_url
    if (!url) throw new ArtifactFailure('pageIndex')
    return fetch(url, { signal })
  }

  async function renew(): Promise<void> {
    try {
      current = await readBundle()
    } finally {
      // Cleared after a failure as well, or every later page would wait on the same rejected
      // promise.
      renewal = undefined
    }
  }

  return {
    mode: 'editor',
    claims: [],
    async readPage(index, signal) {
      // Remembers which addresses were tried. If pages 0 and 1 both fail on the first bundle, one
      // starts the renewal and the other joins it. A page whose failure arrives after the exchange
      // finds `current` changed and goes straight to the new address. There is one second try, and
      // a fetch that rejects, as on abort, gets none.
      const asked = current
      let response = await fetchPage(asked, index, signal)
      if (!response.ok) {
        if (asked === current) await (renewal ??= renew())
        response = await fetchPage(current, index, signal)
      }
      if (!response.ok) throw new ArtifactFailure('presentationNotDrawn')
      return new Uint8Array(await response.arrayBuffer())
    },
  }
}
