/*
 * Checks how workspace paths and web links are handed to the system, and which applications are
 * offered for a file. The first two tests send commands through a workspace room and read what its
 * mocked system was called with. The last builds the open-with service itself, with macOS as its
 * platform and a mocked process runner that answers the application query and also receives the
 * open command.
 */
import { mkdir, symlink } from 'node:fs/promises'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { createWorkspaceRoom } from './workspace-files.fixture.ts'
import { createWorkspaceOpenWith } from './workspace-open-with.ts'
import { authorizePayload, createWorkspacePaths } from './workspace-paths.ts'

test('files and folders open with the system, by their real path', async () => {
  const { folder, at, write, call, system } = await createWorkspaceRoom()
  await write({ 'docs/a.md': '' })
  await symlink('docs/a.md', at('link'))
  await symlink(folder, at('out'))
  const open = (target: string) => call('workspace_open_local_file', { path: target, preferred_app: 'Editor' })
  await open('link')
  // The bare word "workspace" names the root, hence the call with at() below.
  await open('workspace')
  expect(system.openPath.mock.calls).toEqual([[at('docs/a.md')], [at()]])
  // A refused path comes back as a value, while a failure of the system rejects, as the next check
  // shows.
  expect(await open('out')).toBe('路径必须位于已授权工作区内')
  // openPath reports failure by resolving to a text; the empty text means success.
  system.openPath.mockResolvedValue('No application')
  await expect(open('docs')).rejects.toThrow('No application')

  // The reset also drops the calls recorded so far, so the counts below cover only the reveals.
  system.openPath.mockReset().mockResolvedValue('')
  for (const target of ['docs', 'docs/a.md', 'gone.md']) await call('workspace_reveal_local_file', { path: target })
  expect(system.openPath.mock.calls).toEqual([[at('docs')]])
  // A missing file is still handed on, by the path that was asked for.
  expect(system.showInFolder.mock.calls).toEqual([[at('docs/a.md')], [at('gone.md')]])
  expect(await call('workspace_list_local_open_apps', { path: 'docs/a.md' })).toEqual([
    { id: 'default', label: '系统默认应用', mode: 'default', isDefault: true },
  ])
})

test('only web links leave the application', async () => {
  const { call, system } = await createWorkspaceRoom()
  const open = (url: string) => call('workspace_open_external_url', { url })
  // The scheme is compared in lower case, yet the address is passed on just as it was written.
  await open('HTTPS://example.com/a')
  // "example.com" has no scheme, so it doesn't parse as a URL and is refused like the others.
  for (const url of ['file:///etc/passwd', 'javascript:alert(1)', 'example.com']) {
    await expect(open(url), url).rejects.toThrow('仅支持 http 或 https 链接')
  }
  expect(system.openExternal.mock.calls).toEqual([['HTTPS://example.com/a']])
})

test('on macOS every application that opens a file is offered once', async () => {
  const { folder, at } = await createWorkspaceRoom()
  // An empty name still gives a usable path, ending in "Plain.app", from which the label is
  // expected below.
  const application = (name: string, bundleId = '', place = '/Applications') => ({
    name,
    bundleId,
    path: `${place}/${name || 'Plain'}.app`,
  })
  const textEditor = application('TextEdit', 'com.example.textedit')
  // Seven applications leave four methods after the default one: TextEdit is the default already,
  // "Code twice" repeats a bundle id, and Brave lies under "/Users/ada/.cache".
  const apps = [
    textEditor,
    application('Visual Studio Code', 'com.example.vsc'),
    application('Code twice', 'com.example.vsc'),
    application('Brave', '', '/Users/ada/.cache'),
    application('Safari'),
    application('TextEdit notes', 'com.example.notes'),
    application('', 'com.example.plain'),
  ]
  const run = vi.fn(async () => ({ stdout: JSON.stringify({ defaultApp: textEditor, apps }), stderr: '' }))
  const warn = vi.fn<Console['warn']>()
  const { listLocalOpenAppsFor, openWorkspaceTarget } = createWorkspaceOpenWith({
    paths: createWorkspacePaths({ runtimeEnv: { workspaceRoot: at(), userDataRoot: '' }, homeDirectory: folder }),
    shell: { openPath: async () => '', showInFolder: () => {} },
    execFileAsync: run,
    // Covers the three outcomes of an icon lookup: it fails, it finds one, or it gives null.
    async resolveApplicationIconDataUrl({ name }) {
      if (name === 'Safari') throw new Error('no icon')
      return name === 'TextEdit' ? 'data:icon' : null
    },
    logger: { warn },
    platform: 'darwin',
  })
  const methods = await listLocalOpenAppsFor('/ws/a.md')
  expect(methods[0]).toEqual({
    id: 'default',
    label: '系统默认应用（TextEdit）',
    mode: 'default',
    isDefault: true,
    iconDataUrl: 'data:icon',
  })
  // Safari has no bundle id, so its path serves as the id.
  expect(methods.slice(1).map(({ id, label, mode }) => [id, label, mode])).toEqual([
    ['app:com.example.vsc', 'Visual Studio Code', 'code'],
    ['app:/Applications/Safari.app', 'Safari', 'browser'],
    ['app:com.example.notes', 'TextEdit notes', 'text'],
    ['app:com.example.plain', 'Plain', 'default'],
  ])
  // Only Safari's lookup throws. A null icon is no reason to warn.
  expect(warn).toHaveBeenCalledOnce()

  await mkdir(at('docs'))
  const payload = authorizePayload({ path: 'docs', preferredApp: 'Editor' }, { id: 'notes', path: at() })
  await openWorkspaceTarget(payload)
  expect(run).toHaveBeenLastCalledWith('/usr/bin/open', ['-a', 'Editor', at('docs')], { timeoutMs: 10_000 })

  // When the query fails, the default method alone remains.
  run.mockRejectedValue(new Error('too slow'))
  expect(await listLocalOpenAppsFor(path.join('/ws', 'a.md'))).toHaveLength(1)
})
