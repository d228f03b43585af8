/*
 * Measures how long an installation blocks the event loop, not how long it takes. A candidate of
 * about 200 MB is written once into a temporary package, and the rounds install it into separate
 * folders.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Measure } from '../../../scripts/bench/harness.ts'
import { smallExecutable } from './mach-o.fixture.ts'
import { installPackagedRuntimeCandidate } from './packaged-runtime-installer.ts'
import { canonicalRuntimeCandidateManifest } from './runtime-candidate-contract.ts'
import { manifestOf, writeCandidate } from './runtime-candidate.fixture.ts'

/** The first window opens while the device is being installed, so the installation must leave it room. */
export default async function (measure: Measure) {
  const root = await mkdtemp(path.join(tmpdir(), 'quillstead-bench-'))
  try {
    const packagedRoot = path.join(root, 'package')
    const folder = await writeCandidate(packagedRoot)
    // The inspection does not ask that segments cover the whole file, so filler behind the small
    // executable leaves it valid.
    const program = Buffer.concat([smallExecutable(), Buffer.alloc(200_000_000, 1)])
    await writeFile(path.join(folder, 'quillstead-agent-device'), program)
    await writeFile(path.join(folder, 'runtime-manifest.json'), canonicalRuntimeCandidateManifest(manifestOf(program)))
    let round = 0
    await measure({
      name: 'The longest that an installation of 200 MB keeps everything else waiting',
      rounds: 3,
      run() {
        // A new folder for each round, because a candidate that is already installed would not be
        // copied again.
        const installRoot = path.join(root, String(round++))
        return longestWait(() => installPackagedRuntimeCandidate({ packagedRoot, installRoot, arch: 'arm64' }))
      },
      limit: { longest: 50 },
    })
  } finally {
    await rm(root, { recursive: true })
  }
}

/**
 * A timer cannot fire while synchronous work holds the thread, so a long gap between two firings
 * shows a long block.
 */
async function longestWait(work: () => Promise<unknown>): Promise<number> {
  let longest = 0
  let last = performance.now()
  const timer = setInterval(() => {
    const now = performance.now()
    longest = Math.max(longest, now - last)
    last = now
  }, 1)
  await work()
  clearInterval(timer)
  return longest
}
