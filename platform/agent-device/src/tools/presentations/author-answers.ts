import type { Finding } from '@quillstead/office-engine/writing/page'
import type { ContentRef } from '@quillstead/types/product-record'
import type { Draft } from '../../presentations/drafts.ts'
import type { Operation } from './author-arguments.ts'

/** What a call comes to. Pages show it too. */
export interface AuthorAnswer {
  version: 'presentation-authoring-tool-result/1'
  status: 'completed' | 'needs_revision'
  operation: Operation
  draft?: { draft_id: string; page_ids: readonly string[] }
  value?: unknown
  /** What has been read of a whole. */
  pointer?: string
  requires_narrower_pointer?: true
  diagnostics?: readonly Diagnostic[]
  decision?: 'passed' | 'needs_revision'
  /** Slides that have changed, as people see them. */
  previews?: readonly { page_id: string; image: ContentRef }[]
  /** Pictures for models that see, with several slides each. */
  sheets?: readonly string[]
  artifact?: { status: 'ready'; artifact_id: string; version: number; title: string }
  /** For the model. */
  next?: string
}

/** Of a slide, unless that couldn't be made. */
export interface Diagnostic {
  message: string
  page_id?: string
}

const MAX_READ = 24_000

export function answerTo(operation: Operation, answer: Partial<AuthorAnswer> = {}): AuthorAnswer {
  const isSound = (answer.diagnostics ?? []).length === 0
  return {
    version: 'presentation-authoring-tool-result/1',
    status: isSound ? 'completed' : 'needs_revision',
    operation,
    ...answer,
  }
}

export function draftIn({ id, notes }: Draft): Pick<AuthorAnswer, 'draft'> {
  return { draft: { draft_id: id, page_ids: notes.pageIds } }
}

/** What the agent should see to before the presentation is delivered. */
export function diagnosticsOf({ notes: { findings, missing } }: Draft): Diagnostic[] {
  return [...missing.map((message) => ({ message })), ...findings.map(diagnosticOf)]
}

export function diagnosticOf({ message, page_id }: Finding): Diagnostic {
  return { message, page_id }
}

/** A list by `name`, one of it where the pointer names it, or only what it holds when that is too long. */
export function partOf<Element extends object>(
  name: 'pages' | 'layouts',
  elements: readonly Element[],
  pointer: string | undefined,
  brief: (element: Element) => object,
): Pick<AuthorAnswer, 'value' | 'pointer' | 'requires_narrower_pointer'> {
  const index = new RegExp(`/${name}/(\\d+)`).exec(pointer ?? '')?.[1]
  const wanted = index === undefined ? elements : elements.slice(Number(index), Number(index) + 1)
  const part = { value: { [name]: wanted }, ...(pointer !== undefined && { pointer }) }
  if (index !== undefined || Buffer.byteLength(JSON.stringify(part)) <= MAX_READ) return part
  return { ...part, value: { [name]: elements.map(brief) }, requires_narrower_pointer: true }
}

/** In the words of the model, who knows slides by their numbers. */
export function tellAnswer({ operation, draft, value, diagnostics = [], next, ...answer }: AuthorAnswer): string {
  if (operation === 'describe') return (value as { guide: string }).guide
  const numberOf = (id: string) => (draft?.page_ids.indexOf(id) ?? -1) + 1
  const found = diagnostics.map(({ message, page_id }) => {
    return `- ${page_id === undefined ? '' : `Slide ${numberOf(page_id)}: `}${message}`
  })
  const isRead = operation === 'read' || operation === 'open' || operation === 'template'
  return [
    draft && !answer.artifact && `Draft ${draft.draft_id} has ${counted(draft.page_ids.length, 'slide')}.`,
    answer.artifact && `The user has “${answer.artifact.title}” now, artifact_id ${answer.artifact.artifact_id}.`,
    isRead && JSON.stringify(value),
    answer.requires_narrower_pointer &&
      `That is only a list. The pointer /${operation === 'template' ? 'layouts' : 'pages'}/0 reads the first whole.`,
    found.length > 0 && ['To put right:', ...found].join('\n'),
    next,
  ]
    .filter(Boolean)
    .join('\n')
}

function counted(count: number, what: string): string {
  return `${count} ${what}${count === 1 ? '' : 's'}`
}
