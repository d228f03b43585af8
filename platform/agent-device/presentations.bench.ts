/*
 * Times the change of one slide, with its new picture, in a deck of 40 slides and in a deck of
 * one. Both decks are made from the template before the timing starts, and the timed changes go
 * through the built device program.
 */
import { mkdtemp, mkdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Measure } from '../../scripts/bench/harness.ts'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { ROOT } from '../../scripts/setup/own-node.mjs'
import { createDeckWork, type SlideEdit } from './src/presentations/deck-work.ts'

const TEMPLATE = path.join(ROOT, 'resources/presentations/ink.pptx')

/** Whoever has one slide of many changed doesn't wait for the others. */
export default async function (measure: Measure) {
  // The deck work is given a program in the dist folder, so the build has to come first.
  await prepareBuild()
  const workOnDeck = createDeckWork(path.join(ROOT, 'dist/device/quillstead-agent-device'))
  const folder = await mkdtemp(path.join(tmpdir(), 'presentations-'))
  const { signal } = new AbortController()

  async function deckOf(slides: number): Promise<() => Promise<void>> {
    const file = path.join(folder, `${slides}.pptx`)
    const edits = Array.from({ length: slides }, (_, index): SlideEdit => {
      return { action: 'add', page: { layout: 'narrative', title: `Reason ${index + 1}`, text: '- One\n- Two' } }
    })
    await workOnDeck({ work: 'change', file: TEMPLATE, isNew: true, edits, output: file }, signal)
    let text = 0
    return async () => {
      // mkdir fails on a folder that exists, so each change needs a new name: the first goes to
      // 40-0 and writes "Change 1", the second to 40-1 with "Change 2".
      const drawings = path.join(folder, `${slides}-${text}`)
      await mkdir(drawings)
      const edit: SlideEdit = { action: 'set', page_id: '1', page: { text: `- Change ${(text += 1)}` } }
      // The result goes to another file, so the deck itself stays as it was made and each round
      // starts from the same one.
      const request = { file, template: TEMPLATE, edits: [edit], output: path.join(folder, 'changed.pptx'), drawings }
      const { drawn } = await workOnDeck({ work: 'change', ...request }, signal)
      // A fast time would mean nothing if no slide had been drawn, or a slow one if others had
      // been drawn too.
      if (drawn.length !== 1) throw new Error(`${drawn.length} slides were drawn`)
    }
  }

  await measure({
    name: 'The picture of a slide that has changed among 40',
    run: await deckOf(40),
    peer: { name: 'of the only slide', run: await deckOf(1) },
    rounds: 9,
    limit: { ratio: 2 },
  })
  await rm(folder, { recursive: true })
}
