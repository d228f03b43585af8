/*
 * Builds the home of one project, whose single opening call turns a purpose and a principal into a
 * lane. The change notices, the snapshot reader and the file queries are made once and shared by
 * the lanes that need them, while each opening gets a visit of its own, checked before a lane
 * exists.
 */
import { LocalHostedLanePurpose as Purpose } from '@quillstead/agent-protocol/local_hosted_client'
import { fileQueryHandlers } from '../../files/file-queries.ts'
import type { CreateHome } from '../contract.ts'
import { createChanges } from './changes.ts'
import { catalogAnswers } from './lanes/catalog.ts'
import { commandAnswers } from './lanes/commands.ts'
import { openContentLane } from './lanes/content-lane.ts'
import { executionAnswers } from './lanes/executions.ts'
import type { FileQueries } from './lanes/file-answers.ts'
import { openLedgerLane } from './lanes/ledger-lane.ts'
import { answerProductRequest, type ProductAnswers } from './lanes/product-answers.ts'
import { createRequestLane } from './lanes/request-lane.ts'
import { createSpeaker } from './lanes/speaker.ts'
import { createVisit, type Visit } from './lanes/visit.ts'
import { createProjectFiles } from './project-files.ts'
import { createSnapshotReader, NEWEST_MESSAGES } from './snapshots.ts'

export const createHome: CreateHome = (home) => {
  const { project, ledger: conversations, store, onUnexpected } = home
  const changes = createChanges(conversations.ledger, store)
  const snapshots = createSnapshotReader(conversations, NEWEST_MESSAGES)
  // Later spreads win: the home's documents, or the refusals below, replace entries of the same
  // name from the conversations.
  const queries = fileQueryHandlers({
    ...conversations,
    ...(home.documents ?? NO_DOCUMENTS),
    folderFiles: createProjectFiles(project.id, store),
    // Each query has been looked at before it comes here.
    isUser: () => true,
  }) as FileQueries

  function openControlLane(visit: Visit) {
    const speaker = createSpeaker(visit)
    // Here too a later spread would silently replace an equal name, so the three sets must not
    // overlap.
    const answers: ProductAnswers = {
      ...catalogAnswers(visit, (conversationId) => changes.tell(visit.principalId, conversationId)),
      ...commandAnswers(visit, speaker),
      ...executionAnswers(visit, speaker),
    }
    return createRequestLane({ answer: (record) => answerProductRequest(answers, record, onUnexpected) })
  }

  return {
    open(purpose, principalId) {
      const visit = createVisit(home, principalId)
      // The result is unused, so a refusal has to come as a throw, before any lane has been made.
      visit.require()
      if (purpose === Purpose.CONTROL) return openControlLane(visit)
      if (purpose === Purpose.LEDGER) return openLedgerLane(visit, changes)
      // Whatever is neither control nor ledger ends here. Lending does not come this far, as
      // `createHomes` hands it to the lenders.
      return openContentLane(visit, snapshots, queries)
    },
  }
}

const NO_DOCUMENTS: NonNullable<Parameters<CreateHome>[0]['documents']> = {
  texts: {
    document: () => Promise.resolve({ error: 'Documents can’t be read here' }),
    picture: () => Promise.resolve({ error: 'Pictures can’t be read here' }),
    page: () => Promise.resolve({ error: 'Pictures can’t be read here' }),
  },
  slides: { of: () => Promise.resolve(undefined), picture: () => Promise.resolve(undefined) },
}
