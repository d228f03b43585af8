import { beforeEach, expect, test, vi } from 'vitest'
import { clientFeedback } from '../../shell/feedback/client-feedback.ts'
import { setInterfaceLocale } from '../../shell/text/i18n.ts'
import { WORKSPACE } from '../../workspace-files/file-port.fixture.ts'
import type { PreviewArtifact } from '../model/preview-artifact.ts'
import { useArtifactDownload, type ArtifactDownloadOptions } from './use-artifact-download.ts'

const artifact = { id: 'a', sessionId: 'c', path: '/a.md', source: 'local' } as PreviewArtifact
const notices: string[] = []

beforeEach(async () => {
  await setInterfaceLocale('en-US')
  notices.length = 0
  clientFeedback.setAdapter({
    toast: ({ level, content }) => {
      notices.push(`${level}: ${String(content)}`)
      return () => {}
    },
    confirm: () => {},
    destroy: () => {},
  })
})

function open(options: Partial<ArtifactDownloadOptions>) {
  return useArtifactDownload({ workspace: () => WORKSPACE, repository: () => ({}), feedbackSource: 'Test', ...options })
}

test('a file is downloaded once at a time, others beside it', async () => {
  const pending: Array<(path: string) => void> = []
  const download = vi.fn(() => new Promise<string>((resolve) => void pending.push(resolve)))
  const downloads = open({ repository: () => ({ download }) })
  const all = [artifact, artifact, { ...artifact, id: 'b' }].map(downloads.download)
  await expect.poll(() => download.mock.calls.length).toBe(2)
  expect(downloads.isDownloading(artifact)).toBe(true)
  for (const finish of pending) finish('/out/a.md')
  await Promise.all(all)
  expect(downloads.isDownloading(artifact)).toBe(false)
  expect(notices[0]).toBe('success: Downloaded to /out/a.md')
})

test.each([
  ['nothing when no folder is chosen', { pickExportDirectory: async () => null }, []],
  ['that a repository can’t', { repository: () => ({}) }, ['info: This artifact does not support download yet']],
  [
    'why it failed',
    { repository: () => ({ download: () => Promise.reject(new Error('The disk is full')) }) },
    ['error: The disk is full'],
  ],
])('the user is told %s', async (_, options, expected) => {
  const downloads = open({ repository: () => ({ download: async () => undefined }), ...options })
  await downloads.download(artifact)
  expect(notices).toEqual(expected)
  expect(downloads.isDownloading(artifact)).toBe(false)
})
