/*
 * Sets up a whole project in memory that can be drawn like a connected one. `SampleProject` holds
 * the conversations, files, rows, replicas and unanswered commands, and `connect` joins them into
 * one object in the shape of a connection. Scenes change the state through `show`, `grow` and
 * `loseAnswer` or by replacing the public fields. The constants above the class are the content,
 * and `rowOf` turns the short rows into full conversation messages.
 */
import { create } from '@bufbuild/protobuf'
import { type HostedConversation, HostedConversationSchema } from '@quillstead/agent-protocol/hosted_product_read'
import { hostedProjectCodec } from '../../../packages/project-codec/src/codec.ts'
import { sampleBinding } from '../../../packages/project-codec/src/records.fixture.ts'
import type { ProductProjection } from '../../../packages/types/src/projection.ts'
import type { SharedCommandRecord } from '../../../renderer/features/shared-projects/drafts/shared-command-records.ts'
import type { CollaborationServiceClient } from '../../../renderer/features/shared-projects/hosted/cloud/collaboration-service-client.ts'
import type { LocalReplica } from '../../../renderer/features/shared-projects/hosted/ports.ts'
import type { SharedProjectConnection } from '../../../renderer/features/shared-projects/hosted/session/shared-project-connection.ts'
import { SharedWorkspaceFiles } from '../../../renderer/features/shared-projects/hosted/files/shared-workspace-files.ts'
import { SampleHome } from '../../../renderer/features/shared-projects/hosted/files/workspace-home.fixture.ts'
import { SampleConversations } from '../../../renderer/features/shared-projects/workspace/conversation.fixture.ts'
import { sendMessage } from '../../../renderer/features/shared-projects/workspace/shared-commands.ts'
import type { CommandJournal } from '../../../renderer/features/shared-projects/workspace/use-shared-commands.ts'
import { projectFile, scriptFilePort, WORKSPACE } from '../../../renderer/workspace-files/file-port.fixture.ts'
import { INVITATIONS, MEMBERS } from './sample-members.ts'

/** The drawn project, as a member sees it. */

const chatId = (number: number) => `019cd7a0-52bd-7f10-8c3e-6a9d04e7c1${number.toString(16).padStart(2, '0')}`
/**
 * Also the id of the first row, because `rowOf` counts from 1. The messages, the growing answer
 * and the lost command all belong to this conversation.
 */
export const CHAT = chatId(1)

/**
 * A field that is left out stays unset in the message, so a row names only what it wants to show.
 */
interface Row {
  title: string
  running?: number
  waiting?: number
  actions?: number
  unread?: number
  outcome?: 1 | 2 | 3
}

const ROWS: readonly Row[] = [
  { title: 'Programme and opening hours', running: 1 },
  { title: 'Street signs and map', waiting: 1, actions: 2 },
  { title: 'Who looks after which room', outcome: 1, unread: 3 },
  { title: 'Food and drink', outcome: 1 },
  { title: 'Text for the newspaper', outcome: 1, unread: 1 },
  { title: 'Posters in the shops', outcome: 3 },
  { title: 'What went well last year', outcome: 1 },
]

/**
 * Taken by position from MEMBERS, so a new order there changes who speaks below.
 */
const [ADA, OLGA, NILS] = MEMBERS.map(({ membership }) => membership.principalId)
/**
 * An undefined speaker means the assistant. The last text breaks off in the middle of a sentence
 * because it is shown as still being written.
 */
const SAID: readonly [who: string | undefined, text: string][] = [
  [OLGA, 'Write the welcome for the programme. Forty words, and the coffee has to be in it.'],
  [
    undefined,
    'For two days in April the old rope works stands open. Twelve studios show how a picture, a chair and a kayak begin. Come in where a lamp is lit above the door. In the yard there is fresh coffee.',
  ],
  [NILS, 'The programme has to fit on one side of A5. Which of the twelve studios are open on both days?'],
  [
    undefined,
    'Nine are open on both days. Studios 3, 8 and 11 open only on Saturday. If the list is sorted by time instead of by name, it fits on one side and visitors see at once where they can go now.',
  ],
  [ADA, 'Good. Put the hours into the programme, sorted by time. Nils prints on Thursday.'],
  [
    undefined,
    'The hours are in Programme.md, one line for each studio. Studio 7 opens at 12 and not at 11, so I correct it in the table as well. The welcome has to lose',
  ],
]

