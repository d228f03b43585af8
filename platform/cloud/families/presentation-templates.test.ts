/*
 * Tests the template routes on a service whose TemplateHome is a mock. openService records each
 * call to the home in asked and answers it with the function that a test supplies, so the tests
 * see both what a page gets and what the device was told. formOf builds the upload bodies by hand.
 * Files are looked for in the service's own folder, during a request, after it and after a
 * restart.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { TemplateOperation, TemplateRequest } from '@quillstead/types/presentation-template-records'
import { expect, test, vi } from 'vitest'
import { signInByCode, startTestService, temporaryFolder } from '../service.fixture.ts'
import type { TemplateHome } from './presentation-templates.ts'

const IMPORTS = 'POST /v1/presentation-templates/imports'

test('a service without a device has no templates, and says so before a file is taken in', async () => {
  const service = await startTestService()
  const token = await signInByCode(service)
  // Lists come bare, as items and a cursor, without the envelope of status and data.
  for (const list of ['presentation-templates?scope=all&q=', 'presentation-template-imports?current_only=true']) {
    const { status, json } = await service.ask(`GET /v1/${list}`, { token })
    expect([status, json]).toEqual([200, { items: [], next_cursor: null }])
  }
  const answers = [
    await service.ask('GET /v1/presentation-templates/a/preview', { token }),
    await service.ask(IMPORTS, { token, ...formOf(Buffer.alloc(3 * 1024 * 1024)) }),
  ]
  for (const answer of answers) expect(answer).toMatchObject({ status: 422, json: { code: 'not_available_here' } })
})

test('the device hears who asks for what, and a file lies there until it has been copied', async () => {
  // Reading the file within the answer proves that it exists while the device is at work on it.
  const { ask, asked, folder } = await openService(async (operation, { upload }) =>
    operation === 'import' ? { read: readFileSync(upload!.file, 'utf8') } : {},
  )
  const reply = await ask(IMPORTS, formOf(Buffer.from('Slides'), { idempotency_key: 'once' }))
  expect(reply).toMatchObject({ status: 200, json: { read: 'Slides' } })
  const [, , { upload, language }] = asked.mock.lastCall!
  // The extension is dropped from Firm.PPTX, and zh-CN arrives as zh.
  expect([upload, language]).toEqual([{ file: expect.any(String), name: 'Firm', idempotencyKey: 'once' }, 'zh'])
  // Without the key the same file might become two templates.
  expect(await ask(IMPORTS, formOf(Buffer.from('Slides')))).toMatchObject({ status: 400 })
  // Empty after an import that succeeded and after one that was refused.
  expect(readdirSync(path.join(folder, 'uploads'))).toEqual([])

  // No page may name a file of this computer.
  const body = { template_id: 'a', upload: { file: '/etc/passwd' }, asked: {} }
  // The upload named in the body stays inside asked, as plain data; the field that the device
  // reads files from remains undefined.
  await ask('POST /v1/presentation-templates/upgrades', { body })
  expect(asked.mock.lastCall![2]).toMatchObject({ asked: body, upload: undefined })
  // The path wins over the query: template_id is b, not d. The version arrives as text.
  await ask('GET /v1/presentation-templates/b/versions/2/display?sha256=c&template_id=d')
  expect(asked.mock.lastCall!.slice(1)).toMatchObject([
    'inspect',
    { asked: { template_id: 'b', version: '2', sha256: 'c' } },
  ])
})

test('files of a killed service are gone with its next start', async () => {
  const { folder } = await openService(async () => ({}))
  const left = path.join(folder, 'uploads')
  // Puts the folder there as a killed service would have left it. mkdirSync would throw if it
  // existed already, so starting alone doesn't create it.
  mkdirSync(left)
  await startTestService(folder)
  expect(existsSync(left)).toBe(false)
})

test('pictures need no login, only their name', async () => {
  const { service, folder } = await openService(async () => ({}))
  writeFileSync(path.join(folder, 'one.png'), 'Picture')
  // Injected straight into the app, so no token goes along.
  const see = (name: string) =>
    service.app.inject({
      url: `/api/v1/presentation-template-pictures/${name}`,
      headers: { host: '127.0.0.1' },
    })
  const { statusCode, body, headers } = await see(PICTURE)
  expect([statusCode, body, headers['content-type']]).toEqual([200, 'Picture', 'image/png'])
  // Only the first letter is replaced, which gives a well-formed name that no picture has. The
  // other name tries to climb out to the database by an encoded slash.
  for (const name of [PICTURE.replace('a', 'b'), '..%2Fcloud.db']) expect((await see(name)).statusCode).not.toBe(200)
})

const PICTURE = 'a'.repeat(32)

/**
 * The home has just the two methods that these tests reach, hence the cast through unknown. A
 * sign-in comes with it, and every ask sends its token and asks for Chinese unless a test sets
 * another language.
 */
async function openService(answer: (operation: TemplateOperation, request: TemplateRequest) => Promise<unknown>) {
  const folder = temporaryFolder()
  const asked = vi.fn((_account: string, operation: TemplateOperation, request: TemplateRequest) =>
    answer(operation, request),
  )
  const findPicture = async (name: string) => (name === PICTURE ? path.join(folder, 'one.png') : null)
  const home = { ask: asked, findPicture } as unknown as TemplateHome
  const service = await startTestService(folder, undefined, { templateHome: () => home })
  const token = await signInByCode(service)
  const language = { 'accept-language': 'zh-CN' }
  return {
    service,
    folder,
    asked,
    ask: (route: string, { headers = {}, ...more }: { headers?: Record<string, string>; body?: object } = {}) =>
      service.ask(route, { token, headers: { ...language, ...headers }, ...more }),
  }
}

/** As a page's form: the file comes first. */
function formOf(file: Buffer, fields: Record<string, string> = {}) {
  // Random, so that it won't turn up within the file and cut it short.
  const boundary = randomUUID()
  const part = (name: string) => `\r\n--${boundary}\r\ncontent-disposition: form-data; name="${name}"`
  // Joined as buffers, so the bytes of the file are never turned into text. The two dashes after
  // the last boundary end the form.
  const body = Buffer.concat([
    Buffer.from(`${part('file')}; filename="Firm.PPTX"\r\ncontent-type: application/octet-stream\r\n\r\n`),
    file,
    Buffer.from(
      Object.entries(fields)
        .map(([name, value]) => `${part(name)}\r\n\r\n${value}`)
        .join(''),
    ),
    Buffer.from(`\r\n--${boundary}--\r\n`),
  ])
  return { body, headers: { 'content-type': `multipart/form-data; boundary=${boundary}` } }
}
