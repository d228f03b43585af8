import { create } from '../panels/panel-layer.ts'
import { panelTexts } from '../panels/panel-texts.ts'
import type { ViewChange, ViewInput } from '../wire.ts'

/** What the website asks with `alert`, `confirm` or `prompt`. It stands still until the user has answered. */
export function drawDialog(
  { kind, message, text }: NonNullable<ViewChange['dialog']>,
  tell: (input: ViewInput) => void,
): HTMLElement {
  const texts = panelTexts()
  const field = create('input', { value: text, ariaLabel: message })
  const answer = (accept: boolean) => {
    if (form.inert) return
    // The website takes one answer.
    form.inert = true
    tell({ kind: 'dialog', accept, text: field.value })
  }
  const cancel = create('button', { type: 'button', textContent: texts.cancel, onclick: () => answer(false) })
  const form = create(
    'form',
    { role: 'alertdialog', ariaLabel: message },
    create('p', { textContent: message }),
    ...(kind === 'prompt' ? [field] : []),
    create(
      'footer',
      {},
      ...(kind === 'alert' ? [] : [cancel]),
      create('button', { className: 'primary', textContent: texts.ok }),
    ),
  )
  form.onsubmit = (event) => {
    event.preventDefault()
    answer(true)
  }
  form.onkeydown = (event) => {
    event.stopPropagation()
    if (event.key === 'Escape') answer(false)
  }
  return create('div', { className: 'veil' }, form)
}
