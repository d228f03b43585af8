import type { InteractionAnswerDocument } from '../../packages/types/src/interaction-documents.ts'
import { withFewEmptyLines } from '../../packages/types/src/visible-text.ts'

/** What the agent asks, as it stands in the conversation. */
export interface Question {
  kind: string
  title: string
  description?: string
  /** Of a call that needs leave. */
  arguments?: Record<string, unknown>
  effect?: string
  session_reusable?: boolean
  options?: { value: string; label: string; description?: string }[]
}

export type Answer = { decision: 'approve' | 'approve_session' | 'deny' } | { document: InteractionAnswerDocument }

/** The question with all that the user should know, and how to answer it. */
export function describeQuestion(question: Question): string {
  const { title, description, effect, options = [] } = question
  const { command } = question.arguments ?? {}
  const lines = [
    title,
    description,
    typeof command === 'string' && `  ${command}`,
    effect,
    ...options.map(({ label, description: more }, index) => `  ${index + 1}. ${label}${more ? ` – ${more}` : ''}`),
    waysToAnswer(question),
  ]
  return withFewEmptyLines(`\n${lines.filter(Boolean).join('\n')}\n`)
}

/** Answers null for words that are no answer to the question. */
export function readAnswer(question: Question, words: string): Answer | null {
  const text = words.trim()
  if (isDecision(question)) {
    const always = question.session_reusable ? /^a(lways)?$/i : /^$a/
    if (always.test(text)) return { decision: 'approve_session' }
    if (/^y(es)?$/i.test(text)) return { decision: 'approve' }
    return /^no?$/i.test(text) ? { decision: 'deny' } : null
  }
  if (text === '') return null
  if (question.kind === 'text_input') return { document: { text } }
  const choice = (word: string): string => question.options?.[Number(word) - 1]?.value ?? word
  if (question.kind === 'single_select') return { document: { value: choice(text) } }
  return { document: { values: [...new Set(text.split(',').map((word) => choice(word.trim())))] } }
}

function waysToAnswer(question: Question): string {
  if (isDecision(question)) return question.session_reusable ? 'yes, no, or always in this conversation' : 'yes or no'
  if (question.kind === 'text_input') return 'Write your answer.'
  const choice = question.kind === 'multi_select' ? 'Numbers with commas between' : 'A number'
  return `${choice}, or an answer of your own.`
}

function isDecision({ kind }: Question): boolean {
  return kind === 'approval' || kind === 'confirm'
}
