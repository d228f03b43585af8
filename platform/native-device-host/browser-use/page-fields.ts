import type { Protocol } from 'devtools-protocol'
import { DeviceHostError } from '../errors.ts'
import type { PageNode } from './page-frames.ts'
import type { SeenElement } from './page-observation.ts'

/** What becomes of a text in the field that was clicked for it. */
export interface FieldState {
  /** 'set': it has the text already. 'text': what it holds is selected, and the text can be typed over it. */
  way: 'set' | 'text' | 'none'
  /** How this kind of field wants it. */
  format: string
}

/** Gets a field ready to take this text instead of what it holds. Where a click opens a field, that one counts. */
export function prepareField(element: PageNode, text: string): Promise<FieldState> {
  return callOn(element, PREPARE_FIELD, text) as Promise<FieldState>
}

/** What the field holds. Null for a password, which nobody is told. */
export function readField(element: PageNode): Promise<string | null> {
  return callOn(element, READ_FIELD) as Promise<string | null>
}

export async function select(element: SeenElement, wanted: string): Promise<void> {
  const isDone = await callOn(element, SELECT_OPTION, wanted)
  if (!isDone) throw new DeviceHostError('INVALID_BROWSER_ACTION', `${element.label} has no choice "${wanted}"`)
}

async function callOn(
  { documents, backendNodeId }: PageNode,
  functionDeclaration: string,
  ...values: string[]
): Promise<unknown> {
  const { object } = await documents.devtools<Protocol.DOM.ResolveNodeResponse>('DOM.resolveNode', { backendNodeId })
  const { objectId } = object
  const { result } = await documents.devtools<Protocol.Runtime.CallFunctionOnResponse>('Runtime.callFunctionOn', {
    functionDeclaration,
    objectId,
    arguments: values.map((value) => ({ value })),
    returnByValue: true,
  })
  return result.value as unknown
}

/** Answers the element itself if it takes text, else what has the keyboard in its document. */
const FIND_FIELD = `(element) => {
  const takesText = (node) => node?.isContentEditable || /^(INPUT|TEXTAREA)$/.test(node?.nodeName)
  let focused = element.ownerDocument.activeElement
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement
  return [element, focused].find(takesText)
}`

/**
 * Fields for dates and the like have parts of their own, which no typed text fills in. Frameworks look for changes behind
 * the back of a field's own "value".
 */
const PREPARE_FIELD = `function (text) {
  const field = (${FIND_FIELD})(this)
  if (!field || field.disabled || field.readOnly) return { way: 'none', format: '' }
  if (!('value' in field)) {
    getSelection().selectAllChildren(field)
    return { way: 'text', format: '' }
  }
  const formats = {
    date: '2030-12-31', month: '2030-12', week: '2030-W52', time: '18:30', 'datetime-local': '2030-12-31T18:30',
    color: '#1a2b3c', range: String(field.max || 100),
  }
  const format = formats[field.type]
  if (!format) {
    field.select()
    return { way: /^(checkbox|radio|file|submit|button|image|reset)$/.test(field.type) ? 'none' : 'text', format: '' }
  }
  const { set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')
  const former = field.value
  set.call(field, text.trim())
  const isSame = field.value.toLowerCase() === text.trim().toLowerCase()
  const isSet = /range|color/.test(field.type) ? isSame : field.value !== '' || text === ''
  if (!isSet) set.call(field, former)
  else for (const event of ['input', 'change']) field.dispatchEvent(new Event(event, { bubbles: true }))
  return { way: isSet ? 'set' : 'none', format }
}`

const READ_FIELD = `function () {
  const field = (${FIND_FIELD})(this)
  return field?.type === 'password' ? null : field?.value ?? field?.innerText ?? ''
}`

const SELECT_OPTION = `function (wanted) {
  const option = [...(this.options ?? [])].find((one) => one.label.trim() === wanted.trim() || one.value === wanted)
  if (!option) return false
  option.selected = true
  this.dispatchEvent(new Event('input', { bubbles: true }))
  this.dispatchEvent(new Event('change', { bubbles: true }))
  return true
}`
