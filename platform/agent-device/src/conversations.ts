import type { DatabaseSync } from 'node:sqlite'
import { RunWaitReason } from '@quillstead/agent-protocol/run_records'
import { RunStatus } from '@quillstead/agent-protocol/runtime'
import type { PresentationTemplateRef } from '@quillstead/types/presentation-template-ref'
import { artifactReads } from './artifacts/artifact-reads.ts'
import { type ArtifactStore, createArtifactStore } from './artifacts/artifact-store.ts'
import { type AutomationStore, createAutomationStore } from './automations/automation-store.ts'
import { createOccurrences, type Occurrences } from './automations/occurrences.ts'
import { pauseTornAutomations } from './automations/torn-automations.ts'
import { branchCommands } from './commands/branches.ts'
import { type CommandExecutor, createCommandExecutor, type SharedSpeaker } from './commands/command-executor.ts'
import { conversationCommands } from './commands/conversation-commands.ts'
import { fileEditCommands } from './commands/file-edits.ts'
import { questionCommands } from './commands/question-commands.ts'
import { retractionCommands } from './commands/retraction.ts'
import { runCommands } from './commands/run-commands.ts'
import { createRunStopper, type RunStopper } from './commands/run-stopper.ts'
import { contentHandlers } from './content/content-handlers.ts'
import { type ContentStore, createContentStore } from './content/content-store.ts'
import { createOwnFiles, ownFileReads, type OwnFiles } from './files/own-files.ts'
import { createGoalStore } from './goals/goal-store.ts'
import { goalHandlers } from './goals/pursuit/goal-handlers.ts'
import { createPursuits } from './goals/pursuit/pursuit.ts'
import type { DeviceHandlers } from './handlers.ts'
import { createDreamStore, type DreamStore } from './learning/dream-store.ts'
import { createExperiences, type Experiences } from './learning/experiences.ts'
import { createGrowthProfiles, type GrowthProfiles } from './learning/growth-profile.ts'
import { createLearningStore, type LearningStore } from './learning/learning-store.ts'
import { createRunJournal } from './ledger/create-run-journal.ts'
import { createLedger, type Ledger } from './ledger/ledger.ts'
import { createModelRoutes, type ModelRoutes } from './ledger/model-routes.ts'
import { createOutputs } from './ledger/outputs.ts'
import { createRunAdmission } from './ledger/run-admission.ts'
import type { RunJournal } from './ledger/run-journal.ts'
import { createRunReader, type RunReader } from './ledger/run-reader.ts'
import { createRunSchedule } from './ledger/run-schedule.ts'
import { createRuns } from './ledger/runs.ts'
import { migrate } from './ledger/tables/migrate.ts'
import { catalogReads } from './projection/catalog-reads.ts'
import { type CatalogRows, createCatalogRows } from './projection/catalog-rows.ts'
import { conversationReads } from './projection/conversation-reads.ts'
import { createWindowReader, type WindowReader } from './projection/conversation-windows.ts'
import { createFollowedConversations, type FollowedConversations } from './projection/followed-conversations.ts'
import { recordReads } from './projection/record-reads.ts'
import { createSkillStore, type SkillStore } from './skills/skill-store.ts'
import { createStore, type Store } from './storage/store.ts'
import type { ConnectedModels } from './surroundings.ts'

export interface ConversationsOptions {
  deviceId: string
  database: DatabaseSync
  contentFolder: string
  /** Hears of failures that nobody waits for. */
  onUnobserved(error: unknown): void
  /** A page of the database can't be read any more. */
  onDamage?(error: unknown): void
  /** Whether the vault still has the key of a model connection. */
  hasKey?(credentialRef: string): boolean
  /** What the user has connected, as far as the vault knows. */
  connections?(): ConnectedModels | null
  /** Whether presentations can be made with a template. */
  hasTemplate?(reference: PresentationTemplateRef): boolean
  now?(): number
}

/** Conversations as the ledger has them: commands, reads, and the side of it that the agent writes on. */
export interface Conversations {
  handlers: DeviceHandlers
  /** Those that members of a shared project give, too. */
  commandsBy(speaker: SharedSpeaker): SharedCommands
  journal: RunJournal
  contents: ContentStore
  artifacts: ArtifactStore
  ownFiles: OwnFiles
  automations: AutomationStore
  occurrences: Occurrences
  learning: LearningStore
  experiences: Experiences
  dreams: DreamStore
  growth: GrowthProfiles
  skills: SkillStore
  ledger: Ledger
  reader: RunReader
  windows: WindowReader
  rows: CatalogRows
  routes: ModelRoutes
  stopper: RunStopper
  followed: FollowedConversations
  /** For what is kept beside the records. */
  store: Store
  /** Whether a run goes on without the user. */
  isBusy(): boolean
  /** For when the agent has stopped: what it was at is marked as interrupted. */
  close(): void
}

