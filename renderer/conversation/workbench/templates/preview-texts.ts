/*
 * Chooses the wording around a template preview: the state of a page, the text in place of its
 * picture, and the label of the main button. Each function tests its cases in order and the first
 * match wins, so the order of the checks is part of the result. The keys share one prefix, which
 * `say` adds.
 */
import { translate, translateValue } from '../../../shell/text/translate.ts'
import { stageText } from './template-card-state.ts'
import type { TemplatePreview, TemplatePreviewPage } from './template-records.ts'

export type TemplatePreviewView = 'converted' | 'original'

interface PageContext {
  readonly view: TemplatePreviewView
  /** The template is being made. */
  readonly processing: boolean
  readonly loading: boolean
}

/** How far a page is. */
export function pageStatusText(page: TemplatePreviewPage | undefined, { view, processing, loading }: PageContext) {
  if (view === 'original') return say('comparison.original')
  // No page yet means that it is still to come while something loads or is being made, and
  // otherwise that there is none.
  if (!page) return say(loading || processing ? 'comparison.extracting' : 'noPreview')
  if (page.status === 'queued' || page.status === 'processing') {
    // A stage without a text of its own yields an empty string, hence `||` and not `??`.
    return stageText(page.stage) || say('comparison.processing')
  }
  return pageWord(page)
}

/** The same in one word. */
export function pageWord({ status }: TemplatePreviewPage): string {
  // The empty fallback leaves a status without a translation blank.
  return translateValue('desktop.vnext.conversation.composer.templates.comparison', status, undefined, '')
}

/** What stands in place of a page's picture. */
export function placeholderText(
  page: TemplatePreviewPage | undefined,
  context: PageContext & { hasPreview: boolean; hasFailed: boolean },
): string {
  const { view, processing, loading, hasPreview, hasFailed } = context
  if (loading && !hasPreview) return say('previewLoading')
  // A page that counts as ready but still needs a placeholder has no picture to show, which reads
  // as a failure.
  const isPictureMissing = view === 'converted' && page?.status === 'ready'
  // A failed read alone is not enough: with an earlier preview at hand, the page's own state is
  // told instead.
  if ((hasFailed && !hasPreview) || isPictureMissing) return say('previewFailed')
  // Has to come before the call below, which would answer the original view with its title.
  if (view === 'original') return say(processing ? 'comparison.extracting' : 'noPreview')
  return pageStatusText(page, context)
}

/** What the main button says: it uses the template, or tells why not yet. */
export function primaryText(preview: TemplatePreview | undefined, processing: boolean): string {
  // A reference makes the template usable, so it wins even while processing goes on.
  if (preview?.template_ref) return say('use')
  if (processing) return say('comparison.processing')
  const { status } = preview?.compilation ?? {}
  if (status === 'succeeded') return say('card.publishing')
  // With no preview, or a status not handled above, the text is `card.legacy`.
  return say(status === 'failed' || status === 'cancelled' ? `card.${status}` : 'card.legacy')
}

type Text =
  | 'comparison.original'
  | 'comparison.extracting'
  | 'comparison.processing'
  | 'noPreview'
  | 'previewLoading'
  | 'previewFailed'
  | 'use'
  | 'card.publishing'
  | 'card.failed'
  | 'card.cancelled'
  | 'card.legacy'

/**
 * The union keeps the keys literal, so a misspelt one fails type checking.
 */
function say(text: Text): string {
  return translate(`desktop.vnext.conversation.composer.templates.${text}`)
}
