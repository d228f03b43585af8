import { mkdirSync, mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { loadVaultKey } from '../agent-device/src/vault/vault-key.ts'
import { loadGrantKey } from '../cloud/grant-key.ts'
import { createSecureStorage } from '../window-host/services/secure-storage.ts'
import { replaceFile } from './durable-files.ts'
import { createMovingThreads, moveFiles } from '../../shell/disk/move-files.ts'

const onFlush = vi.hoisted(() => vi.fn<(kind: 'file' | 'folder') => void>())
vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>()
  const fsync = (...details: Parameters<typeof fs.fsync>) => {
    onFlush(fs.fstatSync(details[0]).isDirectory() ? 'folder' : 'file')
    fs.fsync(...details)
  }
  const fsyncSync = (descriptor: number) => {
    onFlush(fs.fstatSync(descriptor).isDirectory() ? 'folder' : 'file')
    fs.fsyncSync(descriptor)
  }
  return { ...fs, fsync, fsyncSync }
})

describe.skipIf(process.platform === 'win32')('against a power cut', () => {
  test('a new file is flushed before it has the name, and its folder only after that', async () => {
    const file = path.join(newFolder(), 'notes.md')
    writeFileSync(file, 'old')
    const flushed: string[][] = []
    onFlush.mockImplementation((kind) => void flushed.push([kind, readFileSync(file, 'utf8')]))

    await replaceFile(file, 'new', { beforeReplace: () => sleep(50) })
    expect(flushed).toEqual([
      ['file', 'old'],
      ['folder', 'new'],
    ])
  })

  test.each([
    [
      'stored secrets',
      (file: string) => createSecureStorage({ keyFile: () => file, keyring, log() {} }).encryptString(''),
    ],
    ['grants', (file: string) => loadGrantKey(path.dirname(file))],
    ['the vault', (file: string) => loadVaultKey(file)],
  ])('a new key of %s is flushed with its name before anything is sealed with it', (_what, makeKey) => {
    const file = path.join(newFolder(), 'grants.key')
    const flushed: unknown[] = []
    onFlush.mockImplementation((kind) => void flushed.push([kind, readdirSync(path.dirname(file))]))

    makeKey(file)
    expect(flushed).toContainEqual(['folder', ['grants.key']])
  })

  test.each([3, 300])('the new names of %i files are flushed before the old ones go', async (count) => {
    const folder = newFolder()
    const [source, target] = [path.join(folder, 'old'), path.join(folder, 'new')]
    for (const each of [source, target]) mkdirSync(each)
    for (let index = 0; index < count; index += 1) writeFileSync(path.join(source, `${index}`), '')
    const flushed: number[][] = []
    onFlush.mockImplementation(() => void flushed.push([readdirSync(source).length, readdirSync(target).length]))

    await moveFiles(source, target, readdirSync(source), createMovingThreads())
    expect(flushed).toEqual([
      [count, count],
      [0, count],
    ])
  })
})

const keyring = { keep: (key: string) => key, recall: (key: string) => key }

function newFolder(): string {
  const folder = mkdtempSync(path.join(tmpdir(), 'flush-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  return folder
}
