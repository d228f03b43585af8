import type { ArtifactStore } from '../../artifacts/artifact-store.ts'
import type { DeckPublisher } from '../../artifacts/published-deck.ts'
import type { ContentStore } from '../../content/content-store.ts'
import type { OwnFiles } from '../../files/own-files.ts'
import type { RunJournal } from '../../ledger/run-journal.ts'
import type { WorkOnDeck } from '../../presentations/deck-work.ts'
import type { Drafts } from '../../presentations/drafts.ts'
import type { TemplateFiles } from '../../presentations/template-files.ts'
import type { ToolCall } from '../../tool-contract/tool.ts'
import type { Workplace } from '../../tool-contract/workplace.ts'
import type { AuthorAnswer } from './author-answers.ts'

export interface AuthorDependencies {
  journal: RunJournal
  contents: ContentStore
  ownFiles: OwnFiles
  artifacts: ArtifactStore
  drafts: Drafts
  templates: TemplateFiles
  decks: DeckPublisher
  workOnDeck: WorkOnDeck
  /** How good slides are made, and how they are written. */
  guide(): Promise<string>
}

export interface AuthorOutcome {
  answer: AuthorAnswer
  /** Writes what stays, together with the success of the call. */
  commit?(): void
}

/** Where a call of the tool works. */
export interface AuthorScene {
  workplace: Workplace
  call: ToolCall
  canSee: boolean
  /** For files that only this call needs. */
  folder: string
}
