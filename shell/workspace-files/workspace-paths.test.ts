/*
 * Checks the confinement of paths in two stages. The first group works on text alone, with
 * workspaces that needn't exist, and covers how payload paths resolve and when old default places
 * are rewritten. The second builds a workspace in a temporary folder before each test, with one
 * link leading out and one staying inside, and checks real paths and opened files, also while a
 * link is being swapped in.
 */
import { mkdir, mkdtemp, realpath, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { execFileSync } from 'node:child_process'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { openConfinedFile } from './confined-file.ts'
import {
  assertRealPathInsideWorkspace,
  authorizePayload,
  createWorkspacePaths,
  isWorkspaceFilePayloadError,
} from './workspace-paths.ts'

const paths = createWorkspacePaths({
  runtimeEnv: { workspaceRoot: '/home/ada/Quillstead/current', userDataRoot: '/data' },
  homeDirectory: '/home/ada',
})

describe('a path in a payload', () => {
  // Paths are taken literally: "%2e%2e" isn't decoded and the blanks around " a.md " stay part of
  // the name. "/ws2" shares its first letters with "/ws" but is a different folder, so it is
  // refused.
  test.each([
    ['docs/../a.md', '/ws/a.md'],
    ['/ws', '/ws'],
    [' a.md ', '/ws/ a.md '],
    ['%2e%2e/a.md', '/ws/%2e%2e/a.md'],
    ['..', null],
    ['docs/../../ws2/a.md', null],
    ['/ws2/a.md', null],
    ['/WS/a.md', null],
    ['/etc/passwd', null],
  ])('%j is %j', (raw, resolved) => {
    // authorizePayload overwrites the workspace_root "/" of the payload, so a page can't widen its
    // workspace to the whole disk.
    const payload = authorizePayload({ path: raw, workspace_root: '/' }, { id: 'notes', path: '/ws' })
    // No row sets file_path, so the lookup goes on to path.
    const resolve = () => paths.resolveScopedWorkspacePath(payload, 'file_path', 'path')
    if (resolved === null) expect(resolve).toThrow('路径必须位于已授权工作区内')
    else expect(resolve()).toBe(resolved)
  })

  test('follows the default workspace from its earlier places, but never out of a registered one', () => {
    const current = '/home/ada/Quillstead/current'
    for (const legacy of ['/data/workspace', '/home/ada/Quillstead/workspace']) {
      expect(paths.resolveWorkspaceDir(legacy)).toBe(current)
      // The old path lies outside the current root, so it is rewritten and ends up inside.
      const byDefault = authorizePayload({ path: `${legacy}/a.md` }, { id: 'workspace-default', path: current })
      expect(paths.resolveScopedWorkspacePath(byDefault, 'path')).toBe(`${current}/a.md`)
      // Here the old place is itself the registered root. The path lies inside it and is left as
      // it is.
      const registered = authorizePayload({ path: 'a.md' }, { id: 'previous', path: legacy })
      expect(paths.workspaceRootOf(registered)).toBe(legacy)
      expect(paths.resolveScopedWorkspacePath(registered, 'path')).toBe(`${legacy}/a.md`)
    }
    // Only the folder itself and what lies in it is rewritten, not a sibling whose name begins
    // alike.
    expect(paths.resolveWorkspaceDir('/data/workspace (previous)')).toBe('/data/workspace (previous)')
    // Without authorization the payload's own field counts, and "workspace" names the default
    // root.
    const named = { workspace_root: 'workspace', path: 'a.md' }
    expect(paths.resolveScopedWorkspacePath(named, 'path')).toBe(`${current}/a.md`)
  })
})

describe('on the disk', () => {
  let folder = ''
  const at = (...names: string[]) => path.join(folder, ...names)

  beforeEach(async () => {
    // The temporary folder may itself be reached through a link, as on macOS. Without realpath,
    // the real paths compared below would differ from at().
    folder = await realpath(await mkdtemp(path.join(tmpdir(), 'paths-')))
    await mkdir(at('ws/docs'), { recursive: true })
    await mkdir(at('outside'))
    await writeFile(at('outside/secret'), 'secret')
    await writeFile(at('ws/docs/a.md'), 'a')
    await symlink(at('outside'), at('ws/out'))
    await symlink('docs', at('ws/in'))
  })

  afterEach(() => rm(folder, { recursive: true }))

  // Each row holds a path, the result for existing targets only, and the result with allowMissing.
  // "ws/out/new/deeper.md" shows the difference: nothing exists there, but the nearest existing
  // folder above it is the link that leads outside.
  test.each([
    ['ws/in/a.md', 'ws/docs/a.md', 'ws/docs/a.md'],
    ['ws/new.md', '', ''],
    ['ws/out/secret', 'refused', 'refused'],
    ['ws/out/new.md', '', 'refused'],
    ['ws/out/new/deeper.md', '', 'refused'],
    ['ws2', '', 'refused'],
  ])('%s is told apart from what links reach', async (name, existing, creatable) => {
    const test = async (allowMissing: boolean) => {
      try {
        const real = await assertRealPathInsideWorkspace(at(name), at('ws'), { allowMissing })
        // An empty result stays empty, as path.relative would turn it into some other path.
        return real && path.relative(folder, real)
      } catch (error) {
        return isWorkspaceFilePayloadError(error) ? 'refused' : error
      }
    }
    expect([await test(false), await test(true)]).toEqual([existing, creatable])
  })

  test('a file is read only when what was opened lies in the workspace', async () => {
    await using file = await openConfinedFile(at('ws/in/a.md'), at('ws'))
    expect([await file.handle.readFile('utf8'), file.realPath]).toEqual(['a', at('ws/docs/a.md')])
    await expect(openConfinedFile(at('ws/out/secret'), at('ws'))).rejects.toSatisfy(isWorkspaceFilePayloadError)
    // Reading from a pipe without a writer could wait forever, so it has to be refused as no file.
    execFileSync('mkfifo', [at('ws/pipe')])
    for (const name of ['ws/pipe', 'ws/docs']) {
      await expect(openConfinedFile(at(name), at('ws')), name).rejects.toMatchObject({ code: 'NOT_A_FILE' })
    }
  })

  test('a link swapped in between test and use gives nothing away', async () => {
    await mkdir(at('ws/swapped'))
    await writeFile(at('ws/swapped/secret'), 'harmless')
    await symlink(at('outside'), at('link'))
    let isSwapping = true
    // Runs alongside the reads. Each round moves the real folder away, puts the link in its place
    // and then restores both, so the name leads inside, leads outside or is missing for a moment.
    const swapping = (async () => {
      while (isSwapping) {
        await rename(at('ws/swapped'), at('folder'))
        await rename(at('link'), at('ws/swapped'))
        await rename(at('ws/swapped'), at('link'))
        await rename(at('folder'), at('ws/swapped'))
      }
    })()
    const seen = new Set<string>()
    // Runs at least 500 attempts, and on until both a successful read and a refusal were seen.
    // Otherwise the test could pass without having met the swap.
    for (let attempt = 0; attempt < 500 || !seen.has('harmless') || !seen.has('refused'); attempt += 1) {
      try {
        await using file = await openConfinedFile(at('ws/swapped/secret'), at('ws'))
        seen.add(await file.handle.readFile('utf8'))
      } catch (error) {
        // Other failures, as when the name is missing between two renames, count as "absent".
        seen.add(isWorkspaceFilePayloadError(error) ? 'refused' : 'absent')
      }
    }
    isSwapping = false
    // Waits for the last round, so that no rename runs into the clean-up after the test.
    await swapping
    expect(seen.has('secret')).toBe(false)
  })
})
