import { expect, test } from 'vitest'
import { installDesktopBridge } from './desktop-bridge.fixture.ts'
import {
  createLocalPreviewUrl,
  deleteLocalFile,
  openLocalFile,
  readLocalFile,
  readLocalFileChunk,
  revealLocalFileInManager,
  writeLocalTextFile,
} from './local-files.ts'

test('the shell gets what it needs to find the file and to guard it', async () => {
  const { calls } = installDesktopBridge()
  // The path keeps its spaces, the empty root isn't passed on, and the limit falls back to 8388608
  // bytes, 8 MiB.
  await readLocalFile(' /w/a.txt ', undefined, { workspaceRoot: '' })
  // Offsets become whole and never negative: 12.7 is sent as 12, and -5 as 0.
  await readLocalFileChunk('/w/a', 12.7, 10, { workspaceRoot: '/w' })
  await readLocalFileChunk('/w/a', -5, 10)
  await writeLocalTextFile('/w/a', 'new', { fileIdentity: '1:2', contentSha256: 'ab' })
  await deleteLocalFile('/w/a', 'ab')
  await openLocalFile('/w/a', { mode: ' Browser ' })
  await openLocalFile('/w/a')
  const a = { filePath: '/w/a' }
  expect(calls.map(({ payload }) => payload)).toEqual([
    { filePath: ' /w/a.txt ', maxBytes: 8388608 },
    { ...a, maxBytes: 10, offset: 12, workspaceRoot: '/w' },
    { ...a, maxBytes: 10, offset: 0 },
    { ...a, text: 'new', expectedFileIdentity: '1:2', expectedContentSha256: 'ab' },
    { ...a, expected_revision: 'ab' },
    { ...a, openMode: 'browser', preferredApp: '' },
    { ...a, openMode: 'default', preferredApp: '' },
  ])
})

test('a refused path is an answer where something is read, and a failure where something should happen', async () => {
  const defect = { error: { code: 'INVALID_COMMAND_PAYLOAD', message: '路径必须位于已授权工作区内' } }
  installDesktopBridge(() => defect)
  expect(await readLocalFile('/etc/passwd')).toEqual(defect)
  expect(await createLocalPreviewUrl('/etc/passwd')).toBe('')
  await expect(revealLocalFileInManager('/etc/passwd')).rejects.toThrow('路径必须位于已授权工作区内')
})

test('nothing is sent without a shell or a path', async () => {
  // The path is blank here too, yet the missing shell is reported: that check comes first.
  await expect(readLocalFile(' ')).rejects.toThrow('当前环境不支持本地文件读取，请在桌面端使用')
  await expect(openLocalFile('/a')).rejects.toThrow('当前环境不支持打开本地文件编辑，请在桌面端使用')
  const { calls } = installDesktopBridge(() => ({ previewUrl: 'quillstead-preview://local/t/a' }))
  await expect(readLocalFile(' ')).rejects.toThrow('文件路径为空')
  // This has to stand before the next call, which does send a command.
  expect(calls).toEqual([])
  expect(await createLocalPreviewUrl('/a')).toBe('quillstead-preview://local/t/a')
})
