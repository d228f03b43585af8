/*
 * Kills a process that works on a presentation, again and again in the same folder, and checks
 * after each kill that what lies on disk is a whole step. The child counts upwards in the title of
 * the first slide and tells each finished step on its standard output, so the last told number can
 * be compared with the title that is found. Each round starts a new child that goes on from what
 * the last one left.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { copyFileSync, mkdtempSync, readdirSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { programOf } from '@quillstead/desktop-host-storage/killed-process.fixture'
import { openEditableDeck } from '@quillstead/office-engine/writing/editable-deck'
import { expect, test } from 'vitest'
import { openTestDevice, startConversation } from '../../conversations.fixture.ts'
import { DEVICE_PROGRAM } from '../../device-program.fixture.ts'
import { createDrafts } from '../../presentations/drafts.ts'
import { shippedPresentations } from '../../presentations/template-files.ts'

const KILLS = 5
const MAX_DELAY_MS = 300
const AUTHOR = new URL('killed-author.fixture.ts', import.meta.url)
/** The author reads it from beside its program. */
const SHAPER = fileURLToPath(import.meta.resolve('harfbuzzjs/dist/harfbuzz.wasm'))

/** Until it has done so many things, and a little longer. Answers what it has told. */
async function work(program: string, folder: string, conversationId: string, things: number): Promise<string[]> {
  const args = [program, folder, conversationId, shippedPresentations(DEVICE_PROGRAM)]
  const author = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] })
  const ended = once(author, 'exit')
  const done: string[] = []
  const lines = createInterface(author.stdout)
  lines.on('line', (line) => done.push(line))
  // The exit is raced too, or a child that fails early would leave this waiting for a line
  // forever. The length is checked again each time, as several lines can arrive together.
  while (done.length < things && author.exitCode === null) await Promise.race([once(lines, 'line'), ended])
  // A random wait of up to 300 ms lets the kill fall into different moments of the steps that
  // follow.
  await setTimeout(Math.random() * MAX_DELAY_MS)
  author.kill('SIGKILL')
  // No exit code and the signal show that the child was still at work; one that ended by itself
  // fails here.
  expect(await ended).toEqual([null, 'SIGKILL'])
  return done
}

const titleIn = (file: Uint8Array): number => Number(openEditableDeck(file).pages()[0]!.title)

test('killed at any moment, a draft is as before or after a step, and nothing is published twice', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'drafts-'))
  const first = openTestDevice({ folder })
  const { id } = await startConversation(first.port)
  // The device leaves before the child opens the same folder.
  first.leave()

  const program = await programOf(AUTHOR)
  copyFileSync(SHAPER, path.join(path.dirname(program), path.basename(SHAPER)))
  const published: number[] = []
  for (let kill = 0; kill < KILLS; kill++) {
    // The rounds wait for 1, 2, 3, 4 and 5 lines, so later ones get past a publication.
    const done = await work(program, folder, id, 1 + kill)
    published.push(...done.flatMap((line) => (line.startsWith('published') ? [Number(line.split(' ')[1])] : [])))
    // Takes the count from both kinds of line: “3” gives 3 and “published 4” gives 4.
    const last = Number(done.at(-1)!.split(' ').at(-1))

    const device = openTestDevice({ folder })
    const drafts = createDrafts(device.ledger, path.join(folder, 'own'))
    const open = drafts.ofConversation(id)
    const versions = device.artifacts.ofConversation(id).flatMap((artifact) => artifact.versions)
    const titles = versions.map(({ content }) => titleIn(device.contents.load(device.contents.byId(content))))
    // Between a publication and the next opening there is no draft, so the latest published
    // version tells the count.
    const current = open[0] ? titleIn(readFileSync(drafts.fileOf(open[0]))) : titles.at(-1)!
    // The kill may fall after a step was kept but before it was told: with 3 told last, the title
    // may already be 4.
    expect([last, last + 1]).toContain(current)
    expect(new Set(titles).size).toBe(titles.length)
    // A publication that was told must be there. There may be one more that was kept but not told,
    // so this is no test for equality.
    expect(titles).toEqual(expect.arrayContaining(published))
    // Nothing lies there that no draft needs.
    expect(readdirSync(path.join(folder, 'own/drafts'))).toEqual(open.map((draft) => draft.id))
    // The file of a step that was cut short must be gone as well, leaving the one that the draft
    // names.
    for (const draft of open) expect(readdirSync(path.dirname(drafts.fileOf(draft)))).toEqual([`${draft.number}.pptx`])
    device.leave()
  }
  // A round that waits for 3 lines has seen two edits and a publication, so an empty list would
  // mean that the checks above proved nothing.
  expect(published.length).toBeGreaterThan(0)
})
