/*
 * Starts a home in a child process, lets a member publish files and send messages without pause,
 * and kills the process at a random moment, several times over the same folder. After each kill a
 * new process takes over, the open publication is resolved and every message so far is sent again.
 * Sets of names record what must and must not be there, and the end compares them with the
 * published files and the conversation.
 */
import 'fake-indexeddb/auto'
import { type ChildProcess, fork } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { HostedCommandAdmissionState as State } from '@quillstead/agent-protocol/hosted_product_command'
import { createTestModelProvider } from '@quillstead/test-model-provider/server'
import { call, type ReceivedRequest, type Turn } from '@quillstead/test-model-provider/turns'
import { IDBFactory } from 'fake-indexeddb'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Home } from '../../platform/agent-device/src/projects/contract.ts'
import { MEMBER } from '../../platform/agent-device/src/projects/home/home.fixture.ts'
import { createWaitingRecords } from '../../platform/agent-device/src/projects/relay/waiting-records.ts'
import { OriginalFilePublisher } from '../../renderer/features/shared-projects/drafts/original-file-publisher.ts'
import type { SharedProjectConnection } from '../../renderer/features/shared-projects/hosted/session/shared-project-connection.ts'
import { messageIn } from './agent-runs.ts'
import type { FromHome, ToHome } from './killed-home.ts'
import { connectMember, roadTo } from './member-connection.ts'
import { newestDraft, put, textsOf } from './published-files.ts'

const KILLS = 4
const MAX_DELAY_MS = 400
const PROGRAM = path.join(import.meta.dirname, 'killed-home.ts')

/** A home in a process of its own. Its lanes end with it. */
async function startHome(root: string, baseUrl: string) {
  // Records are byte arrays, which the default JSON serialization would not bring across as such.
  const device: ChildProcess = fork(PROGRAM, [root, baseUrl], { serialization: 'advanced' })
  const lanes = new Map<number, ReturnType<typeof createWaitingRecords>>()
  // The process may die between the check and the send. With a callback the error goes there
  // instead of being emitted on the child, where nobody listens for it.
  const tell = (message: ToHome): void => void (device.connected && device.send(message, () => {}))
  const started = Promise.withResolvers<Extract<FromHome, { binding: Uint8Array }>>()
  device.on('message', (message: FromHome) => {
    if ('binding' in message) started.resolve(message)
    else if ('closed' in message) lanes.get(message.closed)?.end()
    else lanes.get(message.lane)!.add(message.record)
  })
  // Nobody in a killed process can say that its lanes are closed, so its exit ends them all here.
  // Otherwise whoever waits for a record would wait forever. Rejecting does nothing if the start
  // had already succeeded.
  const ended = once(device, 'exit').then(() => {
    started.reject(new Error('The home has ended'))
    for (const lane of lanes.values()) lane.end()
  })
  const home: Home = {
    open(purpose, principalId) {
      // Lanes are never taken out of the map, so its size is a number not used before, even after
      // some have closed.
      const lane = lanes.size
      const records = createWaitingRecords()
      lanes.set(lane, records)
      tell({ open: lane, purpose, principalId })
      return {
        send(record) {
          tell({ lane, record })
          // True only says that the record was handed on. Whether it arrived before a kill is for
          // the layers above to find out.
          return true
        },
        receive: records.next,
        close: () => tell({ close: lane }),
      }
    },
  }
  // Ready only when the process has sent its binding and conversation, which are passed on along
  // with the home.
  return {
    home,
    ...(await started.promise),
    async kill() {
      // SIGKILL leaves the process no chance to tidy up. Waiting for the exit keeps two homes from
      // working in the same folder at once.
      device.kill('SIGKILL')
      await ended
    },
  }
}

