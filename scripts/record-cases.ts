// Plays the published cases anew, in each language, and keeps them: node scripts/record-cases.ts
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { caseDocument } from './cases/case-document.ts'
import { invoicesWorkbook } from './cases/invoices-workbook.ts'
import { playCase } from './cases/play-case.ts'
import { quarterSlides } from './cases/quarter-slides.ts'
import { studioPage } from './cases/studio-page.ts'

const FOLDER = path.join(import.meta.dirname, '../resources/cases')

await mkdir(FOLDER, { recursive: true })
/**
 * Read once for the whole run, so that the dates stay exactly an hour apart: index 0 gets this
 * time, index 1 gets 3,600,000 ms less and index 2 two hours less, alike in both languages.
 */
const now = new Date()
// The first one is shown first.
for (const [index, write] of [quarterSlides, invoicesWorkbook, studioPage].entries()) {
  for (const language of ['en', 'zh'] as const) {
    const script = write(language)
    const folder = await mkdtemp(path.join(tmpdir(), 'case-'))
    try {
      const played = await playCase(script, folder)
      const document = await caseDocument(script, played, new Date(now.getTime() - index * 3_600_000))
      // The id alone makes the file name, so it must differ between the languages too, or the
      // second play replaces the first.
      await writeFile(path.join(FOLDER, `${script.id}.json`), `${JSON.stringify(document, null, 1)}\n`)
    } finally {
      // Also runs after a failure, which then ends the run; cases written before it stay.
      await rm(folder, { recursive: true, maxRetries: 20, retryDelay: 100 })
    }
  }
}
