import { execFile } from 'node:child_process'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import type { Measure } from '../../scripts/bench/harness.ts'
import { migrateDirectoryTreeMerging } from './default-folder-move.ts'

const FOLDERS = 100
const FILES_IN_EACH = 1000

/** Files go to and fro between two trees whose folders stay, so that each has to be moved by itself. */
export default async function (measure: Measure) {
  const root = await mkdtemp(path.join(tmpdir(), 'quillstead-bench-'))
  const own = [path.join(root, 'own-a'), path.join(root, 'own-b')] as const
  const others = [path.join(root, 'mv-a'), path.join(root, 'mv-b')] as const
  for (const tree of [own[0], others[0]]) await fill(tree)

  await measure({
    name: `${FOLDERS * FILES_IN_EACH} files merged into another folder`,
    rounds: 3,
    async run() {
      await migrateDirectoryTreeMerging(...own)
      await migrateDirectoryTreeMerging(own[1], own[0])
    },
    peer: {
      name: 'mv',
      async run() {
        await moveByProgram(...others)
        await moveByProgram(others[1], others[0])
      },
    },
    // Against other programs that use the folder the move takes two steps for each file.
    limit: { ratio: 2 },
  })
  await rm(root, { recursive: true })
}

async function fill(tree: string): Promise<void> {
  for (let folder = 0; folder < FOLDERS; folder += 1) {
    await mkdir(path.join(tree, `${folder}`), { recursive: true })
    const files = Array.from({ length: FILES_IN_EACH }, (_file, index) => path.join(tree, `${folder}`, `${index}.md`))
    await Promise.all(files.map((file) => writeFile(file, '')))
  }
}

async function moveByProgram(source: string, target: string): Promise<void> {
  const script = `cd "$1"
    for folder in *; do mkdir -p "$2/$folder"; mv -n -t "$2/$folder" "$folder"/*; rmdir "$folder"; done`
  await promisify(execFile)('sh', ['-c', script, 'sh', source, target])
}
