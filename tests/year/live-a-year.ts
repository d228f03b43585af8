// A program of its own, since it moves the clock: node live-a-year.ts FOLDER DAYS
import { randomUUID } from 'node:crypto'
import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as delay } from 'node:timers/promises'
import { automationDefinition } from '@quillstead/agent-device/src/automations/automations.fixture'
import { startConversation, userOf } from '@quillstead/agent-device/src/conversations.fixture'
import { inMemoryClient } from '@quillstead/agent-device/src/in-memory-client.fixture'
import { createDeviceProduct } from '@quillstead/agent-device/src/product'
import { openDatabase } from '@quillstead/agent-device/src/storage/database'
import { AutomationGoalStatus } from '@quillstead/agent-protocol/local_runtime'
import { createTestModelProvider, TEST_MODEL } from '@quillstead/test-model-provider/server'
import { call, type ReceivedRequest, type Turn } from '@quillstead/test-model-provider/turns'
import { AutomationSupervisor } from '../../shell/agent-runtime-device/automation-supervisor.ts'
import {
  createTestPort,
  PRODUCT_CONTEXT,
  testControlPlane,
} from '../../shell/agent-runtime-device/product-port/port.fixture.ts'
import { dataOf } from './driven-application.ts'
import { answer, topic } from './words.ts'

const DAY_MS = 24 * 60 * 60 * 1000
const CONVERSATIONS_A_DAY = 5.5
/** In the one conversation that goes on all year. */
const MESSAGES_A_DAY = 13
/**
 * An upper limit. In a year of 365 days conversation 1796 brings the last fact, since every sixth
 * brings one, beginning with number 2.
 */
const MEMORIES = 300
const AUTOMATIONS = 50

/**
 * Without a number of days it is a whole year.
 */
const [folder = '', lastDay = '365'] = process.argv.slice(2)
const days = Number(lastDay)
const clock = moveClock()
// The ledger never goes back, so not even its first record may be of today.
clock.goTo(-days)
const model = await createTestModelProvider({
  format: 'openai',
  wantsKey: false,
  turns: turnFor,
  // A long conversation is told in short, which takes less time.
  window: () => ({ tokens: 16_000 }),
})
/**
 * Needs a folder in which somebody has signed in and connected a model, and which no application
 * has open.
 */
const device = await openDevice()
const { client, port } = device
/**
 * The connection is the one saved in the folder, but the address is that of the model started
 * above.
 */
const route = {
  requested_model_class: TEST_MODEL,
  model_selection: {
    route_kind: 'device_direct',
    connection_id: await connectionIn(folder),
    model_id: TEST_MODEL,
    provider: { base_url: model.baseUrl, api_format: 'openai' },
    credential_ref: '',
    vision: false,
  },
}

/**
 * `turnFor` reads this, so no request may reach the model before this line has run.
 */
let conversations = 0
let memories = 0
const project = await startConversation(port, { title: 'The endless project', workspace_id: device.workspaces[0] })
const began = performance.now()
for (let day = 0; day < days; day++) {
  // Runs from -365 to -1 in a whole year, so the last day lived is yesterday.
  clock.goTo(day - days)
  // Only once the clock stands on the first day, so that they are due from then on.
  if (day === 0) await addAutomations()
  // Counts from the beginning, so the halves don't get lost: 6 after the first day, 11 after the
  // second, 17 after the third, which makes 6, 5 and 6 new ones.
  const wanted = Math.round((day + 1) * CONVERSATIONS_A_DAY)
  // The day's work overlaps, but all of it has to settle before the clock moves on.
  // `conversations++` runs as the array is built, so each conversation has its own number.
  await Promise.all([
    ...Array.from({ length: wanted - conversations }, () => converse(conversations++)),
    goOnWithProject(day),
    runAutomations(),
  ])
  if (day % 10 === 9) console.log(`Day ${day + 1} after ${Math.round((performance.now() - began) / 1000)} s`)
}
await see(project.id)
// Else they would begin while something is measured.
for (const { goalId, revision } of (await client.automationList({})).goals) {
  // The revision comes from the list just read, as the change is asked for against a known state.
  await client.automationChangeStatus({ goalId, expectedRevision: revision, status: AutomationGoalStatus.PAUSED })
}
// Before the model, so that nothing on the device still asks a model that is gone.
await device.close()
await model.close()

