/*
 * Turns untyped progress values from the runner into typed ones, or into nothing. Both parsers
 * swallow the schema's complaints, so a bad report is lost as a whole and never throws.
 */
import * as v from 'valibot'

/** How far the runner has come with a job. */
export type ExecutionProgress = v.InferOutput<typeof executionProgress>

/** How far it has come with drawing a presentation. */
export type PresentationProgress = v.InferOutput<typeof presentationProgress>

const EXECUTION_PHASES = [
  'accepted',
  'resolving',
  'downloading',
  'verifying',
  'installing',
  'initializing',
  'running',
  'collecting',
] as const
const PRESENTATION_PHASES = ['reading', 'layout', 'preview', 'writing'] as const
const MAX_PAGES = 80

/** Nothing for anything else. */
export function parseExecutionProgress(value: unknown): ExecutionProgress | undefined {
  const { success, output } = v.safeParse(executionProgress, value)
  return success ? output : undefined
}

/** Nothing for anything else. */
export function parsePresentationProgress(value: unknown): PresentationProgress | undefined {
  const { success, output } = v.safeParse(presentationProgress, value)
  return success ? output : undefined
}

/**
 * Whole numbers from 0 up. Fractions, and numbers too large to be exact, fail.
 */
const count = v.pipe(v.number(), v.safeInteger(), v.minValue(0))

/**
 * The defaults let either number stand alone: 10 bytes without a total pass as 10 <= Infinity,
 * while 12 of 10 fail.
 */
const executionProgress = v.pipe(
  v.object({
    phase: v.picklist(EXECUTION_PHASES),
    packageName: v.optional(v.pipe(v.string(), v.maxBytes(1000))),
    message: v.optional(v.pipe(v.string(), v.maxBytes(4000))),
    transferredBytes: v.optional(count),
    totalBytes: v.optional(count),
  }),
  v.check(({ transferredBytes = 0, totalBytes = Infinity }) => transferredBytes <= totalBytes),
)

/**
 * The first form is strict so that page counts can't slip past their check. Otherwise `layout`
 * with 5 of 3 pages would match it by its phase alone. Now it fails there and in the second form
 * too.
 */
const presentationProgress = v.union([
  v.strictObject({ phase: v.picklist(PRESENTATION_PHASES) }),
  v.pipe(
    v.object({
      phase: v.picklist(['layout', 'preview']),
      completedPages: count,
      totalPages: v.pipe(count, v.minValue(1), v.maxValue(MAX_PAGES)),
    }),
    v.check(({ completedPages, totalPages }) => completedPages <= totalPages),
  ),
])
