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
  await readLocalFile(' /w/a.txt ', undefined, { workspaceRoot: '' })
  await readLocalFileChunk('/w/a', 12.7, 10, { workspaceRoot: '/w' })
  await readLocalFileChunk('/w/a', -5, 10)
  await writeLocalTextFile('/w/a', 'new', { fileIdentity: '1:2', contentSha256: 'ab' })
  await deleteLocalFile('/w/a', 'ab')
  await openLocalFile('/w/a', { mode: ' Browser ' })
  await openLocalFile('/w/a')
  const a = { file_path: '/w/a', filePath: '/w/a' }
  const chunk = { max_bytes: 10, maxBytes: 10 }
  expect(calls.map(({ payload }) => payload)).toEqual([
    { file_path: '/w/a.txt', filePath: '/w/a.txt', max_bytes: 8388608, maxBytes: 8388608 },
    { ...a, ...chunk, offset: 12, workspace_root: '/w', workspaceRoot: '/w' },
    { ...a, ...chunk, offset: 0 },
    {
      ...a,
      text: 'new',
      expected_file_identity: '1:2',
      expectedFileIdentity: '1:2',
      expected_content_sha256: 'ab',
      expectedContentSha256: 'ab',
    },
    { ...a, expected_revision: 'ab' },
    { ...a, open_mode: 'browser', openMode: 'browser', preferred_app: '', preferredApp: '' },
    { ...a, open_mode: 'default', openMode: 'default', preferred_app: '', preferredApp: '' },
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
  await expect(readLocalFile(' ')).rejects.toThrow('当前环境不支持本地文件读取，请在桌面端使用')
  await expect(openLocalFile('/a')).rejects.toThrow('当前环境不支持打开本地文件编辑，请在桌面端使用')
  const { calls } = installDesktopBridge(() => ({ preview_url: ' quillstead-preview://local/t/a ' }))
  await expect(readLocalFile(' ')).rejects.toThrow('文件路径为空')
  expect(calls).toEqual([])
  expect(await createLocalPreviewUrl('/a')).toBe('quillstead-preview://local/t/a')
})
