/*
 * Times saving, reading and asking for status through the workspace commands, with plain system
 * calls or programs doing similar work as peers. A last part measures how long the event loop
 * stands still while a large file is read and a large text saved. All of it runs in one temporary
 * workspace that is removed at the end. The saves share `version`, which is renewed from each
 * answer, so they have to run one after another.
 */
import { execFile } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { open, rename, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { promisify } from 'node:util'
import type { WorkspaceTextSaved } from '@quillstead/types/workspace-files'
import type { Measure } from '../../scripts/bench/harness.ts'
import { createMeasuredWorkspace, standstillOf } from './measured-workspace.fixture.ts'
import { versionOf } from './file-version.fixture.ts'

const TIMES = 100
/**
 * Eleven bytes 6000 times over make 66,000 bytes, a little more than 64 KiB.
 */
const TEXT = 'Quillstead\n'.repeat(6000)

export default async function (measure: Measure) {
  await using workspace = await createMeasuredWorkspace()
  const { root, call } = workspace
  const at = (name: string) => path.join(root, name)

  await writeFile(at('notes.md'), '')
  let version: object = await versionOf(at('notes.md'))
  const save = async (text: string) => {
    const answer = await call('workspace_write_local_text_file', { path: 'notes.md', text, ...version })
    const { fileIdentity, contentSha256 } = answer as WorkspaceTextSaved
    version = { expected_file_identity: fileIdentity, expected_content_sha256: contentSha256 }
  }
  await measure({
    name: `64 KiB saved ${TIMES} times, each time with a copy of what was there`,
    rounds: 21,
    async run() {
      // The number at the end makes each text differ from the one saved just before it.
      for (let time = 0; time < TIMES; time += 1) await save(`${TEXT}${time}`)
    },
    peer: {
      name: 'written, flushed and renamed',
      async run() {
        for (let time = 0; time < TIMES; time += 1) await replaceOnly(root, `${TEXT}${time}`)
      },
    },
    // Twice as much is written and flushed.
    limit: { ratio: 2 },
  })

  await writeFile(at('video'), randomBytes(32 * 2 ** 20))
  const read = () => call('workspace_read_local_file', { path: 'video', max_bytes: 32 * 2 ** 20 })
  await measure({
    name: '32 MiB read whole',
    rounds: 7,
    run: async () => void (await read()),
    peer: {
      name: 'sha256sum and base64',
      async run() {
        // The two programs run one after the other, and `-w 0` keeps base64 from breaking its
        // output into lines.
        await promisify(execFile)('sh', ['-c', 'sha256sum video; base64 -w 0 video > /dev/null'], { cwd: root })
      },
    },
    limit: { ratio: 1 },
  })

  await measure({
    name: '1000 files asked for their status, each time with a look at the catalog',
    rounds: 21,
    async run() {
      for (let time = 0; time < 1000; time += 1) await call('workspace_stat_local_file', { path: 'notes.md' })
    },
    peer: {
      name: 'plain stat',
      async run() {
        for (let time = 0; time < 1000; time += 1) await stat(at('notes.md'))
      },
    },
    // The same question to the disk, after one to the database.
    limit: { ratio: 2 },
  })

  // In one piece, as a page's text arrives: that of `repeat` is only put together when it is first read.
  const much = Buffer.alloc(24 * 2 ** 20, '会议纪要').toString()
  // Each character takes three bytes, so these 24 MiB are 8,388,608 characters, and none is cut at
  // the end.
  const saveMuch = () => save(much)
  for (const [name, work] of Object.entries({ read, saveMuch })) {
    await measure({
      name: `Longest standstill of the shell: ${name}`,
      rounds: 5,
      run: () => standstillOf(work),
      limit: { longest: 50 },
    })
  }
}

/**
 * The least that a lasting replacement takes. The content is flushed before the rename, so that
 * the name cannot come to stand for bytes that never reached the disk; the folder is flushed after
 * it, so that the new name itself lasts.
 */
async function replaceOnly(root: string, text: string): Promise<void> {
  const temporary = path.join(root, 'plain.tmp')
  const file = await open(temporary, 'w')
  await file.writeFile(text)
  await file.sync()
  await file.close()
  await rename(temporary, path.join(root, 'plain.md'))
  const folder = await open(root)
  await folder.sync()
  await folder.close()
}
