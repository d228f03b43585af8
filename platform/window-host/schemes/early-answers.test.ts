import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { PAGE_ORIGIN } from '../page-origin.ts'
import { createEarlyAnswers } from './early-answers.ts'

const DOCUMENT =
  '<link href="/a.js"><script src="/a.js"></script><link href="/lost.css"><a href="https://a.example/b.js">'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function prepare(url = `${PAGE_ORIGIN}/`) {
  const asked: string[] = []
  const early = createEarlyAnswers(async (request) => {
    const path = request.url.replace(PAGE_ORIGIN, '')
    asked.push(path)
    if (path === '/lost.css') throw new Error('The disk has failed')
    return { status: 200, headers: [], body: Buffer.from(path === '/' ? DOCUMENT : path) }
  })
  early.prepare(url)
  const take = async (path: string, headers = {}) =>
    (await early.take({ url: PAGE_ORIGIN + path, method: 'GET', headers }))?.body.toString()
  return { asked, take }
}

it('answers the first request for the page and its files, and leaves all others to the handlers', async () => {
  const { asked, take } = prepare()
  await vi.advanceTimersByTimeAsync(100)
  expect(asked).toEqual(['/', '/a.js', '/lost.css'])
  expect([await take('/a.js'), await take('/a.js'), await take('/lost.css')]).toEqual(['/a.js', undefined, undefined])
  expect(await take('/', { Range: 'bytes=0-3' })).toBeUndefined()
})

it('keeps nothing for long, since the files may be built anew', async () => {
  const { take } = prepare()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await take('/')).toBeUndefined()
})

it('asks for nothing foreign, and for nothing once the engine has asked', async () => {
  const foreign = prepare('https://local.quillstead-preview.invalid/a.html')
  const late = prepare()
  await late.take('/')
  await vi.advanceTimersByTimeAsync(100)
  expect([...foreign.asked, ...late.asked]).toEqual([])
})
