import type { PresentationTemplateRef } from '@quillstead/types/presentation-template-ref'
import { translate, translateValue } from '../../../shell/text/translate.ts'
import type { PresentationTemplate, TemplateCompilation, TemplateJob } from './template-records.ts'

/** What a card shows: a template, a file that becomes one, or one that is still on its way to the service. */
export interface TemplateCardSubject {
  readonly item?: PresentationTemplate | undefined
  readonly job?: TemplateJob | undefined
  readonly uploadName?: string | undefined
}

export type TemplateCardState =
  | 'uploading'
  | 'stopping'
  | 'pending'
  | 'running'
  | 'failed'
  | 'cancelled'
  | 'publishing'
  | 'legacy'
  | 'ready'

/** What can be done about a card's state, besides looking at the template. */
export type TemplateCardAction = 'cancel-import' | 'retry-import' | 'retry-compilation' | 'upgrade-template'

/** Templates made of files by this protocol can be used as soon as they are there. */
const PROTOCOL = 'presentation-template-compilation/1'

export function templateCardState({ item, job, uploadName }: TemplateCardSubject): TemplateCardState {
  if (uploadName !== undefined) return 'uploading'
  if (job?.cancel_requested && !job.cancellation_acknowledged) return 'stopping'
  const { stage, status, activation_status }: Partial<TemplateCompilation> = item?.compilation ?? job ?? {}
  if (stage === 'queued' || stage === 'dependency_wait') return 'pending'
  if (stage === 'recompiling') return 'stopping'
  if (status === 'running' || status === 'pending' || status === 'failed' || status === 'cancelled') return status
  if (!item || !needsConversion(item)) return 'ready'
  const isPublishing = status === 'succeeded' && (item.scope === 'private' || activation_status === 'pending')
  return isPublishing ? 'publishing' : 'legacy'
}

export function isActive(state: TemplateCardState): boolean {
  return ['uploading', 'pending', 'running', 'stopping'].includes(state)
}

/** What a message can ask for, if the template is that far. */
export function selectableTemplate({ item, job }: TemplateCardSubject): PresentationTemplateRef | undefined {
  if (item) return needsConversion(item) ? undefined : item.template_ref
  return job?.status === 'succeeded' && job.protocol_version === PROTOCOL ? job.template_ref : undefined
}

export function templateCardAction(
  subject: TemplateCardSubject,
  { canUpgrade }: { canUpgrade: boolean },
): TemplateCardAction | undefined {
  const { item, job } = subject
  if (job && (job.stage === 'recompiling' || job.status === 'pending' || job.status === 'running')) {
    return 'cancel-import'
  }
  if (job?.status === 'failed' || job?.status === 'cancelled') return 'retry-import'
  if (item?.scope !== 'private') return undefined
  const state = templateCardState(subject)
  if (item.compilation && (state === 'failed' || state === 'cancelled')) return 'retry-compilation'
  return state === 'legacy' && canUpgrade ? 'upgrade-template' : undefined
}

export interface TemplateProgress {
  readonly label: string
  /** Absent while nobody knows how long it takes. */
  readonly pages?: { readonly done: number; readonly total: number }
}

export function templateProgress(subject: TemplateCardSubject): TemplateProgress {
  const {
    stage = '',
    total_pages: total = 0,
    verified_pages: verified = 0,
  }: Partial<TemplateCompilation> = subject.item?.compilation ?? subject.job ?? {}
  const isCounted = total > 0 && !['parsing', 'rendering', 'saving'].includes(stage)
  return {
    label: stageText(stage) || stateText(templateCardState(subject)),
    ...(isCounted && { pages: { done: Math.min(verified, total), total } }),
  }
}

export function stateText(state: TemplateCardState): string {
  return state === 'ready' ? '' : translate(`desktop.vnext.conversation.composer.templates.card.${state}`)
}

/** Empty for steps that nobody has named. */
export function stageText(stage: string): string {
  return translateValue('desktop.vnext.conversation.composer.templates.card.stages', stage, undefined, '')
}

/** Why a template has failed, as far as that is known. */
export function templateFailure({ item, job }: TemplateCardSubject): string {
  if (item?.scope === 'public') return translate('desktop.vnext.conversation.composer.templates.unavailable')
  const known = 'desktop.vnext.conversation.composer.templates.jobs.errors'
  return (
    translateValue(known, job?.error_code ?? '', undefined, '') ||
    translate('desktop.vnext.conversation.composer.templates.jobs.failedHint')
  )
}

function needsConversion({ requires_conversion, authoring_format }: PresentationTemplate): boolean {
  return requires_conversion || authoring_format === 'legacy'
}
