import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { downloadHeaders, markDownload, readDownloadMark } from './download-links.ts'
import { userDownloadsFolder } from './downloads-folder.ts'
import { moveToFreeName } from './downloads.ts'

async function temporaryFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'downloads-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  return folder
}

it('never writes over a file, even when many of one name end together', async () => {
  const folder = await temporaryFolder()
  await writeFile(join(folder, 'report.txt'), 'earlier')
  await Promise.all(
    ['0', '1', '2'].map(async (text) => {
      await writeFile(join(folder, text), text)
      await moveToFreeName(join(folder, text), folder, 'report.txt')
    }),
  )
  expect((await readdir(folder)).sort()).toEqual(['report (1).txt', 'report (2).txt', 'report (3).txt', 'report.txt'])
  expect(await readFile(join(folder, 'report.txt'), 'utf8')).toBe('earlier')
})

it('shortens a name that no file system takes', async () => {
  const folder = await temporaryFolder()
  const names = [
    [`${'通'.repeat(100)}.pdf`, `${'通'.repeat(83)}.pdf`],
    [`${'通'.repeat(100)}.pdf`, `${'通'.repeat(82)} (1).pdf`],
    [`Dr. ${'通'.repeat(100)}`, `Dr. ${'通'.repeat(83)}`],
  ] as const
  for (const [name, shortened] of names) {
    await writeFile(join(folder, 'source'), '')
    expect(await moveToFreeName(join(folder, 'source'), folder, name)).toBe(join(folder, shortened))
  }
})

it('finds the folder that the desktop names', async () => {
  const home = await temporaryFolder()
  const find = (env: NodeJS.ProcessEnv, platform: NodeJS.Platform = 'linux') => userDownloadsFolder(platform, env, home)
  expect(find({ XDG_CONFIG_HOME: home })).toBe(join(home, 'Downloads'))
  const settings = ['# Written by the desktop', 'XDG_DESKTOP_DIR="$HOME/桌面"', 'XDG_DOWNLOAD_DIR="$HOME/下载"']
  await writeFile(join(home, 'user-dirs.dirs'), settings.join('\n'))
  expect(find({ XDG_CONFIG_HOME: home })).toBe(join(home, '下载'))
  expect(find({ XDG_CONFIG_HOME: home, XDG_DOWNLOAD_DIR: '/data/in' })).toBe('/data/in')
  expect(find({ XDG_CONFIG_HOME: home }, 'darwin')).toBe(join(home, 'Downloads'))
})

it('reads back what a marked address wishes for', () => {
  const marked = new URL(markDownload('https://example.com/a?b=c#top', "l'été #1.txt"))
  expect(marked.href.startsWith('https://example.com/a?b=c#')).toBe(true)
  expect(readDownloadMark(marked.hash)).toBe("l'été #1.txt")
  expect(readDownloadMark(markDownload('', '%').slice(0, -2))).toBe('')
  expect(readDownloadMark('#top')).toBeNull()
  expect(readDownloadMark(undefined)).toBeNull()
})

it.each([
  ['the wished name', 'b.txt', "attachment; filename*=UTF-8''b.txt"],
  ['its own name when none is wished', '', 'attachment; filename="a.txt"'],
])('saves an answer under %s', (_, wished, disposition) => {
  const headers = [{ name: 'Content-Disposition', value: 'inline; filename="a.txt"' }]
  const saved = downloadHeaders({ status: 200, headers }, wished)
  expect(saved).toEqual([{ name: 'content-disposition', value: disposition }])
})
