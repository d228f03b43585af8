/*
 * Builds a question as a form inside a covering element and hands it back without attaching it.
 * Both buttons, submitting and Escape end in one inner function, which reports through `tell` and
 * makes the form inert; taking the element away is left to the caller.
 */
import { create } from '../panels/panel-layer.ts'
import { panelTexts } from '../panels/panel-texts.ts'
import type { Dialog, ViewInput } from '../wire.ts'

/** What the website asks, by `alert` for example. It stands still until the user has answered. */
export function drawDialog({ kind, message: asked, text }: Dialog, tell: (input: ViewInput) => void): HTMLElement {
  const texts = panelTexts()
  const isSignIn = kind === 'sign-in'
  const message = isSignIn ? `${texts.signInTo} ${asked}` : asked
  const field = create('input', { value: text, ariaLabel: isSignIn ? texts.userName : message })
  const password = create('input', { type: 'password', ariaLabel: texts.password })
  const fields = isSignIn
    ? [create('label', {}, texts.userName, field), create('label', {}, texts.password, password)]
    : [field]
  // Uses `form`, which is set further down. That works because this runs only from events, when
  // the form exists.
  const answer = (accept: boolean) => {
    if (form.inert) return
    // The website takes one answer.
    form.inert = true
    tell({ kind: 'dialog', accept, text: field.value, password: password.value })
  }
  const cancel = create('button', { type: 'button', textContent: texts.cancel, onclick: () => answer(false) })
  const form = create(
    'form',
    { role: 'alertdialog', ariaLabel: message },
    create('p', { textContent: message }),
    ...(kind === 'prompt' || isSignIn ? fields : []),
    create(
      'footer',
      {},
      ...(kind === 'alert' ? [] : [cancel]),
      create('button', { className: 'primary', textContent: texts.ok }),
    ),
  )
  form.onsubmit = (event) => {
    // Submitting would otherwise load a new document in place of the page.
    event.preventDefault()
    answer(true)
  }
  form.onkeydown = (event) => {
    event.stopPropagation()
    // An alert has no cancel button, yet Escape answers it as well, with `accept` false.
    if (event.key === 'Escape') answer(false)
  }
  return create('div', { className: 'veil' }, form)
}
