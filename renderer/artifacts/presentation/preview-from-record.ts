import { isJsonObject } from '@quillstead/types/json-object'
import { translate } from '../../shell/text/translate.ts'
import type { PresentationPreview, PresentationRecord } from '../model/presentation-record.ts'

/** A presentation whose slides exist as pictures, as the preview shows it. */
export function presentationPreviewFromRecord(record: ShownRecord): PresentationPreview {
  const { slides, slidespec, office, quality = null, editable } = record
  const pages = isJsonObject(slidespec) && Array.isArray(slidespec.pages) ? slidespec.pages.length : 0
  const isOutdated = editable && pages !== slides.length
  return {
    slides: slides.map(({ page_id, title, image_url, left_out }, index) => {
      return { index, pageId: page_id, title, paragraphs: [], imageDataUrl: image_url, leftOut: left_out }
    }),
    totalSlides: slides.length,
    ...(office && { office }),
    quality,
    renderSource: 'authoritative',
    warning: isOutdated ? translate('desktop.shared.artifacts.preview.pptSourceMismatch') : '',
  }
}

/** Presentations that can be edited come from elsewhere. */
type ShownRecord = Omit<PresentationRecord, 'editable'> & { editable: boolean }
