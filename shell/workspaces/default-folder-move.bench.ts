/*
 * Times the merging move of a folder tree against the system's `mv`, then measures how long the
 * shell stands still while one very large folder is emptied. Both movers work on trees of the same
 * shape below one temporary root. A round moves the files there and back, so that the next one
 * finds them where the first began.
 */
import { execFile } from 'node:child_process'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import type { Measure } from '../../scripts/bench/harness.ts'
import { mapAtOnce } from '../disk/at-once.ts'
import { moveLegacyFolder } from '../disk/legacy-folder-merge.ts'
import { standstillOf } from '../workspace-files/measured-workspace.fixture.ts'
import { migrateDirectoryTreeMerging } from './default-folder-move.ts'

const FOLDERS = 100
const FILES_IN_EACH = 1000
const IN_ONE_FOLDER = 120_000

/** Files go to and fro between two trees whose folders stay, so that each has to be moved by itself. */
export default async function (measure: Measure) {
  const root = await mkdtemp(path.join(tmpdir(), 'quillstead-bench-'))
  const own = [path.join(root, 'own-a'), path.join(root, 'own-b')] as const
  const others = [path.join(root, 'mv-a'), path.join(root, 'mv-b')] as const
  // The second tree of a pair isn't filled, since both movers make the folders they need at the
  // target.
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
    limit: { ratio: 1 },
  })

  const large = [path.join(root, 'large-a'), path.join(root, 'large-b')] as const
  await fillFolder(large[0], IN_ONE_FOLDER)
  await measure({
    name: `Longest standstill of the shell while ${IN_ONE_FOLDER} files leave one folder`,
    rounds: 3,
    run: () =>
      standstillOf(async () => {
        await migrateDirectoryTreeMerging(...large)
        // The way back goes through the other mover, so one round holds both to the same limit.
        await moveLegacyFolder(large[1], large[0])
      }),
    limit: { longest: 50 },
  })
  await rm(root, { recursive: true })
}

async function fill(tree: string): Promise<void> {
  for (let folder = 0; folder < FOLDERS; folder += 1) await fillFolder(path.join(tree, `${folder}`), FILES_IN_EACH)
}

async function fillFolder(folder: string, count: number): Promise<void> {
  await mkdir(folder, { recursive: true })
  const files = Array.from({ length: count }, (_file, index) => path.join(folder, `${index}.md`))
  await mapAtOnce(files, 64, (file) => writeFile(file, ''))
}

async function moveByProgram(source: string, target: string): Promise<void> {
  // `-n` leaves a file alone whose name is taken at the target, as the merging move does.
  const script = `cd "$1"
    for folder in *; do mkdir -p "$2/$folder"; mv -n -t "$2/$folder" "$folder"/*; rmdir "$folder"; done`
  // The `sh` after the script becomes `$0`, so the two folders arrive as `$1` and `$2` and needn't
  // be quoted into the script.
  await promisify(execFile)('sh', ['-c', script, 'sh', source, target])
}
