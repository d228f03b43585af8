import { appendFile, mkdir, readFile, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type {
  WorkspaceFileContent,
  WorkspaceFileTree,
  WorkspaceRecord,
  WorkspaceSearchResults,
  WorkspaceTextSaved,
} from '@quillstead/types/workspace-files'
import { beforeAll, expect, it, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { startApplication } from './application-window.ts'
import { temporaryFolder } from './running-application.ts'

beforeAll(prepareBuild)

it('works with the files of a folder, also after a restart', async () => {
  const folder = await temporaryFolder()
  const project = path.join(folder, 'project')
  await mkdir(path.join(project, 'docs'), { recursive: true })
  await writeFile(path.join(project, 'docs/a.md'), 'old')

  const first = await startApplication(folder)
  const { id } = await first.call<WorkspaceRecord>('quillstead_workspace_register', { path: project })
  const { root } = await first.call<WorkspaceFileTree>('workspace_list_file_tree', { workspace_id: id })
  expect(root.children?.[0]?.children?.[0]?.relativePath).toBe('docs/a.md')
  const found = await first.call<WorkspaceSearchResults>('workspace_search_files', { workspace_id: id, query: 'A.MD' })
  expect(found.results).toHaveLength(1)

  await first.page.evaluate(`changes = []
    __QUILLSTEAD_DESKTOP__.on('workspace-file-change', ({ payload }) => changes.push(payload.name))`)
  await first.call('watch_workspace_directory', { workspace_id: id })
  await appendFile(path.join(project, 'docs/a.md'), 'er')
  await vi.waitFor(async () => expect(await first.page.evaluate('changes')).toContain('docs/a.md'))

  const file = { workspace_id: id, path: 'docs/a.md' }
  const read = await first.call<WorkspaceFileContent>('workspace_read_local_file', file)
  expect(read.textContent).toBe('older')
  const edited = {
    ...file,
    text: 'new',
    expected_file_identity: read.fileIdentity,
    expected_content_sha256: read.contentSha256,
  }
  const saved = await first.call<WorkspaceTextSaved>('workspace_write_local_text_file', edited)
  await expect(first.call('workspace_write_local_text_file', edited)).rejects.toThrow('文件已被其他程序修改')
  expect(await readFile(saved.previousVersionPath, 'utf8')).toBe('older')
  await first.quit()

  const second = await startApplication(folder)
  const workspaces = await second.call<WorkspaceRecord[]>('quillstead_workspace_list', {})
  expect(workspaces.map((workspace) => workspace.path)).toContain(project)
  expect((await second.call<WorkspaceFileContent>('workspace_read_local_file', file)).textContent).toBe('new')
  await second.quit()
})

it('keeps a large text whose save began just before the end', async () => {
  const folder = await temporaryFolder()
  const file = path.join(folder, 'default/notes.md')
  const application = await startApplication(folder)
  const { id } = await application.call<WorkspaceRecord>('quillstead_workspace_default', {})
  await writeFile(file, '')
  const target = { workspace_id: id, path: 'notes.md' }
  const read = await application.call<WorkspaceFileContent>('workspace_read_local_file', target)
  const edited = {
    ...target,
    expected_file_identity: read.fileIdentity,
    expected_content_sha256: read.contentSha256,
  }
  await vi.waitFor(async () => expect(await application.page.evaluate('document.forms.length')).toBe(1))
  await application.page.evaluate(`void __QUILLSTEAD_DESKTOP__.invoke('workspace_write_local_text_file',
    { ...${JSON.stringify(edited)}, text: 'word '.repeat(400_000) })`)
  await application.quit()
  expect((await stat(file)).size).toBe(2_000_000)
})
