/*
 * Drives templates through their client, from import and preview to cancelling, retrying,
 * restarting and upgrading, with a real database and real files but steps that are played. The
 * text of an uploaded file decides where its import stops. So a test can hold an import at a step,
 * look at it, and rewrite the upload to let the next attempt through. `openTemplates` gives each
 * test its own folder, ledger and user, and outcomes are looked at after `finished`.
 */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type {
  TemplateOperation,
  TemplateRecords,
  TemplateRequest,
} from '@quillstead/types/presentation-template-records'
import { expect, onTestFinished, test } from 'vitest'
import { inMemoryClient } from '../../in-memory-client.fixture.ts'
import { migrate } from '../../ledger/tables/migrate.ts'
import { openDatabase } from '../../storage/database.ts'
import { createStore } from '../../storage/store.ts'
import { type TakeTemplateStep, UnreadableTemplate } from './template-process.ts'
import { createTemplates, type Templates } from './templates.ts'

/**
 * Stands in for the processes that make templates. The file says what happens to it: its first word is the step that it
 * fails at, or never comes out of.
 */
const takeStep: TakeTemplateStep = async ({ step, upload, folder }, tell, signal) => {
  // "verifying hangs" gives the step "verifying" and what happens there. "all well" passes, as no
  // step is called "all". The file is read again at each step, so a test can change its fate in
  // between.
  const [where, what] = readFileSync(upload, 'utf8').split(' ')
  const draw = (kind: string) => {
    for (const page of [1, 2]) writeFileSync(path.join(folder, `${kind}-${page}.png`), `${kind} ${page}`)
  }
  // The first word is kept in the template, so that a test can tell what it was made of: "all
  // well" leaves "Kept of all".
  if (step === 'parsing') writeFileSync(path.join(folder, 'template.pptx'), `Kept of ${where}`)
  if (step === 'rendering') {
    draw('original')
    tell({ pages: 2, aspectRatio: 2 })
  }
  if (step === 'verifying') {
    // This happens before the hanging below, so a held import shows one page verified and one
    // still open.
    draw('converted')
    tell({ verifiedPage: 1, passed: true })
  }
  if (where === step && what === 'hangs') await once(signal, 'abort')
  // An aborted step fails with the signal's reason and not as unreadable, so that a deadline isn't
  // mistaken for a bad file.
  signal.throwIfAborted()
  if (where === step) throw new UnreadableTemplate('It is odd')
  // The second page never passes, which gives the previews a failed page to show.
  if (step === 'verifying') tell({ verifiedPage: 2, passed: false })
}

test('a file becomes a template, which can be looked at on the way and afterwards', async () => {
  const { ask, bring, finished, folder } = openTemplates()
  const job = await bring('verifying hangs', 'Firm')
  expect(job).toMatchObject({ name: 'Firm', status: 'pending', generation: 1, template_ref: null })
  // `bring` answers as soon as the import is recorded, and the steps go on in the background.
  // Hence the polling.
  await expect.poll(async () => (await ask('imports')).items[0]!.verified_pages).toBe(1)
  expect((await ask('imports')).items).toMatchObject([{ stage: 'verifying', status: 'running', total_pages: 2 }])
  const { pages, ...preview } = await ask('preview', { template_id: job.template_id })
  expect(preview).toMatchObject({ template_ref: null, aspect_ratio: 2, compilation: { status: 'running' } })
  // Both converted pictures are drawn by now, but page 2 has no verdict yet, so its picture is
  // held back.
  expect(pages.map(({ status, converted }) => [status, converted !== undefined])).toEqual([
    ['ready', true],
    ['processing', false],
  ])
  const [picture, another] = [pages[0]!.original!.url, pages[1]!.original!.url]
  expect([picture, another]).toEqual([
    expect.stringMatching(/^pictures\/[0-9a-f]{32}$/),
    expect.not.stringMatching(picture),
  ])
  // A picture is found by its bare name, without the root that the request asked to have put
  // before it.
  const { file } = await ask('findPicture', { name: picture.replace('pictures/', '') })
  expect(readFileSync(file!, 'utf8')).toBe('original 1')

  await ask('cancelImport', { job_id: job.job_id })
  // The upload outlives a cancelled import, and a retry reads it again. With the new text the
  // second generation gets through.
  writeFileSync(path.join(folder, 'templates', job.template_id, 'upload.pptx'), 'all well')
  expect(await ask('retryImport', { job_id: job.job_id })).toMatchObject({ generation: 2, verified_pages: 0 })
  await finished()
  // An import that has succeeded is no longer listed here; its template is.
  expect((await ask('imports')).items).toEqual([])
  // The search ignores case and the spaces around the words.
  const { items } = await ask('list', { scope: 'private', q: ' FIRM ' })
  expect(items).toEqual([
    {
      template_ref: { template_id: job.template_id, version: 1, sha256: expect.any(String) },
      name: 'Firm',
      scope: 'private',
      thumbnail_url: expect.any(String),
      requires_conversion: false,
    },
  ])
  const [{ template_ref }] = items as [(typeof items)[0]]
  expect(await ask('inspect', { ...template_ref, version: '1' })).toMatchObject({ name: 'Firm', template_ref })
  const done = await ask('preview', { template_id: job.template_id })
  // Or the page would go on asking.
  expect(done).not.toHaveProperty('compilation')
  // A page that doesn't look right when full is marked, but doesn't keep the template from being
  // used.
  expect(done.pages.map(({ status }) => status)).toEqual(['ready', 'failed'])
  // The upload and the work folder are gone, and the folder of version 1 is left.
  expect(readdirSync(path.join(folder, 'templates', job.template_id))).toEqual(['1'])
})

