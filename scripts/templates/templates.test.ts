import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { expect, test } from 'vitest'
import { LOOKS } from './looks.ts'
import { writeTemplate } from './write-template.ts'

const FOLDER = path.join(import.meta.dirname, '../../resources/presentations')

// Messages name templates by their digests, so a file that only looks the same is another one.
test.for(Object.entries(LOOKS))(
  'the template "%s" is what `node scripts/draw-templates.ts` makes',
  async ([name, look]) => {
    const kept = await readFile(path.join(FOLDER, `${name}.pptx`))
    expect(kept.equals(await writeTemplate(look))).toBe(true)
  },
)