/**
 * Months count from 1 here and from 0 in Date, hence the subtraction: DAY(3, 4) is 4 March 2026 at
 * nine, local time.
 */
const DAY = (month: number, day: number) => new Date(2026, month - 1, day, 9).getTime()
/**
 * These are answers to file queries only; contents are read through `home`, which has a list of
 * its own.
 */
const FILES = [
  projectFile('Photos/', { modified_at_ms: DAY(3, 4) }),
  projectFile('Print/', { modified_at_ms: DAY(3, 10) }),
  projectFile('Texts/', { modified_at_ms: DAY(3, 9) }),
  projectFile('Budget.xlsx', { modified_at_ms: DAY(3, 8) }),
  projectFile('Opening hours.csv', { modified_at_ms: DAY(3, 10) }),
  projectFile('Programme.md', { modified_at_ms: DAY(3, 10), media_type: 'text/markdown' }),
  projectFile('Rooms and keys.xlsx', { modified_at_ms: DAY(3, 2) }),
  projectFile('Welcome talk.pptx', { modified_at_ms: DAY(2, 27) }),
]

const PROGRAMME = `# Open studios at Rope Walk

For two days in April the old rope works stands open. Twelve studios show
how a picture, a chair and a kayak begin.

| Studio | Saturday | Sunday |
| --- | --- | --- |
| 1 Lindqvist, pictures | 10–18 | 10–16 |
| 2 Petrov, chairs | 10–18 | 10–16 |
| 7 Duarte, kayaks | 11–18 | 12–16 |
`

/**
 * Only the two listings below exist, and the cast hides that. A scene that calls another method of
 * the service fails at run time.
 */
export const SAMPLE_SERVICE = {
  controlOrigin: 'http://127.0.0.1:8011',
  // The lists are copied because the constants are readonly, and so a caller that sorts its result
  // leaves them as they are.
  members: async () => ({ items: [...MEMBERS] }),
  invitations: async () => ({ items: [...INVITATIONS] }),
} as unknown as CollaborationServiceClient

export class SampleProject {
  readonly conversations = new SampleConversations()
  readonly home = new SampleHome({
    Photos: null,
    Print: null,
    'Print/Programme A5.txt': 'One side, sorted by time.\n',
    'Programme.md': PROGRAMME,
    'Rooms and keys.csv': 'Room,Who\n1,Mara\n2,Olga\n',
  })
  rows: readonly Row[] = ROWS
  /**
   * Public and replaceable, like `rows`: the connection reads both at each call, so a scene may
   * assign new values even after connecting.
   */
  replicas: LocalReplica[] = [{ consentId: chatId(9), placement: 1, availableRevision: 42n, phase: 'current' }]
  readonly records: SharedCommandRecord[] = []
  readonly #listeners = new Set<() => void>()

  /** `earlier` messages come before the drawn ones. */
  constructor(earlier = 0) {
    // Said before the drawn messages, so that the last message stays the streaming one, which
    // `grow` relies on.
    for (let index = 0; index < earlier; index++) {
      this.conversations.say(CHAT, `Earlier message ${index}`, { participant_id: OLGA })
    }
    // Of the six messages only the one at index 5 is streaming; the others are committed.
    for (const [index, [who, text]] of SAID.entries()) {
      this.conversations.say(CHAT, text, {
        role: who ? 'user' : 'assistant',
        participant_id: who,
        status: index === SAID.length - 1 ? 'streaming' : 'committed',
      })
    }
    // A run and its activity share one id. The numbers start at 32 to keep clear of the rows,
    // which use 1 to 7, and of the replica's consent at 9.
    const run = (id: number, status: string) => ({ run_id: chatId(id), activity_id: chatId(id), status })
    const runs = [run(32, 'completed'), run(33, 'completed'), run(34, 'running')]
    // The slice leaves run 34 alone, the one still running, so the active runs agree with the full
    // list.
    this.show({ runs, active_runs: runs.slice(2) })
  }

