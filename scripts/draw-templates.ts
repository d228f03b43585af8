// Makes our own templates for presentations anew, with pictures of their covers: node scripts/draw-templates.ts
import { copyFile, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { drawDeck } from '../platform/office-engine/deck/draw-deck.ts'
import { openEditableDeck } from '../platform/office-engine/writing/editable-deck.ts'
import { LOOKS } from './templates/looks.ts'
import { writeTemplate } from './templates/write-template.ts'

const FOLDER = path.join(import.meta.dirname, '../resources/presentations')
const DEVICE = path.join(import.meta.dirname, '../platform/agent-device/src/main.ts')
/** Twice as wide as the library shows them. */
const COVER_WIDTH = 448

await mkdir(FOLDER, { recursive: true })
for (const [name, look] of Object.entries(LOOKS)) {
  const file = path.join(FOLDER, `${name}.pptx`)
  // The template must be written first, since the cover is drawn from the file.
  await writeFile(file, await writeTemplate(look))
  await drawCover(file, path.join(FOLDER, `${name}.png`))
}

async function drawCover(template: string, picture: string): Promise<void> {
  const folder = await mkdtemp(path.join(tmpdir(), 'covers-'))
  try {
    const deck = openEditableDeck(await readFile(template))
    // Only the first page is kept, so no others are drawn. The template itself stays whole, as the
    // shortened deck is saved as a file of its own.
    for (const { id } of deck.pages().slice(1)) deck.remove(id)
    const file = path.join(folder, 'cover.pptx')
    await writeFile(file, deck.save())
    const { pages } = await drawDeck({ file, folder, width: COVER_WIDTH }, DEVICE)
    // The picture lies in the temporary folder, so it is copied before that is removed. A template
    // must have at least one page.
    await copyFile(pages[0]!.file, picture)
  } finally {
    // Also runs when the drawing fails.
    await rm(folder, { recursive: true })
  }
}
