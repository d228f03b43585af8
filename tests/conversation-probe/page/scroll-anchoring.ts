import { nextFrame } from './probe-run.ts'

export interface ScrollAnchoring {
  /** How far what was read has moved. */
  anchorErrorPx: number
  convergenceMs: number
  /** How far the view is from the end that it follows. */
  tailErrorPx: number
}

type Viewport = Pick<Element, 'scrollHeight' | 'clientHeight' | 'scrollTop'>

/** Whoever was this near to the end follows it. */
const FOLLOW_THRESHOLD_PX = 2
const TIME_LIMIT_MS = 1000

/** Watches the view after the conversation has changed, until it rests. */
export async function measureScrollAnchoring(
  viewport: Viewport,
  { distanceToTailBefore, scrollTopBefore }: { distanceToTailBefore: number; scrollTopBefore: number },
): Promise<ScrollAnchoring> {
  const start = performance.now()
  const elapsed = () => performance.now() - start
  if (distanceToTailBefore <= FOLLOW_THRESHOLD_PX) {
    while (distanceToTail(viewport) > FOLLOW_THRESHOLD_PX && elapsed() < TIME_LIMIT_MS) await nextFrame()
    return { anchorErrorPx: 0, convergenceMs: elapsed(), tailErrorPx: distanceToTail(viewport) }
  }
  for (let restingFrames = 0; restingFrames < 2 && elapsed() < TIME_LIMIT_MS;) {
    const { scrollTop } = viewport
    await nextFrame()
    restingFrames = Math.abs(viewport.scrollTop - scrollTop) < 0.5 ? restingFrames + 1 : 0
  }
  const anchorErrorPx = Math.abs(viewport.scrollTop - scrollTopBefore)
  return { anchorErrorPx, convergenceMs: elapsed(), tailErrorPx: 0 }
}

export function distanceToTail({ scrollHeight, clientHeight, scrollTop }: Viewport): number {
  return Math.max(0, scrollHeight - clientHeight - scrollTop)
}
