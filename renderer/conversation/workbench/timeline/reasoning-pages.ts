export interface ReasoningSegment {
  readonly id: string
  readonly content: string
  readonly finished: boolean
}

export interface ReasoningPage {
  readonly start: number
  readonly end: number
  readonly visible: readonly ReasoningSegment[]
  /** Another one as soon as the visible text is another one. */
  readonly contentVersion: string
}

export const REASONING_PAGE_SIZE = 20

/** The last page, unless another one was chosen. */
export function reasoningPageOf(segments: readonly ReasoningSegment[], chosenStart?: number): ReasoningPage {
  const start = chosenStart ?? pageStartOf(segments.length - 1)
  const visible = segments.slice(start, start + REASONING_PAGE_SIZE)
  return {
    start,
    end: start + visible.length,
    visible,
    contentVersion: visible.map(({ content }) => content).join('\n'),
  }
}

function pageStartOf(index: number): number {
  return Math.max(0, Math.floor(index / REASONING_PAGE_SIZE) * REASONING_PAGE_SIZE)
}
