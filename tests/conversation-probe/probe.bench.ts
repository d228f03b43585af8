/*
 * Builds the probe pages, then starts the application several times in each of two modes and reads
 * the measurements it prints. The starts come first. What the harness then calls as a run merely
 * hands out a number that was already taken, to be held against a limit of six frames.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Measure } from '../../scripts/bench/harness.ts'
import { ROOT } from '../../scripts/setup/own-node.mjs'
import { openVirtualDisplay } from '../window-host/virtual-display.ts'

/**
 * The brace belongs to the marker, so only a line that goes on with an object is found. The parser
 * needs it back, hence the slice from one character before the marker's end.
 */
const EVIDENCE = '[quillstead-conversation-renderer-performance] {'
/** Whoever types, or reads an answer that grows, must not wait any longer. */
const SIX_FRAMES_MS = (6 * 1000) / 60
const ROUNDS = 3

interface RendererSample {
  benchmark: { metrics: Record<string, number> }
  streamFrames: { p95Ms: number }
}

interface WorkbenchSample {
  composerInput: { p95Ms: number }
  stream: { paintedP95Ms: number }
}

/** Long conversations in the built application, as it measures itself. */
export default async function (measure: Measure) {
  // Left out of the bundle, since it builds a page.
  const builder = pathToFileURL(path.join(ROOT, 'tests/conversation-probe/build-pages.ts')).href
  const { buildProbePages } = (await import(builder)) as typeof import('./build-pages.ts')
  await buildProbePages(ROOT)
  using open = new DisposableStack()
  // The display is closed when this function is left, also by an error, because the stack is
  // disposed then.
  const DISPLAY = (await openVirtualDisplay((close) => open.defer(close))) ?? ''
  const env = { ...process.env, DISPLAY, WAYLAND_DISPLAY: '' }

  /** Each run answers both questions, so that the application starts once a round. */
  async function report<Sample>(mode: string, metrics: Record<string, (sample: Sample) => number>, longest: number) {
    const samples: Sample[] = []
    // Makes one run more than ROUNDS: lengths 0 to 3 pass, which gives four samples.
    while (samples.length <= ROUNDS) samples.push(await measureItself<Sample>(mode, env))
    for (const [name, metricOf] of Object.entries(metrics)) {
      const values = samples.map(metricOf)
      // Each metric has its own list and takes from its front, so two metrics can share the same
      // runs.
      await measure({ name, rounds: ROUNDS, run: () => values.shift()!, limit: { longest } })
    }
    return samples.at(-1)!
  }

  await report<WorkbenchSample>(
    'workbench',
    {
      'A typed text in a conversation of 400 messages, p95': (sample) => sample.composerInput.p95Ms,
      'A new piece of an answer there, p95': (sample) => sample.stream.paintedP95Ms,
    },
    SIX_FRAMES_MS,
  )
  const { benchmark } = await report<RendererSample>(
    'renderer',
    { 'A new piece of an answer among 10,000 messages, p95': (sample) => sample.streamFrames.p95Ms },
    SIX_FRAMES_MS,
  )
  for (const [name, value] of Object.entries(benchmark.metrics))
    console.log(`  ${name}: ${Math.round(value * 100) / 100}`)
}

/** Starts the application as a measurement, which ends by itself. */
async function measureItself<Sample>(mode: string, env: NodeJS.ProcessEnv): Promise<Sample> {
  // A new folder for each start, so no run meets what an earlier one has stored.
  const folder = await mkdtemp(path.join(tmpdir(), 'quillstead-probe-'))
  const shell = spawn(process.execPath, [path.join(ROOT, 'dist/shell/main.js')], {
    env: {
      ...env,
      QUILLSTEAD_USER_DATA_DIR: folder,
      QUILLSTEAD_CONVERSATION_PERFORMANCE_PROBE: '1',
      QUILLSTEAD_CONVERSATION_PROBE_MODE: mode,
    },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let output = ''
  for (const stream of [shell.stdout, shell.stderr]) {
    stream.setEncoding('utf8').on('data', (text: string) => (output += text))
  }
  // The close event comes after both output streams have ended, unlike exit, so the output is
  // complete when it is searched.
  const [code] = await once(shell, 'close')
  // Removed before the result is judged, so a failed measurement leaves no folder behind either.
  await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
  const evidence = output.split('\n').find((line) => line.startsWith(EVIDENCE))
  if (code !== 0 || !evidence) throw new Error(`The ${mode} page has measured nothing:\n${output}`)
  return JSON.parse(evidence.slice(EVIDENCE.length - 1)) as Sample
}
