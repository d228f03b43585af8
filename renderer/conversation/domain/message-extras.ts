import type { ProjectedMessage } from '@quillstead/types/projection'

/**
 * What the record of a message says beside its words, its author and how it came about. A new member of the record is one
 * of these, and the compiler asks for it wherever messages are copied on their way to the screen.
 */
export type MessageExtras = Omit<
  ProjectedMessage,
  | 'message_id'
  | 'participant_id'
  | 'role'
  | 'content_ref'
  | 'reasoning_summaries'
  | 'status'
  | 'source_run_id'
  | 'committed_at'
  | 'attachment_refs'
  | 'imported_projection_ref'
  | 'assistant_output'
  | 'partial_reason'
>

/** The same in the page's own names. */
export type ShownExtras = {
  readonly [Name in keyof MessageExtras as CamelCased<Name>]?: Readonly<MessageExtras[Name]>
}

type CamelCased<Name extends string> = Name extends `${infer First}_${infer Rest}`
  ? `${First}${Capitalize<CamelCased<Rest>>}`
  : Name
