/** FAT and some network folders give no file a second name. A kill is played there: from one step on, nothing works. */
import { mkdirSync, mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { migrateLegacyTavelNamespace } from './quillstead-namespace-migration.ts'

const disk = vi.hoisted(() => ({ stepsLeft: Infinity }))
vi.mock('node:fs/promises', async (original) => {
  const fs = await original<typeof import('node:fs/promises')>()
  const changing = ['open', 'copyFile', 'mkdir', 'rename', 'rmdir', 'symlink', 'unlink'] as const
  const counted = changing.map((name) => {
    const change = fs[name] as (...details: unknown[]) => Promise<unknown>
    const countedChange = async (...details: unknown[]) => {
      if (disk.stepsLeft-- <= 0) throw new Error('killed')
      return change(...details)
    }
    return [name, countedChange]
  })
  const link = async () => {
    throw Object.assign(new Error('no hard links'), { code: 'EPERM' })
  }
  return { ...fs, ...Object.fromEntries(counted), link }
})

const EARLIER = { 'tavel-state.db': 'settings', 'tavel-state.db-wal': 'more settings', 'profile/cookies': 'cookies' }

test('killed at any step where no hard links exist, the move of earlier data loses nothing', async () => {
  let hasEnded = false
  for (let steps = 0; !hasEnded; steps += 1) {
    const root = mkdtempSync(path.join(tmpdir(), 'without-links-'))
    onTestFinished(() => rmSync(root, { recursive: true }))
    write(path.join(root, 'old'), EARLIER)
    write(path.join(root, 'new'), { 'profile/own': 'own' })

    hasEnded = await migrate(root, steps).then(
      () => true,
      () => false,
    )
    await migrate(root, Infinity)
    const { 'quillstead-namespace-migration-v1.json': receipt = '', ...files } = read(path.join(root, 'new'))
    expect(files, `${steps} steps`).toEqual({
      'quillstead-state.db': 'settings',
      'quillstead-state.db-wal': 'more settings',
      'profile/cookies': 'cookies',
      'profile/own': 'own',
    })
    expect(JSON.parse(receipt).conflicts).toEqual([])
  }
})

function migrate(root: string, steps: number): Promise<unknown> {
  disk.stepsLeft = steps
  const runtimeEnv = { userDataRoot: path.join(root, 'new'), legacyUserDataRoots: [path.join(root, 'old')] }
  return migrateLegacyTavelNamespace({ runtimeEnv, logger: { info() {}, warn() {} } })
}

function write(folder: string, files: Record<string, string>): void {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(folder, name)), { recursive: true })
    writeFileSync(path.join(folder, name), content)
  }
}

/** Without what a killed copy leaves behind. */
function read(folder: string): Record<string, string> {
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true })
  const files = entries.filter((entry) => entry.isFile() && !entry.name.endsWith('.tmp'))
  const paths = files.map((entry) => path.join(entry.parentPath, entry.name))
  return Object.fromEntries(paths.map((file) => [path.relative(folder, file), readFileSync(file, 'utf8')]))
}
