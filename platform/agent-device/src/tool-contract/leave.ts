import type { ContentRef } from '@quillstead/agent-protocol/common'
import type { AskedActionDocument, LastingLeaveDocument, LeaveQuestion } from '@quillstead/types/interaction-documents'

/** What a tool may only do with somebody's leave, and how the user is asked for it. */
export interface Leave {
  /**
   * "web": something that the agent has written itself goes to a site. "browser": all else that is done on a page. "paid":
   * it costs the user money.
   */
  reach: 'outside' | 'terminal' | 'web' | 'server' | 'browser' | 'computer' | 'paid'
  title: string
  /** The same for pages, which ask in the user's language. */
  question?: LeaveQuestion
  description: string
  /** The same in its parts, where pages have words for them. */
  action?: AskedActionDocument
  effect: string
  /** The address that would be opened. One that the user or an allowed page has named needs no question. */
  opens?: string
  /** The model that costs money, and who gets it. */
  paidTo?: string
  /** Missing: every call is asked about. */
  lasting?: LastingLeave
  /** The arguments as the question shows them, if not as they are. */
  shown?: object
  /** What else the question has to say, given the content that holds the arguments. */
  document?(request: ContentRef): object
}

/** What one "yes" may count for from then on, in this conversation. */
export interface LastingLeave {
  /** Names of leave. For each of these lists one has to be given, or the user is asked. */
  needs: readonly (readonly string[])[]
  /** What a lasting "yes" gives. */
  gives: readonly string[]
  /** The same, as the user reads it on the button. */
  told: LastingLeaveDocument
}
