import { compactError } from '../environment/shared-helpers.ts'
import { logTimingEvent, stopwatch, type TimingLogger } from '../tracing/timing.ts'

export interface StartupPhaseDefinition<Context> {
  name: string
  /** Phases that must succeed first. */
  deps?: readonly string[]
  /** What pages show while the phase runs; the name unless given. */
  label?: string
  stage?: string
  /** 0 to 100, the same for start, success and failure. */
  progress?: number
  /** Its result becomes that of the phase. */
  run(context: Context): unknown
}

/** What the runner itself reads of the context that it hands to the phases. */
export interface StartupPhaseContext {
  emitStartupProgress?(stage: string, message: string, progress: number, ok: boolean, error?: string): void
  logger?: TimingLogger
  startupTraceId?: string
  /** Wraps the run of a phase for the diagnostics recorder; passes its result or failure on unchanged. */
  recordPhase?(phase: string, run: () => Promise<unknown>): Promise<unknown>
}

export interface StartupPhaseRunner {
  /**
   * Runs a phase after its dependencies. Callers of the same phase share one run; a success is kept for good, a
   * failure is forgotten, so that the next call tries again.
   */
  start(name: string): Promise<unknown>
  /** Starts everything at once. Answers the results in the order of the table, or fails with the first failure. */
  startAll(): Promise<unknown[]>
  phaseNames(): string[]
  phaseOrder(targets?: string | readonly string[]): string[]
  /** The result of a phase that has succeeded. */
  result(name: string): unknown
}

/** Refuses a malformed table before any phase runs. */
export function createStartupPhaseRunner<Context extends StartupPhaseContext>(
  definitions: readonly StartupPhaseDefinition<Context>[],
  context: Context,
): StartupPhaseRunner {
  const phases = readPhaseTable(definitions)
  const results = new Map<string, unknown>()
  const inFlight = new Map<string, Promise<unknown>>()

  async function start(name: string): Promise<unknown> {
    const phase = findPhase(phases, name)
    if (results.has(phase.name)) return results.get(phase.name)
    const running = inFlight.get(phase.name)
    if (running) return running
    // Entered before any code of the phase runs, and the only promise of this run: an unobserved second one would
    // end the application when the phase fails.
    const run = Promise.resolve(phase)
      .then(runAfterDependencies)
      .finally(() => inFlight.delete(phase.name))
    inFlight.set(phase.name, run)
    return run
  }

  async function runAfterDependencies(phase: StartupPhase<Context>): Promise<unknown> {
    for (const dependency of phase.deps) await start(dependency)
    const result = await runPhase(phase, context)
    results.set(phase.name, result)
    return result
  }

  return {
    start,
    startAll: () => Promise.all([...phases.keys()].map(start)),
    phaseNames: () => [...phases.keys()],
    phaseOrder: (targets) => dependencyOrder(phases, targets),
    result: (name) => results.get(name.trim()),
  }
}

/** The given phases, or all of them, after everything that they depend on. */
export function resolveStartupPhaseOrder<Context>(
  definitions: readonly StartupPhaseDefinition<Context>[],
  targets?: string | readonly string[],
): string[] {
  return dependencyOrder(readPhaseTable(definitions), targets)
}

/** Runs phases one after another, once, and stops at the first failure. */
export async function runStartupPhases<Context extends StartupPhaseContext>(
  definitions: readonly StartupPhaseDefinition<Context>[],
  context: Context,
  { targets }: { targets?: string | readonly string[] } = {},
): Promise<{ order: string[]; results: Map<string, unknown> }> {
  const phases = readPhaseTable(definitions)
  const order = dependencyOrder(phases, targets)
  const results = new Map<string, unknown>()
  for (const name of order) results.set(name, await runPhase(findPhase(phases, name), context))
  return { order, results }
}

type StartupPhase<Context> = Readonly<Required<StartupPhaseDefinition<Context>>>
type PhaseTable<Context> = ReadonlyMap<string, StartupPhase<Context>>

