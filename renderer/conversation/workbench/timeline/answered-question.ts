import { membersOrNone } from '@quillstead/types/json-object'
import { listOrEmpty, textOrNumber } from '@quillstead/types/untested-values'

/** A question with its answer, as a card shows both. */
export interface AnsweredQuestion {
  readonly type: string
  readonly title?: string
  readonly description: string
  readonly options: ReadonlyArray<{ readonly id: string; readonly label: string; readonly description: string }>
  readonly selected: ReadonlySet<string>
  readonly input: string
  /** Nobody has answered in time. */
  readonly byTimeout: boolean
  /** Absent when nothing is to be said but that it is over. */
  readonly state?: QuestionState
}

export type QuestionState = (typeof STATES)[number]

const STATES = ['pending', 'submitted', 'timeout', 'cancelled', 'skipped', 'failed'] as const

/** What the question and its answer say themselves wins over what stands beside them, also when it is empty. */
export function answeredQuestionOf(data: Readonly<Record<string, unknown>>): AnsweredQuestion {
  const asked = (key: string) => memberOf(data['arguments'], data, key)
  const answered = (key: string) => memberOf(data['result'], data, key)
  const title = asked('title')
  const status = answered('status')
  const state = STATES.find((each) => each === status)
  return {
    type: asked('interaction_type') === undefined ? 'single_select' : textOrNumber(asked('interaction_type')),
    ...(title !== undefined && { title: textOrNumber(title) }),
    description: textOrNumber(asked('description')),
    options: listOrEmpty(asked('options')).map((option) => {
      const { id, label, description } = membersOrNone(option)
      return { id: textOrNumber(id), label: textOrNumber(label), description: textOrNumber(description) }
    }),
    selected: new Set(listOrEmpty(answered('selected_options')).map(textOrNumber)),
    input: textOrNumber(answered('user_input')),
    byTimeout: answered('timeout_used_preselected') === true,
    ...(state && { state }),
  }
}

/** What the user has said, in a few words. Empty where nobody has answered. */
export function answerText({ options, selected, input }: AnsweredQuestion): string {
  const chosen = options.filter(({ id }) => selected.has(id)).map(({ label }) => label)
  return [...chosen, input].filter(Boolean).join(', ')
}

function memberOf(first: unknown, second: Readonly<Record<string, unknown>>, key: string): unknown {
  const own = membersOrNone(first)
  return Object.hasOwn(own, key) ? own[key] : Object.hasOwn(second, key) ? second[key] : undefined
}