/** Three of four conversations have several messages, and some of them leave something. */
async function converse(number: number): Promise<void> {
  // Spreads them unevenly, as people do: with 40 workspaces the numbers 0 to 6 go to places 0, 2,
  // 6, 12, 20, 30 and 2 again.
  const workspace = device.workspaces[(number * number + number) % device.workspaces.length]
  const title = `Help with the ${topic(number)}`
  const chat = await startConversation(port, { title, workspace_id: workspace })
  // A run has to end before the next message is sent, here and below.
  await device.settled(await chat.say(`${wishFor(number)}${title}`, randomUUID(), route), chat)
  // Number 7 gets three more messages, number 8 none.
  for (let message = 1; message <= number % 4; message++) {
    await device.settled(await chat.say(`And now the ${topic(number + message)}`, randomUUID(), route), chat)
  }
  await see(chat.id)
}

function wishFor(number: number): string {
  // The first match wins, so the rare wishes stand first: 13 would also write a note, but reads 4
  // files. Sixty is how many notes each workspace was given.
  if (number % 250 === 7) return 'Read 60 files. '
  if (number % 10 === 3) return 'Read 4 files. '
  if (number % 4 === 1) return 'Write a note. '
  if (number % 6 === 2 && memories < MEMORIES) return `Remember fact ${++memories}. `
  return ''
}

async function goOnWithProject(day: number): Promise<void> {
  for (let message = 0; message < MESSAGES_A_DAY; message++) {
    // Goes on through the year: message 3 of day 2 is step 29, which is odd and reads nothing.
    const step = day * MESSAGES_A_DAY + message
    const wish = step % 2 === 0 ? 'Read 1 files. ' : ''
    await device.settled(await project.say(`${wish}Let us go on with step ${step}`, randomUUID(), route), project)
  }
}

async function addAutomations(): Promise<void> {
  for (let number = 0; number < AUTOMATIONS; number++) {
    // The first 20 are daily, the other 30 weekly. The number is also the minute, so it has to
    // stay below 60: number 23 runs at 6:23 on weekday 2, in a workspace because it is odd.
    const isDaily = number < 20
    const definition = automationDefinition({
      name: `${isDaily ? 'Daily' : 'Weekly'} look at the ${topic(number)}`,
      objective: Buffer.from(`Sum up the ${topic(number)}`),
      schedule: {
        schedule: { case: 'cronExpression', value: `${number} 6 * * ${isDaily ? '*' : String(number % 7)}` },
      },
      execution: {
        requestedModelClass: TEST_MODEL,
        sessionTarget: 2,
        approvalPolicy: 1,
        ...(number % 2 === 1 && { workspaceId: device.workspaces[number % device.workspaces.length] }),
      },
    })
    await client.automationCreate({ definition, status: AutomationGoalStatus.ACTIVE })
  }
}

/** What has been due since yesterday. */
async function runAutomations(): Promise<void> {
  const supervisor = new AutomationSupervisor({ runtimeClient: client, productPort: port })
  supervisor.start()
  // Gives the supervisor time to open what is due. Without it the loop could find nothing open yet
  // and end at once.
  await delay(10)
  while (device.hasOpenOccurrence()) await delay(5)
  await supervisor.stopAndDrain()
}

async function see(conversationId: string): Promise<void> {
  // Marks everything up to the present revision as seen, so it has to come after the last run has
  // settled.
  await port.acknowledgeConversationSeenThrough(conversationId, {
    schema_version: 'quillstead.product.agent.v1',
    expected_home_epoch: '1',
    seen_through: device.revisionOf(conversationId),
    rendered_at: new Date().toISOString(),
  })
}

/** Does what the user's words begin with, one call after the other, and then answers. */
function turnFor({ body: { messages } }: ReceivedRequest): Turn {
  // Keeps no state between requests: the tool results since the user's last message tell how far
  // this turn has come.
  const place = messages.findLastIndex(({ role }) => role === 'user')
  // As JSON, so that the words are found whether the content is a text or a list of parts.
  const said = JSON.stringify(messages[place]?.content ?? '')
  const done = messages.slice(place).filter(({ role }) => role === 'tool').length
  const number = said.length + conversations
  const files = Number(/Read (\d+) files/.exec(said)?.[1] ?? 0)
  if (done < files) {
    // At most ten calls at once, so 60 files take six answers. `done` moves the names on: the
    // second answer begins with `notes-10.md`.
    const calls = Array.from({ length: Math.min(10, files - done) }, (_, next) =>
      call('read_file', { path: `notes-${done + next}.md` }),
    )
    return [`I look at ${calls.length} files.`, ...calls]
  }
  // Only before the first tool result, or the same note would be written again and again.
  if (done === 0 && said.includes('Write a note')) {
    return [call('artifact_note_create', { title: `Note ${number}`, content: answer(number, 12) })]
  }
  const fact = /Remember fact (\d+)/.exec(said)?.[1]
  if (done === 0 && fact) {
    const content = `The user prefers ${topic(Number(fact))} before noon`
    return [call('user_memory_remember', { fact_key: `fact_${fact}`, content })]
  }
  return [answer(number)]
}

