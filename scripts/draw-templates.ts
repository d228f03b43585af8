// Makes our own templates for presentations anew: node scripts/draw-templates.ts
import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { LOOKS } from './templates/looks.ts'
import { writeTemplate } from './templates/write-template.ts'

const FOLDER = path.join(import.meta.dirname, '../resources/presentations')

await mkdir(FOLDER, { recursive: true })
for (const [name, look] of Object.entries(LOOKS)) {
  await writeFile(path.join(FOLDER, `${name}.pptx`), await writeTemplate(look))
}
