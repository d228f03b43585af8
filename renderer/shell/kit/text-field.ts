import { onScopeDispose } from 'vue'

export interface TextFieldHandlers {
  onCompositionStart(): void
  onCompositionEnd(event: Event): void
  onInput(event: Event): void
  /** The text that the control shows: rendering must not disturb what an input method is composing. */
  shownText(modelValue: string, control: TextControl | null): string
  /** When no input method composes anything any more: its word has been reported, or the field is gone. */
  whenComposed(): Promise<void>
}

export type TextControl = HTMLInputElement | HTMLTextAreaElement

/** Text entry that reports committed text only: an input method's unfinished composition stays in the control. */
export function useTextField(emit: (event: 'update:modelValue', value: string) => void): TextFieldHandlers {
  let composing = false
  let composition: PromiseWithResolvers<void> | undefined
  onScopeDispose(() => composition?.resolve(), true)

  return {
    onCompositionStart() {
      composing = true
      composition ??= Promise.withResolvers()
    },
    onCompositionEnd(event) {
      composing = false
      emit('update:modelValue', textControlOf(event).value)
      composition?.resolve()
      composition = undefined
    },
    onInput(event) {
      const { value } = textControlOf(event)
      if (!composing) emit('update:modelValue', value)
    },
    shownText: (modelValue, control) => (composing && control ? control.value : modelValue),
    whenComposed: async () => composition?.promise,
  }
}

/** Whoever is writing keeps the caret, whatever appears meanwhile. */
export function isWriting(): boolean {
  const { activeElement } = document
  return activeElement instanceof HTMLElement && activeElement.matches('input, textarea, [contenteditable]')
}

function textControlOf({ target }: Event): TextControl {
  if (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement) return target
  throw new TypeError('Quillstead text field input event requires an input or textarea target')
}
