/*
 * Finds the benchmark files, keeps those whose path contains one of the given words, bundles them
 * for Node and runs them one after another. Each file's default export gets a function that
 * measures a benchmark, prints its report and notes it if a limit is missed. Missed limits and
 * failures are collected, listed at the end and make the process exit with 1.
 */
import { globSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { measure, type Measure } from './bench/harness.ts'
import { bundleForNode } from './build/node-bundle.ts'
import { prepareBuild } from './setup/build.mjs'
import { prepareEngine } from './setup/engine.mjs'
import { ROOT } from './setup/own-node.mjs'

const BUNDLES = path.join(ROOT, 'node_modules/.cache/bench')

// Words behind the command choose benchmarks by their path.
const words = process.argv.slice(2)
const patterns = ['shell', 'renderer', 'packages', 'platform', 'tests'].map((folder) => `${folder}/**/*.bench.ts`)
const files = globSync(patterns, { cwd: ROOT, exclude: ['**/node_modules'] })
/**
 * Any one word is enough, and the sorted order fixes the order of the runs.
 */
const chosen = files.filter((file) => words.length === 0 || words.some((word) => file.includes(word))).sort()
if (chosen.length === 0) throw new Error(`No benchmark has ${words.join(' or ')} in its path`)

// Nothing that a benchmark starts shall go on without it.
process.env.QUILLSTEAD_AGENT_DEVICE_LINGER_MS = '0'

await prepareEngine()
await prepareBuild()
// Measured as it ships: bundled.
const inputs = Object.fromEntries(chosen.map((file) => [file.replaceAll(/\W+/g, '-'), path.join(ROOT, file)]))
await bundleForNode(inputs, BUNDLES)
const missed: string[] = []
for (const [index, name] of Object.keys(inputs).entries()) {
  try {
    const module = (await import(pathToFileURL(path.join(BUNDLES, `${name}.js`)).href)) as BenchmarkFile
    await module.default(async (benchmark) => {
      const { report, withinLimits } = await measure(benchmark)
      console.log(report)
      if (!withinLimits) missed.push(report)
    })
  } catch (error) {
    console.error(error)
    // A benchmark that throws counts as missed, and the ones after it still run.
    missed.push(`${chosen[index]} has failed: ${error instanceof Error ? error.message : String(error)}`)
  }
}
if (missed.length > 0) {
  // exitCode lets the list below be printed before Node ends.
  process.exitCode = 1
  console.log(['', 'What missed its limit:', ...missed].join('\n'))
} else {
  console.log('\nEverything is within its limits.')
}

interface BenchmarkFile {
  default: (measure: Measure) => Promise<void>
}