export type SharedCommands = Required<
  Pick<
    DeviceHandlers,
    | 'createConversation'
    | 'setConversationTitle'
    | 'archiveConversation'
    | 'submitMessage'
    | 'retryRun'
    | 'cancelRun'
    | 'respondInteraction'
    | 'cancelInteraction'
  >
>

/** Settles what the last process left unfinished before anybody can ask. */
export function openConversations(options: ConversationsOptions): Conversations {
  const {
    deviceId,
    database,
    contentFolder,
    onUnobserved,
    onDamage,
    hasKey = () => true,
    connections = () => null,
    hasTemplate = () => false,
    now = Date.now,
  } = options
  migrate(database)
  const store = createStore(database, { onEffectFailed: onUnobserved, onDamage })
  const ledger = createLedger(store, now)
  const contents = createContentStore(store, contentFolder)
  const reader = createRunReader(ledger)
  const outputs = createOutputs(ledger, contents)
  const artifacts = createArtifactStore(ledger)
  const ownFiles = createOwnFiles(ledger, artifacts)
  const routes = createModelRoutes(ledger, { hasKey, connections })
  const admission = createRunAdmission(ledger, routes)
  const runs = createRuns({ ledger, contents, outputs, reader, admission })
  pauseTornAutomations(ledger)
  runs.endAbandoned()
  const occurrences = createOccurrences(ledger)
  occurrences.recover()

  const learning = createLearningStore(ledger, contents)
  const skills = createSkillStore(ledger)

  const schedule = createRunSchedule(ledger, (question) => runs.settleQuestion(question, 'expired'), onUnobserved)
  const journal = createRunJournal({ ledger, contents, outputs, reader, runs, schedule, routes })
  const executor = createCommandExecutor(ledger)
  const stopper = createRunStopper(ledger, runs, schedule)
  const goals = createGoalStore(ledger)
  const followed = createFollowedConversations()
  const windows = createWindowReader({ ledger, contents, reader, outputs, artifacts })
  const rows = createCatalogRows(store, goals, deviceId)

  function commandsWith(by: CommandExecutor): DeviceHandlers {
    return {
      ...conversationCommands(ledger, by, stopper),
      ...runCommands({ ledger, executor: by, contents, routes, runs, stopper, occurrences, skills, hasTemplate }),
      ...questionCommands(ledger, by, contents, runs),
    }
  }

  const pursuits = createPursuits({ ledger, goals, journal, reader, contents, stopper, onUnobserved })
  pursuits.begin()
  return {
    journal,
    contents,
    artifacts,
    ownFiles,
    automations: createAutomationStore(ledger, occurrences),
    occurrences,
    learning,
    experiences: createExperiences(ledger, contents, learning),
    dreams: createDreamStore(ledger),
    growth: createGrowthProfiles(ledger, routes),
    skills,
    ledger,
    reader,
    windows,
    rows,
    routes,
    stopper,
    followed,
    store,
    commandsBy: (speaker) => commandsWith(createCommandExecutor(ledger, speaker)) as SharedCommands,
    handlers: {
      ...contentHandlers(contents),
      ...commandsWith(executor),
      ...retractionCommands(ledger, executor),
      ...branchCommands({ ledger, executor, contents, reader }),
      ...conversationReads({ ledger, contents, reader, windows }),
      ...artifactReads(ledger, contents, artifacts),
      ...ownFileReads(ledger, ownFiles),
      ...fileEditCommands({ ledger, executor, contents, artifacts, ownFiles }),
      ...recordReads(ledger, followed),
      ...catalogReads(ledger, rows),
      ...goalHandlers(ledger, goals, pursuits),
    },

    isBusy() {
      const working = `SELECT 1 FROM run WHERE ended_revision IS NULL AND (status <> ? OR wait_reason = ?) LIMIT 1`
      return (
        goals.nextWake() !== null || store.first(working, RunStatus.WAITING, RunWaitReason.RETRY_BACKOFF) !== undefined
      )
    },

    close() {
      pursuits.close()
      schedule.close()
      runs.endAbandoned()
    },
  }
}
