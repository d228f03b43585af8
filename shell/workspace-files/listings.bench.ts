/*
 * Times the listing, searching and watching of a large workspace beside `find`, `ls`, Node's own
 * watcher and `inotifywait`. The folders are filled step by step between the measurements, so
 * their order decides what each one sees. Afterwards the same operations run again to find out how
 * long they hold up the event loop. Both ways of watching that wait for an event or a count return
 * the time they took themselves, so that closing the watchers is left out of it.
 */
import { execFile, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { watch } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import type { Measure } from '../../scripts/bench/harness.ts'
import { mapAtOnce } from '../disk/at-once.ts'
import { createMeasuredWorkspace, standstillOf } from './measured-workspace.fixture.ts'
import { type WatchFolder, watchDirectoryTree } from './directory-watch.ts'

/**
 * 110 projects with 108 parts make 11,880 folders, and 8 files in each of those make 95,040 files.
 */
const PROJECTS = 110
const FOLDERS_IN_EACH = 108
const FILES_IN_EACH = 8
const PICTURES = 20_000
const DOWNLOADS = 100_000

/** A workspace with some 100,000 files in 12,000 folders, and two folders with very many. */
export default async function (measure: Measure) {
  await using workspace = await createMeasuredWorkspace()
  const { root, call } = workspace
  await fill(root)
  // Node ends a program whose output outgrows `maxBuffer`, which is 1 MiB by default; long
  // listings get 64 MiB.
  const program = (script: string) => promisify(execFile)('sh', ['-c', script], { cwd: root, maxBuffer: 2 ** 26 })

  const readTree = () => call('workspace_list_file_tree')
  await measure({
    name: 'The first 1,200 entries of the tree',
    rounds: 31,
    run: async () => void (await readTree()),
    peer: { name: 'find', run: async () => void (await program('find . -ls | head -1200')) },
    limit: { ratio: 1 },
  })
  // `pictures` comes before `project-0` by name, so from here on the tree begins with this folder.
  // The measurement above must run before it exists.
  await fillOneFolder(path.join(root, 'pictures'), PICTURES)
  await measure({
    name: `The same when they are the first by name of ${PICTURES} in one folder`,
    run: async () => void (await readTree()),
    peer: { name: 'ls', run: async () => void (await program('ls -la pictures | head -1200')) },
    limit: { ratio: 1 },
  })

  // File 3 of project 42 lies in each of that project's 108 parts, so there are 108 matches.
  const search = () => call('workspace_search_files', { query: 'notes-3-42.md' })
  await measure({
    name: 'A name searched in 12,000 folders',
    rounds: 7,
    run: async () => void (await search()),
    peer: { name: 'find', run: async () => void (await program("find . -iname '*notes-3-42.md*'")) },
    limit: { ratio: 1 },
  })
  const list = () => call('workspace_list_directory', { path: 'pictures' })
  await measure({
    name: `A folder with ${PICTURES} files listed`,
    rounds: 7,
    run: async () => void (await list()),
    peer: { name: 'ls', run: async () => void (await program('ls -la pictures')) },
    limit: { ratio: 1 },
  })
  await measure({
    name: 'Watching every folder',
    rounds: 3,
    run: startOwnWatch,
    peer: {
      name: "Node's recursive watch",
      async run() {
        const start = performance.now()
        const watcher = watch(root, { recursive: true })
        // The clock stops as soon as `watch` returns; closing is not counted.
        const time = performance.now() - start
        watcher.close()
        // Closing takes effect later, and watches left over would burden the next round.
        await allReleased()
        return time
      },
    },
    limit: { ratio: 1 },
  })
  // `error` is set when the program could not be started, whatever its exit code would have been.
  if (spawnSync('inotifywait', ['--help']).error)
    console.log('Without inotifywait, watching is not measured beside it.')
  else {
    await measure({
      name: 'Watching every folder',
      rounds: 5,
      run: startOwnWatch,
      peer: { name: 'inotifywait', run: () => startWatchByProgram(root) },
      limit: { ratio: 1 },
    })
  }
  // Made only now, so that the measurements above run without these 100,000 files.
  await fillOneFolder(path.join(root, 'downloads'), DOWNLOADS)
  const listDownloads = () => call('workspace_list_directory', { path: 'downloads' })
  for (const [name, work] of Object.entries({ search, list, listDownloads, readTree, startOwnWatch })) {
    await measure({
      name: `Longest standstill of the shell: ${name}`,
      rounds: 5,
      run: () => standstillOf(work),
      limit: { longest: 50 },
    })
  }

  /** Until every folder has its watch. */
  async function startOwnWatch(): Promise<number> {
    const start = performance.now()
    // Counted as they come and go: asking Node for thousands of them would itself hold up the process.
    let watches = 0
    // Takes the place of Node's `watch` and counts on the way. `once` returns the watcher itself,
    // so the caller still gets what it expects.
    const watchFolder: WatchFolder = (...details) => {
      watches += 1
      return watch(...details).once('close', () => (watches -= 1))
    }
    const watcher = watchDirectoryTree(root, { onChange: () => {}, onError: () => {} }, { watchFolder })
    while (watches < PROJECTS * FOLDERS_IN_EACH) await sleep(5)
    const time = performance.now() - start
    watcher.close()
    // The next round starts its count from zero, so the watches of this one have to be gone first.
    while (watches > 0) await sleep(5)
    return time
  }
}

/**
 * Starts `inotifywait`, which reports on its error stream when it is ready, and stops it at that
 * report. If it ends before that, `time` is still NaN and an error is thrown.
 */
async function startWatchByProgram(root: string): Promise<number> {
  const start = performance.now()
  const watcher = spawn('inotifywait', ['--recursive', '--monitor', '--event', 'modify', root])
  // Listened for from the start, so that an early exit is not missed; it also rejects when the
  // program cannot be started.
  const ended = once(watcher, 'exit')
  let time = NaN
  watcher.stderr.on('data', (words) => {
    if (!String(words).includes('Watches established')) return
    time = performance.now() - start
    watcher.kill()
  })
  await ended
  if (Number.isNaN(time)) throw new Error('inotifywait has ended without watching')
  return time
}

/**
 * `FSEventWrap` is Node's name for the handle behind a watcher, listed for as long as one is
 * active.
 */
async function allReleased(): Promise<void> {
  while (process.getActiveResourcesInfo().includes('FSEventWrap')) await sleep(5)
}

async function fill(root: string): Promise<void> {
  for (let project = 0; project < PROJECTS; project += 1) {
    const parts = Array.from({ length: FOLDERS_IN_EACH }, (_, part) => `project-${project}/part-${part}`)
    await mapAtOnce(parts, 16, async (part) => {
      // Parts of one project are made at the same time. `recursive` makes the project's folder for
      // whichever comes first and lets the others find it there.
      await mkdir(path.join(root, part), { recursive: true })
      for (let file = 0; file < FILES_IN_EACH; file += 1) {
        await writeFile(path.join(root, part, `notes-${file}-${project}.md`), '')
      }
    })
  }
}

/**
 * Fails when the folder already exists, as `mkdir` is not recursive here.
 */
async function fillOneFolder(folder: string, files: number): Promise<void> {
  await mkdir(folder)
  const names = Array.from({ length: files }, (_, index) => path.join(folder, `IMG ${index}.jpg`))
  await mapAtOnce(names, 64, (name) => writeFile(name, ''))
}