/** The device as its process has it, with the folder's own user. */
async function openDevice() {
  const data = dataOf(folder)
  const devices = path.join(data, 'runtime/agent-runtime-device/devices')
  // Takes the first device it finds, as the folder is made for one.
  const [deviceId = ''] = await readdir(devices)
  const ownFolder = path.join(devices, deviceId, 'state')
  const [{ id: principalId }] = rowsOf<{ id: string }>(path.join(data, 'cloud/cloud.db'), 'SELECT id FROM accounts')
  const roots = rowsOf<{ runtimeScopeId: string; path: string }>(
    path.join(data, 'quillstead-state.db'),
    `SELECT runtime_scope_id AS runtimeScopeId, path FROM workspaces WHERE kind <> 'default' ORDER BY path`,
  )
  const actor = { tenantId: principalId, principalId, principalKind: 'USER' } as const
  const database = openDatabase(path.join(ownFolder, 'state/ledger.db'), { exclusive: true, patienceMs: 20_000 })
  // Nothing is lost that couldn't be made again.
  database.exec('PRAGMA synchronous = OFF')
  const product = createDeviceProduct({
    program: path.join(import.meta.dirname, '../../platform/agent-device/src/main.ts'),
    deviceId,
    database,
    ownFolder,
    contentFolder: path.join(ownFolder, 'state/content'),
    credentials: {
      resolve: async () => ({ value: '', leaseId: '' }),
      hasKey: () => true,
      connections: () => null,
      reportResult: async () => {},
    },
    log: { info() {}, warn: console.warn },
    onDamage() {},
  })
  product.activate({
    actor,
    keyring: { keyringId: '', keys: {} },
    workspaceRoots: roots,
    commandPath: process.env.PATH ?? '',
    deviceProviders: [],
    desktopBridge: { endpoint: null, token: null },
  })
  // The port and the client below share these handlers, so both act on the same device and
  // database.
  const port = createTestPort(product.handlers, {
    productContext: { ...PRODUCT_CONTEXT, deviceId, actor: { ...PRODUCT_CONTEXT.actor, ...actor, principalKind: 1 } },
    controlPlane: testControlPlane(undefined, actor),
  })
  const run = database.prepare('SELECT ended_revision, wait_reason FROM run WHERE id = ?')
  const question = database.prepare('SELECT id FROM interaction WHERE run = ? AND settled_seq IS NULL')
  const revision = database.prepare('SELECT revision FROM conversation WHERE id = ?')
  const occurrence = database.prepare('SELECT 1 FROM occurrence WHERE status IN (1, 2, 3) LIMIT 1')

  return {
    workspaces: roots.map(({ runtimeScopeId }) => runtimeScopeId),
    port,
    client: inMemoryClient(product.handlers),
    revisionOf: (conversation: string) => String(revision.get(conversation)!.revision),
    hasOpenOccurrence: () => occurrence.get() !== undefined,
    /** Says yes to whatever is asked. */
    async settled(runId: string, chat: ReturnType<typeof userOf>): Promise<void> {
      // Asks the database until the run has an end. A run with an open question would wait
      // forever, so each one is approved on the way.
      while (run.get(runId)!.ended_revision === null) {
        const asked = question.get(runId)
        if (asked) await chat.decide(String(asked.id), 'approve')
        await delay(1)
      }
    },
    async close() {
      // The product stops writing first. Then the checkpoint moves the write-ahead log into the
      // database file and empties it, and only then may the database close.
      await product.close()
      database.exec('PRAGMA wal_checkpoint(TRUNCATE)')
      database.close()
    },
  }
}

async function connectionIn(folder: string): Promise<string> {
  const text = await readFile(path.join(dataOf(folder), 'model-connections.json'), 'utf8')
  // Relies on one field a line, with one space after the colon. It takes the first connection and
  // throws if there is none.
  return /"connection_id": "(.+)"/.exec(text)![1]!
}

function rowsOf<Row>(file: string, sql: string): [Row, ...Row[]] {
  const database = new DatabaseSync(file, { readOnly: true })
  try {
    // The type promises a first row. `openDevice` takes the account apart without a check, so a
    // folder without one makes it throw.
    return database.prepare(sql).all() as [Row, ...Row[]]
  } finally {
    database.close()
  }
}

/** All that is loaded here asks it for the time. */
function moveClock() {
  const now = Date.now
  let offset = 0
  // `performance.now` stays as it is, so the progress messages count real seconds.
  Date.now = () => now() + offset
  // Counted from the real present, not from the last call. Within a day the clock runs on.
  return { goTo: (day: number) => void (offset = day * DAY_MS) }
}
