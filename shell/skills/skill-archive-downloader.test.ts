/*
 * Runs the downloader against a fake fetch and a temporary folder of its own for each test. The
 * tests follow an archive from the request to the stored file, then go through the refusals,
 * checking that the folder stays empty, and through a transfer that stops halfway. The naming of
 * files is tested apart, without a download.
 */
import { createHash } from 'node:crypto'
import { mkdtemp, readdir, readFile, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createQuillsteadSkillArchiveDownloader, safeDownloadFilename } from './skill-archive-downloader.ts'

const MIB = 1024 * 1024
const sha256 = createHash('sha256').update('skill').digest('hex')
const url = 'https://skills.test/quotes.zip'

async function openDownloader(answer: (signal: AbortSignal) => Response | Promise<Response>) {
  const tempRoot = await mkdtemp(path.join(tmpdir(), 'skills-'))
  onTestFinished(() => rm(tempRoot, { recursive: true }))
  // Hands the request's signal to the answer, so that a fake body can react to an abort as a real
  // one would.
  const fetch = vi.fn(async (_: unknown, init?: RequestInit) => answer(init!.signal!))
  const { downloadSkillArchiveToTemp } = createQuillsteadSkillArchiveDownloader({
    net: { fetch: fetch as typeof globalThis.fetch },
    tempRoot: () => tempRoot,
  })
  return { download: downloadSkillArchiveToTemp, fetch, files: () => readdir(tempRoot), tempRoot }
}

function answeredBy(address: string, body = 'skill'): Response {
  // A Response made by hand carries no address, and `url` is a getter without a setter, so an own
  // property has to shadow it.
  return Object.defineProperty(new Response(body), 'url', { value: address })
}

test('a published skill becomes a private file of this computer', async () => {
  const { download, tempRoot } = await openDownloader(() => new Response('skill'))
  // The digest is padded and in capitals, and the limit equals the five bytes of the body, so this
  // also shows that the limit itself is still allowed.
  const archive = await download({ url, sha256: ` ${sha256.toUpperCase()} `, maxBytes: 5 })
  expect(archive).toMatchObject({ fileName: 'quotes.zip', size: 5, sha256 })
  expect(await readFile(archive.filePath, 'utf8')).toBe('skill')
  const { mode } = await stat(archive.filePath)
  // The mask drops the file type bits of the mode and leaves the permissions.
  expect([path.dirname(archive.filePath), mode & 0o777]).toEqual([path.join(tempRoot, 'skill-market'), 0o600])
})

// Of the two rows with the same insecure address, the first is refused for the address asked for
// and the second for the one that answered. A limit of 0 falls back to 25 MiB and one of 100 MiB
// is cut to 50 MiB, hence the bodies one byte above each.
test.each<[string, object, () => Response]>([
  ['技能包下载地址为空', { url: ' ' }, () => new Response('skill')],
  ['技能包下载地址协议不受支持', { url: 'ftp://skills.test/a.zip' }, () => new Response('skill')],
  ['技能包下载地址不安全', { url: 'http://skills.test/a.zip' }, () => new Response('skill')],
  ['技能包下载地址不安全', { url }, () => answeredBy('http://skills.test/a.zip')],
  ['技能包下载失败：HTTP 404', { url }, () => new Response('', { status: 404 })],
  ['技能包超过大小限制', { url, max_bytes: 4 }, () => new Response('skill')],
  ['技能包超过大小限制', { url, maxBytes: 0 }, () => new Response(new Uint8Array(25 * MIB + 1))],
  ['技能包超过大小限制', { url, maxBytes: 100 * MIB }, () => new Response(new Uint8Array(50 * MIB + 1))],
  ['技能包为空', { url }, () => new Response('')],
  ['技能包校验失败', { url, sha256: sha256.replace(/^./, '_') }, () => new Response('skill')],
])('%s: nothing is left behind', async (message, request, answer) => {
  const { download, files } = await openDownloader(answer)
  await expect(download(request as Record<string, unknown>)).rejects.toThrow(message)
  // Not even the skill-market folder may exist, since it is made only after the checks.
  expect(await files()).toEqual([])
})

test.each([{ url: 'http://127.0.0.1:8011/a.zip' }, { url: 'http://skills.test/a.zip', sha256 }])(
  'nobody on the way can change what comes from $url',
  async (request) => {
    const { download } = await openDownloader(() => answeredBy(request.url))
    expect(await download(request)).toMatchObject({ fileName: 'a.zip' })
  },
)

test('a download that has come to a halt is given up', async () => {
  // Only the timer functions are faked; the stream and the file system go on with what they need.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const silent = Promise.withResolvers<void>()
  const { download, files } = await openDownloader((signal) => {
    const body = new ReadableStream({
      start(controller) {
        controller.enqueue(new Uint8Array(1))
        signal.addEventListener('abort', () => controller.error(signal.reason))
      },
      // With one piece queued, the stream pulls only after that piece has been taken. Nothing more
      // is enqueued, so the next read hangs.
      pull: () => silent.resolve(),
    })
    return new Response(body)
  })
  // The expectation is attached before the clock moves, so the rejection is never left unhandled.
  const downloading = expect(download({ url })).rejects.toMatchObject({ details: { reason: 'download_stalled' } })
  // By now the body is being read, so the timer exists; moving the clock earlier could miss it.
  await silent.promise
  await vi.advanceTimersByTimeAsync(30_000)
  await downloading
  expect(await files()).toEqual([])
})

test.each([
  ['my skill (1).zip', 'my-skill-1-.zip'],
  ['../../x/y.zip', 'y.zip'],
  ['/archives/', 'skill.zip'],
  ['..', 'skill.zip'],
  ['', 'skill.zip'],
])('the file name of %j is %j', (name, expected) => {
  expect(safeDownloadFilename(name)).toBe(expected)
})
