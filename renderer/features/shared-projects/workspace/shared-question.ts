/*
 * Decides whether a question can be answered here, decodes its prompt, offers its options and
 * forms the answer. The ids and values from `optionsOf` come back as `selected` in `answerTo`, so
 * the two must agree on them, above all on `yes` and `no`.
 */
import { ApprovalDecision, type InteractionResponse } from '@quillstead/agent-protocol/tool_records'
import type { InteractionKind } from '@quillstead/types/conversations'
import type { InteractionOption } from '../../../conversation/domain/snapshot.ts'
import { decodeInteractionPrompt, type InteractionPrompt } from '../../../conversation/ledger/interaction-documents.ts'
import { type MessageKey, translate } from '../../../shell/text/translate.ts'

const MAX_PROMPT_BYTES = 32 * 1024

/** Why a question can't be answered here, whatever it asks. */
export function questionObstacle(kind: InteractionKind, byteLength: string): MessageKey | undefined {
  if (kind === 'approval') return 'sharedProject.interactionDeviceRequired'
  if (kind === 'credential' || kind === 'oauth') return 'sharedProject.interactionSecure'
  // Exactly 32,768 bytes are still accepted.
  return Number(byteLength) > MAX_PROMPT_BYTES ? 'sharedProject.interactionPromptLarge' : undefined
}

/** Null when nobody can make sense of it. */
export function readQuestion(bytes: Uint8Array): InteractionPrompt | null {
  try {
    // Decoding is strict, so bytes that aren't UTF-8 end as null, just like a prompt that can't be
    // decoded.
    return decodeInteractionPrompt(new TextDecoder('utf-8', { fatal: true }).decode(bytes))
  } catch {
    return null
  }
}

export function optionsOf({ kind, options }: InteractionPrompt): InteractionOption[] {
  // The value serves as the id unless the option brings its own, which the later spread puts in
  // its place.
  if (kind !== 'confirm') return options.map((option) => ({ id: option.value, ...option }))
  return [
    { id: 'yes', value: 'yes', label: translate('sharedProject.interactionConfirm') },
    { id: 'no', value: 'no', label: translate('sharedProject.interactionDecline') },
  ]
}

/** What the home gets: a decision, or a document in JSON. */
export function answerTo(
  { kind }: InteractionPrompt,
  selected: readonly string[],
  words = '',
): InteractionResponse['response'] | string {
  switch (kind) {
    case 'confirm': {
      // Anything but `yes` denies, even an empty selection, so nothing is approved by default.
      const value = selected[0] === 'yes' ? ApprovalDecision.APPROVE : ApprovalDecision.DENY
      return { case: 'approval', value }
    }
    case 'text_input':
      return JSON.stringify({ text: words })
    case 'single_select':
      // A chosen option wins over typed words.
      return JSON.stringify({ value: selected[0] ?? words })
    case 'multi_select':
      // Typed words join the choices as one more value: `a` chosen and `b` typed give
      // `{"values":["a","b"]}`.
      return JSON.stringify({ values: words ? [...selected, words] : selected })
  }
}