test('the same file comes once, and two of a name are two', async () => {
  const { ask, bring, finished } = openTemplates()
  const key = randomUUID()
  // All three are sent at once, so the second may arrive while the import of the first is still
  // under way.
  const [first, again, other] = await Promise.all([
    bring('all well', 'Firm', key),
    bring('all well', 'Firm', key),
    bring('all well', 'Firm'),
  ])
  expect(again.job_id).toBe(first.job_id)
  expect(other.job_id).not.toBe(first.job_id)
  await finished()
  // A key still leads to its import after that has succeeded, so sending a file again makes no
  // second template.
  expect(await bring('all well', 'Firm', key)).toMatchObject({ status: 'succeeded', job_id: first.job_id })
  expect((await ask('list', { scope: 'private' })).items).toHaveLength(2)
})

test.each([
  ['can’t be read', 'parsing fails', 'template_unsupported_content'],
  ['takes too long', 'verifying hangs', 'template_import_deadline_exceeded'],
])('a file that %s says so, and the next one has its turn', async (_, content, error_code) => {
  // The time runs from an attempt's own turn, so the file that waits behind the hanging one loses
  // none of it.
  const { ask, bring, finished } = openTemplates({ deadlineMs: content.endsWith('hangs') ? 300 : undefined })
  const job = await bring(content, 'Odd')
  await bring('all well', 'Firm')
  await finished()
  const outcome = { status: 'failed', error_code, retry_available: true, cancel_requested: false }
  expect(await ask('importStatus', { job_id: job.job_id })).toMatchObject(outcome)
  expect((await ask('list', { scope: 'private' })).items).toMatchObject([{ name: 'Firm' }])
})

test('nothing comes of what was cancelled, and who waits behind it has their turn', async () => {
  const { ask, bring, finished } = openTemplates()
  const job = await bring('verifying hangs', 'Firm')
  const waiting = await bring('all well', 'Other')
  await bring('all well', 'Last')
  // Once the first import is at this step it holds the turn, and the other two are certain to be
  // waiting.
  await expect.poll(async () => (await ask('importStatus', { job_id: job.job_id })).stage).toBe('verifying')
  // The waiting one is cancelled first, while the other still holds the turn. It is then skipped
  // when its turn comes, whereas the running one has to be stopped by its signal.
  for (const { job_id } of [waiting, job]) {
    const cancelled = { status: 'cancelled', cancel_requested: true, cancellation_acknowledged: true }
    expect(await ask('cancelImport', { job_id })).toMatchObject(cancelled)
  }
  await finished()
  expect((await ask('imports')).items).toMatchObject([{ status: 'cancelled' }, { status: 'cancelled' }])
  expect((await ask('list', { scope: 'private' })).items).toMatchObject([{ name: 'Last' }])
})

test('in the next process an import goes on by itself, as the next generation', async () => {
  const { ask, bring, finished, restart, folder } = openTemplates()
  const job = await bring('verifying hangs', 'Firm')
  await expect.poll(async () => (await ask('importStatus', { job_id: job.job_id })).stage).toBe('verifying')
  // Read by the next process. The attempt that hangs has already read the old text for this step.
  writeFileSync(path.join(folder, 'templates', job.template_id, 'upload.pptx'), 'all well')
  // Killed before it could write down what it had brought.
  const orphan = path.join(folder, 'templates', randomUUID())
  // A name that the ledger knows nothing of, so no template can claim it.
  writeFileSync(orphan, '')
  // Closing stops the attempt without changing its status. It is still "running" in the ledger,
  // which is how the next start finds it.
  await restart()
  expect((await ask('importStatus', { job_id: job.job_id })).generation).toBe(2)
  await finished()
  expect((await ask('list', { scope: 'private' })).items).toMatchObject([{ name: 'Firm' }])
  expect(existsSync(orphan)).toBe(false)
})

test('what a killed process has left beside a finished template is removed by the next one', async () => {
  const { bring, finished, restart, folder } = openTemplates()
  const { template_id } = await bring('all well', 'Firm')
  await finished()
  const place = path.join(folder, 'templates', template_id)
  // A process killed after it recorded the version, but before it removed the upload, leaves
  // things like this.
  writeFileSync(path.join(place, 'upload.pptx'), 'Private notes')
  mkdirSync(path.join(place, 'work-2/drawn'), { recursive: true })
  await restart()
  expect(readdirSync(place)).toEqual(['1'])
})

