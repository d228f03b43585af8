/*
 * Checks that a member's words survive when a shared project goes away and comes back. Each test
 * drives one simulated member and compares what the editor shows with texts the test knows. The
 * first runs 28 rounds, seven ways of moving about times four kinds of absence, on a single
 * member, so what one round leaves behind is there in the next. The other two follow someone who
 * goes on writing through a change of connection.
 */
import { IDBFactory } from 'fake-indexeddb'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { type Absence, WritingMember } from './writing-member.fixture.ts'

/** The simulated page's own can't be stored. */
const { process } = globalThis as unknown as {
  process: { getBuiltinModule(name: 'node:buffer'): { Blob: typeof Blob } }
}

beforeEach(() => {
  // A new factory has no databases, so words stored by one test can't turn up in the next.
  vi.stubGlobal('indexedDB', new IDBFactory())
  localStorage.clear()
  vi.stubGlobal('Blob', process.getBuiltinModule('node:buffer').Blob)
  // Only these are faked; promises and the other timers go on by themselves.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  // Browsers tell of it once the editor has drawn.
  document.addEventListener('selectionchange', (event) => event.stopImmediatePropagation())
})
afterAll(() => void vi.useRealTimers())

const ABSENCES: readonly Absence[] = ['service', 'owner', 'removal', 'end']
const PLACES = ['message', 'one.md', 'two.md'] as const
type Place = (typeof PLACES)[number]
/** What the member opens while the project is away, one after the other, and writes on there. */
const OPENED: readonly (readonly (Place | 'elsewhere' | 'another window')[])[] = [
  [],
  ['message'],
  ['one.md'],
  ['two.md', 'message'],
  ['message', 'two.md'],
  ['elsewhere', 'one.md', 'message'],
  ['another window', 'two.md'],
]

test('however a project goes away, wherever its member writes and whatever they open, they have the newest of each word', async () => {
  const member = new WritingMember({ 'one.md': '', 'two.md': '' })
  const words: Record<Place, string> = { message: '', 'one.md': '', 'two.md': '' }

  async function writesIn(place: Place, text: string) {
    // Noted before the typing, so that later looks compare with the newest text of this place.
    words[place] = text
    await member.write(text, place === 'message')
  }
  async function opens(place: Place) {
    await member.press(place === 'message' ? 'sharedProject.history' : 'sharedProject.files')
    if (place !== 'message') await member.pressAway('sharedProject.saveToFileDraft')
    await member.press(place === 'message' ? 'Talk' : place)
    await member.reads(words[place], place === 'message')
  }

  for (const [index, opened] of OPENED.entries()) {
    for (const [round, absence] of ABSENCES.entries()) {
      // Moves on by one place with each round, so that absences and places mix: index 2 and round
      // 3 give 5 % 3 = 2, which is two.md.
      const caret = PLACES[(index + round) % PLACES.length]!
      const about = `${absence}, writing in ${caret}, then ${opened.join(' and ')}`
      const savesAll = async () => {
        const saved = await member.saveAll()
        for (const text of Object.values(words)) expect(saved, about).toContain(text)
      }
      // The caret's place comes last, because the project has to vanish while the member is still
      // in it.
      const order = [...PLACES.filter((place) => place !== caret), caret]
      for (const place of order) {
        await opens(place)
        // The numbers make the text unique to its round, such as "one.md of 2.3", so words left
        // from an earlier round can't pass for these.
        await writesIn(place, `${place} of ${index}.${round}`)
      }
      member.lose(absence)
      await member.sees('.left-draft')
      await savesAll()
      await member.reads(words[caret])

      for (const step of opened) {
        if (step === 'elsewhere') member.goElsewhereAndBack()
        else if (step === 'another window') await member.openAnotherWindow()
        else {
          // In what is left behind, the message is found by its own text, the files by their
          // names.
          await member.press(step === 'message' ? words.message : step)
          await member.reads(words[step])
          await writesIn(step, `${words[step]}, and more`)
        }
        await member.sees('.left-draft')
        await savesAll()
      }

      member.find()
      await member.sees('.project-head')
      if (index % 2) await member.reconnect()
      for (const place of PLACES) await opens(place)
    }
  }
  // However much was written, the project itself has got no further version.
  expect(member.home.versions).toHaveLength(1)
  member.close()
})

test('whoever is writing in a file goes on there, whatever becomes of the connection', async () => {
  const member = new WritingMember({ 'plan.md': 'Plan' })
  await member.press('sharedProject.files')
  await member.press('plan.md')
  await member.reads('Plan')
  await member.write('We bring')
  await member.type(' samples')
  await member.reconnect()
  await member.type(', bread')
  await member.reads('We bring samples, bread')
  member.lose('owner')
  await member.sees('.left-draft')
  await member.type(' and wine')
  await member.reads('We bring samples, bread and wine')
  member.close()
})

test('whoever begins to write while another connection takes over keeps that, too', async () => {
  const member = new WritingMember({ 'plan.md': 'Plan' })
  await member.press('sharedProject.files')
  await member.press('plan.md')
  await member.reads('Plan')
  // The new connection finds nothing.
  member.home.tamper = () => undefined
  await member.reconnect()
  await member.write('Our plan')
  member.lose('service')
  await member.sees('.left-draft')
  await member.reads('Our plan')
  // Has to be undone before the project is found again, or that connection would find nothing
  // either.
  member.home.tamper = (result) => result
  member.find()
  await member.sees('.project-head')
  await member.reads('Our plan')
  member.close()
})