async function runPhase<Context extends StartupPhaseContext>(
  phase: StartupPhase<Context>,
  context: Context,
): Promise<unknown> {
  const { logger = {}, startupTraceId = null } = context
  const elapsed = stopwatch()
  const report = (outcome: string, error?: string) =>
    context.emitStartupProgress?.(phase.stage, phase.label + outcome, phase.progress, error === undefined, error)
  const run = async () => phase.run(context)

  report('...')
  logger.info?.('[startup:phase] start', { startupTraceId, phase: phase.name, deps: phase.deps })
  let result: unknown
  try {
    result = await (context.recordPhase ? context.recordPhase(phase.name, run) : run())
  } catch (error) {
    const elapsedMs = elapsed()
    const message = compactError(error)
    logTimingEvent(`startup.phase.${phase.name}`, elapsedMs, { phase: phase.name, failed: true }, logger)
    logger.warn?.('[startup:phase] failed', { startupTraceId, phase: phase.name, elapsedMs, error: message })
    report(' 失败', message)
    throw error
  }
  const elapsedMs = elapsed()
  logTimingEvent(`startup.phase.${phase.name}`, elapsedMs, { phase: phase.name }, logger)
  logger.info?.('[startup:phase] done', { startupTraceId, phase: phase.name, elapsedMs })
  report(' 已完成')
  return result
}

function readPhaseTable<Context>(definitions: readonly StartupPhaseDefinition<Context>[]): PhaseTable<Context> {
  const phases = new Map<string, StartupPhase<Context>>()
  for (const phase of definitions.map(readPhase)) {
    if (phases.has(phase.name)) throw new Error(`Duplicate Quillstead startup phase: ${phase.name}`)
    phases.set(phase.name, phase)
  }
  for (const { name, deps } of phases.values()) {
    const unknown = deps.find((dependency) => !phases.has(dependency))
    if (unknown) throw new Error(`Quillstead startup phase "${name}" depends on unknown phase "${unknown}"`)
  }
  dependencyOrder(phases)
  return phases
}

function readPhase<Context>(definition: StartupPhaseDefinition<Context>): StartupPhase<Context> {
  const name = nonEmpty(definition.name, 'phase name')
  const deps = (definition.deps ?? []).map((dependency) => nonEmpty(dependency, `${name} dependency`))
  if (typeof definition.run !== 'function') throw new Error(`Quillstead startup phase "${name}" requires run(ctx)`)
  const progress = Number(definition.progress)
  return Object.freeze({
    name,
    deps: Object.freeze(deps),
    label: definition.label || name,
    stage: definition.stage || 'sandbox_init',
    progress: Number.isFinite(progress) ? progress : 5,
    run: definition.run,
  })
}

function dependencyOrder<Context>(
  phases: PhaseTable<Context>,
  targets: string | readonly string[] = [...phases.keys()],
): string[] {
  const placed = new Set<string>()
  const path: string[] = []

  function visit(name: string): void {
    const phase = findPhase(phases, name)
    if (placed.has(phase.name)) return
    const seenAt = path.indexOf(phase.name)
    if (seenAt >= 0) {
      const cycle = [...path.slice(seenAt), phase.name].join(' -> ')
      throw new Error(`Quillstead startup phase cycle detected: ${cycle}`)
    }
    path.push(phase.name)
    phase.deps.forEach(visit)
    path.pop()
    placed.add(phase.name)
  }

  for (const target of typeof targets === 'string' ? [targets] : targets) visit(target)
  return [...placed]
}

function findPhase<Context>(phases: PhaseTable<Context>, name: string): StartupPhase<Context> {
  const phase = phases.get(nonEmpty(name, 'phase name'))
  if (!phase) throw new Error(`Unknown Quillstead startup phase: ${name.trim()}`)
  return phase
}

function nonEmpty(value: string, what: string): string {
  const trimmed = value.trim()
  if (!trimmed) throw new Error(`Quillstead startup requires a non-empty ${what}`)
  return trimmed
}