test('killed at any moment, a home has done each publication and each message once or not at all', async () => {
  const root = mkdtempSync(path.join(tmpdir(), 'killed-home-'))
  mkdirSync(path.join(root, 'ledger'))
  const heard = new Map<string, () => void>()
  /** Writes a file for each message that names one. */
  function answer({ body }: ReceivedRequest): Turn {
    // A request whose last message is the tool's result names no file to write, so it gets the
    // closing words. A user's "Write agent-1" gets a call that writes agent/agent-1.
    const last = body.messages.at(-1)!
    const name = last.role === 'user' && /agent-[\w-]+/.exec(String(last.content))?.[0]
    if (!name) return ['Written.']
    // The speaker goes on as soon as the model is asked, before the file is written, so a kill can
    // fall in between. A run may be asked about again after a restart; resolving twice does no
    // harm.
    heard.get(name)!()
    return [call('write_file', { path: `agent/${name}`, content: name })]
  }
  const provider = await createTestModelProvider({ format: 'openai', turns: answer })
  // The same factory serves every publisher, so what one kept about an open publication is still
  // there after the home was killed.
  const factory = new IDBFactory()
  let at = await startHome(root, provider.baseUrl)
  onTestFinished(async () => {
    await at.kill()
    await provider.close()
    rmSync(root, { recursive: true })
  })

  const published = new Set<string>()
  const refused = new Set<string>()
  const said: Uint8Array[] = []

  async function connect() {
    const connection = await connectMember(roadTo(at.home, MEMBER), at.binding)
    const port = { binding: at.binding, files: connection.files }
    return { connection, publisher: await OriginalFilePublisher.open(port, MEMBER, 'https://cloud.example', factory) }
  }

  // The name whose publication has begun without a known outcome. One is made at a time, so one
  // variable is enough; it keeps its value when publish throws.
  let open: string | undefined
  async function publishOn({ files }: SharedProjectConnection, publisher: OriginalFilePublisher): Promise<void> {
    for (;;) {
      const name = `ben-${randomUUID()}`
      const draft = await newestDraft(files)
      await put(draft, { [`ben/${name}`]: name })
      open = name
      await publisher.publish(draft)
      published.add(name)
      open = undefined
    }
  }

  async function speakOn(connection: SharedProjectConnection): Promise<void> {
    for (;;) {
      const name = `agent-${randomUUID()}`
      const { envelope } = messageIn(at.conversation, `Write ${name}`)
      // Noted before it is sent: if the kill swallows the answer, the message still belongs to
      // those sent again and counted.
      said.push(envelope)
      const isHeard = new Promise<void>((resolve) => heard.set(name, resolve))
      await connection.commands.submitExecution(envelope)
      await Promise.race([isHeard, connection.stopped])
    }
  }

  for (let kill = 0; kill < KILLS; kill++) {
    const { connection, publisher } = await connect()
    const live = [publishOn(connection, publisher), speakOn(connection)]
    const before = published.size
    // Each round has at least one finished publication. The random pause then lets the kill fall
    // anywhere in the next ones.
    await vi.waitFor(() => expect(published.size).toBeGreaterThan(before))
    await pause(Math.random() * MAX_DELAY_MS)
    await at.kill()
    // Both loops are endless and stop only when a call fails on the dead connection, so rejections
    // are expected here.
    await Promise.allSettled(live)

    at = await startHome(root, provider.baseUrl)
    const again = await connect()
    const pending = await again.publisher.pending()
    for (const record of pending) {
      // A receipt means that the home had done it before it died. Anything else means it had not,
      // and the file must never turn up.
      const { kind } = await again.publisher.resolve(record)
      if (kind === 'receipt') published.add(open!)
      else refused.add(open!)
    }
    // Whoever doesn't know whether a message has arrived sends it again.
    for (const envelope of said) {
      // The envelopes are the very same bytes, from all rounds so far. A message that had arrived
      // is accepted again, but must not appear twice, which the count of user messages at the end
      // shows.
      expect((await again.connection.commands.submitExecution(envelope)).state).toBe(State.ACCEPTED)
    }
    again.connection.close()
  }

  const { connection } = await connect()
  async function readConversation() {
    const read = await connection.openConversation(at.conversation)
    read.close()
    return read.snapshot
  }
  const snapshot = await vi.waitFor(
    async () => {
      // Each try opens the conversation anew, since the runs left by the last kill are still being
      // worked off.
      const now = await readConversation()
      expect(now.active_runs).toEqual([])
      return now
    },
    { interval: 200 },
  )
  expect(snapshot.messages.filter(({ role }) => role === 'user')).toHaveLength(said.length)

  const texts = await textsOf(connection.files)
  const names = Object.keys(texts).map((file) => path.posix.basename(file))
  // Equal in both directions: no confirmed publication is missing, and no file is there that was
  // not confirmed.
  expect(new Set(names.filter((name) => name.startsWith('ben')))).toEqual(published)
  for (const name of refused) expect(names).not.toContain(name)
  // Whatever the agent says that it has written is there, and stays.
  const completed = snapshot.runs.filter(({ status }) => status === 'completed')
  expect(completed.length).toBeGreaterThan(0)
  // There may be more files than completed runs, since a run can be cut off after its file was
  // written.
  expect(names.filter((name) => name.startsWith('agent')).length).toBeGreaterThanOrEqual(completed.length)
  // The owner's own folder is untouched by all that was published.
  expect(readdirSync(path.join(root, 'owner'))).toEqual(['plan.txt'])
  expect(readFileSync(path.join(root, 'owner/plan.txt'), 'utf8')).toBe('Write')
})
