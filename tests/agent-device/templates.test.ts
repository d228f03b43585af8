import { randomUUID } from 'node:crypto'
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type {
  TemplateImportRecord,
  TemplateOperation,
  TemplateRecords,
  TemplateRequest,
} from '@quillstead/types/presentation-template-records'
import { strFromU8, unzipSync } from 'fflate'
import { expect, test, vi } from 'vitest'
import { deck, type TestSlide, textBox } from '../../platform/office-engine/deck/deck.fixture.ts'
import { afterUse, forAllTests } from '../shell/end-of-use.ts'
import { startBuiltAssistant } from './built-assistant.ts'

const STAGES = ['parsing', 'rendering', 'parameterizing', 'verifying', 'saving', 'completed']
const KILLED_AT = ['rendering', 'verifying', 'saving']

/** One for all tests, which makes templates of files. */
const device = forAllTests(startDevice)

async function startDevice() {
  const folder = await mkdtemp(path.join(tmpdir(), 'templates-'))
  vi.stubEnv('TMPDIR', folder)
  const assistant = await startBuiltAssistant(folder)
  const { runtime, runtimeRoot } = assistant
  afterUse(async () => {
    await runtime.stop()
    await assistant.close()
    vi.unstubAllEnvs()
    await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
  })

  async function ask<Name extends TemplateOperation>(
    operation: Name,
    request: TemplateRequest = {},
  ): Promise<TemplateRecords[Name]> {
    const question = { operation, requestJson: JSON.stringify(request) }
    const { answer } = await runtime.runtimeServiceClient().askTemplates(question)
    if (answer.case !== 'recordJson') throw new Error(answer.value)
    return JSON.parse(answer.value) as TemplateRecords[Name]
  }

  return {
    ask,
    templatesFolder: path.join(runtimeRoot, 'templates'),
    async bring(name: string, bytes: Uint8Array): Promise<TemplateImportRecord> {
      const file = path.join(folder, `${name}.pptx`)
      await writeFile(file, bytes)
      return ask('import', { upload: { file, name, idempotencyKey: randomUUID() } })
    },
    async kill() {
      process.kill(runtime.status().process.pid!, 'SIGKILL')
      await vi.waitFor(() => expect(runtime.status().ready).toBe(false))
      await runtime.start()
    },
  }
}

test('files that can’t become templates say so', async () => {
  const { ask, bring } = device()
  const files: Record<string, Uint8Array> = {
    // As office programs write what has a password.
    locked: Buffer.concat([Buffer.from('d0cf11e0a1b11ae1', 'hex'), Buffer.alloc(4000)]),
    text: Buffer.from('Hello'),
    bomb: deck([slideWith('Hello')], { 'ppt/media/large.png': new Uint8Array(65 * 1024 * 1024) }),
  }
  for (const [name, bytes] of Object.entries(files)) {
    const { job_id } = await bring(name, bytes)
    await vi.waitFor(async () => {
      const { status, error_code } = await ask('importStatus', { asked: { job_id } })
      expect([name, status, error_code]).toEqual([name, 'failed', 'template_unsupported_content'])
    })
  }
})

test('a device that is killed while it makes a template goes on with it, has it once, and keeps nothing private', async () => {
  const { ask, bring, kill, templatesFolder } = device()
  const others = await readdir(templatesFolder)
  const { job_id, template_id } = await bring('Firm', PRIVATE_DECK)
  const status = () => ask('importStatus', { asked: { job_id } })
  for (const [index, stage] of KILLED_AT.entries()) {
    await vi.waitFor(async () => {
      const { stage: present, generation } = await status()
      expect([generation, present]).toEqual([index + 1, expect.not.stringMatching('failed')])
      expect(STAGES.indexOf(present)).toBeGreaterThanOrEqual(STAGES.indexOf(stage))
    })
    await kill()
    // Unless the last moment came too late.
    if ((await status()).status === 'succeeded') break
  }
  await vi.waitFor(async () => expect((await status()).status).toBe('succeeded'))
  const { items } = await ask('list', { asked: { scope: 'private' } })
  expect(items.map(({ name, template_ref }) => [name, template_ref.version])).toEqual([['Firm', 1]])
  expect((await readdir(templatesFolder)).toSorted()).toEqual([...others, template_id].toSorted())
  expect(await readdir(path.join(templatesFolder, template_id))).toEqual(['1'])

  const kept = await readFile(path.join(templatesFolder, template_id, '1/template.pptx'))
  const told = Object.entries(unzipSync(kept)).filter(([name, part]) => /secret/i.test(name + strFromU8(part)))
  expect(told.map(([name]) => name)).toEqual([])
})

function slideWith(text: string, relations?: TestSlide['relations']): TestSlide {
  return { shapes: textBox({ id: 5, x: 80, y: 80, width: 900, height: 300 }, text), relations }
}

const PRIVATE_DECK = deck(
  [
    slideWith('What it is about', { n1: '../notesSlides/notesSlide1.xml', c1: '../comments/comment1.xml' }),
    slideWith('What follows'),
  ],
  {
    'ppt/notesSlides/notesSlide1.xml': '<notes>Secret note</notes>',
    'ppt/comments/comment1.xml': '<comments>Secret comment</comments>',
    'ppt/commentAuthors.xml': '<authors>Secret author</authors>',
    'ppt/vbaProject.bin': 'Secret macro',
    'ppt/media/unused.png': 'Secret picture',
    'docProps/core.xml': '<properties>Secret creator</properties>',
  },
)