  show(extra: object): void {
    // Merges one level deep: keys that are named again are replaced whole, and the others stay. No
    // listener is told.
    Object.assign(this.conversations.extra, extra as Partial<ProductProjection>)
  }

  /** The answer that is being written grows. */
  grow(words: string): void {
    // Replaces the content of the last message, so `words` has to be the full text so far and not
    // just the addition.
    const answer = this.conversations.messages.get(CHAT)!.at(-1)!
    answer.content_ref = this.conversations.content(words)
    // Listeners hear of it after the content has changed, so one that reads at once sees the new
    // text.
    for (const listener of this.#listeners) listener()
  }

  /** A message of which nobody knows whether it arrived. */
  loseAnswer(): void {
    // The head that the sender had seen; 7 matches the head which `rowOf` gives its conversations.
    const seen = { conversation_id: CHAT, home_epoch: '1', through_conversation_seq: '7' }
    // The command is built but not sent. Its bytes move to `canonicalCommand`, and the record is
    // what remains of it.
    const { bytes, ...command } = sendMessage(seen, 'Add the bus from the station.')
    this.records.push({
      ...command,
      kind: 'start_execution',
      canonicalCommand: bytes,
      contextRevision: '1',
      createdAt: 1,
    })
  }

  /**
   * Remembering and forgetting do nothing, and `list` hands out the live array. A record from
   * `loseAnswer` therefore appears in the next listing and does not go away again.
   */
  openJournal = async (): Promise<CommandJournal> => ({
    remember: async () => {},
    list: async () => this.records,
    forget: async () => {},
  })

  connect(): SharedProjectConnection {
    const { conversations } = this
    const binding = sampleBinding()
    // Assigns onto `conversations` itself, so the connection keeps its methods and shows later
    // changes. It also means that a second `connect` returns the same object with its fields set
    // anew. `stopped` never settles, so the connection counts as running for good.
    const port = Object.assign(conversations, {
      binding,
      workspaceId: WORKSPACE.runtimeScopeId,
      stopped: new Promise<void>(() => {}),
      // Only `grow` calls these listeners. The returned function removes the listener again.
      subscribe: (listener: () => void) => {
        this.#listeners.add(listener)
        return () => this.#listeners.delete(listener)
      },
      localReplicas: () => this.replicas,
      catalog: async () => ({ conversations: this.rows.map(rowOf), hasMore: false }),
      fileQueries: scriptFilePort(FILES).port,
      files: new SharedWorkspaceFiles(this.home.connect(), hostedProjectCodec, binding),
      // Hands the read back unchanged, since nothing here has to be kept open.
      retainConversation: <Read>(read: Read) => read,
      commands: { status: async () => ({ state: 1, residentActive: true }) },
    })
    // The cast covers the parts of a connection that this object does not have.
    return port as unknown as SharedProjectConnection
  }
}

/**
 * The position sets the id, so the first row is CHAT, and reordering the rows gives a title
 * another conversation.
 */
function rowOf({ title, running, waiting, actions, unread, outcome }: Row, index: number): HostedConversation {
  // Projected up to its own head, so no conversation looks as if its activity lagged behind.
  const head = { afterConversationSeq: 7n }
  return create(HostedConversationSchema, {
    conversationId: { value: chatId(index + 1) },
    title,
    head,
    activity: {
      projectedThrough: head,
      execution: { root: { running, waiting } },
      actionRequired: { count: actions },
      unread: { count: unread },
      latestOutcome: { kind: outcome },
    },
  })
}