test('a template of an earlier format can be converted, and messages still find the one that they name', async () => {
  const { ask, bring, finished, templates, store } = openTemplates()
  await bring('all well', 'Firm')
  await finished()
  // Makes the version look older than `TEMPLATE_FORMAT`, which is 1.
  store.run('UPDATE presentation_template_version SET format = 0')
  const [old] = (await ask('list', { scope: 'private' })).items
  expect(old).toMatchObject({ requires_conversion: true })
  // A version in another format isn't handed out for use until it has been converted.
  expect(templates().files.fileOf(old!.template_ref)).toBeUndefined()
  await ask('upgrade', { ...old!.template_ref })
  await finished()
  const [now] = (await ask('list', { scope: 'private' })).items
  expect(now).toMatchObject({ requires_conversion: false, template_ref: { version: 2 } })
  // The first import kept "Kept of all". The upgrade takes that file as its upload, and its first
  // word is "Kept".
  const { file } = templates().files.fileOf(now!.template_ref)!
  // It was made of what was kept.
  expect(readFileSync(file, 'utf8')).toBe('Kept of Kept')
  // Upgrading adds version 2 and leaves version 1 in the ledger, so a reference to it can still be
  // looked up.
  expect(await ask('inspect', { ...old!.template_ref })).toMatchObject({ template_ref: old!.template_ref })
})

test('templates belong to whoever brought them, and ours to everybody in their language', async () => {
  const { ask, bring, finished, signIn } = openTemplates()
  const job = await bring('all well', 'Firm')
  await finished()
  signIn('grace')
  const { items } = await ask('list', { scope: 'all' })
  expect(items.map(({ name, scope }) => [name, scope])).toContainEqual(['Ink', 'public'])
  // Grace has brought nothing, so these are the public ones. Ada's template would make it six.
  expect(items).toHaveLength(5)
  // Somebody else's template gives the same error as one that doesn't exist.
  await expect(ask('preview', { template_id: job.template_id })).rejects.toThrow('template_unknown')
  await expect(ask('retryImport', { job_id: job.job_id })).rejects.toThrow('template_unknown')
  for (const { thumbnail_url } of items) {
    const { file } = await ask('findPicture', { name: thumbnail_url.replace('pictures/', '') })
    expect(file).toMatch(/\.png$/)
  }
  // The search goes by the name in the language of the request.
  const chinese = await ask('list', { q: '森' }, { language: 'zh' })
  expect(chinese.items.map(({ name }) => name)).toEqual(['森林'])
})

interface TestTemplatesOptions {
  deadlineMs?: number
}

function openTemplates({ deadlineMs }: TestTemplatesOptions = {}) {
  const folder = mkdtempSync(path.join(tmpdir(), 'templates-'))
  const database = openDatabase(path.join(folder, 'ledger.db'), { patienceMs: 0 })
  migrate(database)
  const store = createStore(database)
  let principal = 'ada'
  // `begin` reads `store` and `principal`, so both have to be set before this call.
  let templates = begin()
  // The order matters: work that is being stopped may still use the ledger, and the ledger's file
  // lies in the folder.
  onTestFinished(async () => {
    await templates.close()
    database.close()
    rmSync(folder, { recursive: true })
  })

  function begin(): Templates {
    // Fails loudly if a test should ever need a deck drawn.
    const decks = { draw: () => Promise.reject(new Error('Nobody looks at them')) }
    const log = { info() {}, warn() {} }
    const parts = {
      program: '',
      ownFolder: folder,
      store,
      decks,
      log,
      takeStep,
      deadlineMs,
      principal: () => principal,
    }
    const begun = createTemplates(parts)
    begun.begin()
    return begun
  }

  async function ask<Name extends TemplateOperation>(
    operation: Name,
    asked: Record<string, unknown> = {},
    more: TemplateRequest = {},
  ): Promise<TemplateRecords[Name]> {
    const requestJson = JSON.stringify({ pictureRoot: 'pictures/', asked, ...more })
    // `templates` is looked up at each call, so after a restart the new ones are asked.
    const { answer } = await inMemoryClient(templates.handlers).askTemplates({ operation, requestJson })
    if (answer.case === 'recordJson') return JSON.parse(answer.value) as TemplateRecords[Name]
    // Failures arrive as an answer too. Throwing their text lets tests expect it with `rejects`.
    throw new Error(answer.value)
  }

  return {
    folder,
    store,
    ask,
    templates: () => templates,
    signIn: (name: string) => void (principal = name),
    // Busy lasts until the waiting attempts have had their turns as well, so this covers all that
    // was brought before.
    finished: () => expect.poll(() => templates.isBusy()).toBe(false),

    // Without a key each call counts as a new import, even with the same content and name.
    bring(content: string, name: string, idempotencyKey = randomUUID()) {
      const file = path.join(folder, `${randomUUID()}.pptx`)
      writeFileSync(file, content)
      return ask('import', {}, { upload: { file, name, idempotencyKey } })
    },

    async restart() {
      // The old ones must have ended before new ones begin, or both would work on the same
      // imports. The ledger stays open, as its rows are what the next start goes by.
      await templates.close()
      templates = begin()
    },
  }
}
