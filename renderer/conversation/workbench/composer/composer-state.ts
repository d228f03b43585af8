import type { ComposerAttachment } from '../../../agent-runtime/open-conversation/composer-attachments.ts'
import type { ComposerOperation } from '../../../agent-runtime/open-conversation/conversation-controller.ts'

export interface ComposerState {
  readonly kind:
    | 'disabled'
    | 'offline'
    | 'submitting'
    | 'streaming'
    | 'stopping'
    | 'uploading'
    | 'failed'
    | 'drafting'
    | 'ready'
    | 'empty'
  /** Whether what surrounds the text can be changed. The text itself always can, unless the composer is disabled. */
  readonly canEdit: boolean
  readonly canSubmit: boolean
  readonly canStop: boolean
  /** Why nothing can be sent now. */
  readonly submitBlockReason?: SubmitBlockReason | undefined
  readonly submitLabelKey: 'send' | 'waitingNetwork' | 'sending' | 'stopping' | 'prepareAttachment' | 'resend'
}

export type SubmitBlockReason =
  | 'disabled'
  | 'offline'
  | 'submitting'
  | 'active_run'
  | 'stopping'
  | 'attachment_pending'
  | 'attachment_failed'
  | 'empty'
  | 'no_recipient'

export interface ComposerFacts {
  draft: string
  attachments: readonly Pick<ComposerAttachment, 'status'>[]
  operation: ComposerOperation
  disabled?: boolean
  /** Attachments alone say nothing. */
  submitRequiresText?: boolean
  /** Nobody can get the message yet, though it can be written. */
  lacksRecipient?: boolean
}

export function deriveComposerState(facts: ComposerFacts): ComposerState {
  const { draft, attachments, operation } = facts
  if (facts.disabled) return DISABLED
  const underWay = UNDER_WAY[operation]
  if (underWay) return underWay
  if (attachments.some(({ status }) => ['queued', 'uploading', 'removing'].includes(status))) return UPLOADING

  const hasFailedFile = attachments.some(({ status }) => status === 'failed')
  const reason: SubmitBlockReason | undefined = hasFailedFile
    ? 'attachment_failed'
    : !hasContent(facts)
      ? 'empty'
      : facts.lacksRecipient
        ? 'no_recipient'
        : undefined
  const settled = { canEdit: true, canSubmit: !reason, canStop: false, submitBlockReason: reason }
  if (operation === 'failed' || hasFailedFile) return { ...settled, kind: 'failed', submitLabelKey: 'resend' }
  const kind = reason === 'empty' ? 'empty' : draft.trim() ? 'drafting' : 'ready'
  return { ...settled, kind, submitLabelKey: 'send' }
}

/** Whether there is anything to send. */
export function hasContent({ draft, attachments, submitRequiresText }: ComposerFacts): boolean {
  return draft.trim() !== '' || (!submitRequiresText && attachments.length > 0)
}

/** How far the field has grown from one line to its full height, from 0 to 1. */
export function composerGrowthRatio(fieldHeight: number): number {
  return Math.min(1, Math.max(0, (fieldHeight - ONE_LINE_PX) / GROWTH_PX))
}

const ONE_LINE_PX = 42
const GROWTH_PX = 96

const BLOCKED = { canEdit: true, canSubmit: false, canStop: false }

const DISABLED: ComposerState = {
  ...BLOCKED,
  kind: 'disabled',
  canEdit: false,
  submitBlockReason: 'disabled',
  submitLabelKey: 'send',
}

const UPLOADING: ComposerState = {
  ...BLOCKED,
  kind: 'uploading',
  submitBlockReason: 'attachment_pending',
  submitLabelKey: 'prepareAttachment',
}

const UNDER_WAY: Partial<Record<ComposerOperation, ComposerState>> = {
  offline: { ...BLOCKED, kind: 'offline', submitBlockReason: 'offline', submitLabelKey: 'waitingNetwork' },
  submitting: {
    ...BLOCKED,
    kind: 'submitting',
    canEdit: false,
    submitBlockReason: 'submitting',
    submitLabelKey: 'sending',
  },
  streaming: {
    ...BLOCKED,
    kind: 'streaming',
    canStop: true,
    submitBlockReason: 'active_run',
    submitLabelKey: 'send',
  },
  stopping: { ...BLOCKED, kind: 'stopping', submitBlockReason: 'stopping', submitLabelKey: 'stopping' },
}
