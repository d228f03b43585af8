import type { BrowserUseRect } from '@quillstead/types/device-surfaces'

/** In whole pixels, at least one wide and high. Null for what is no rectangle. */
export function normalizeComputerUseRect(value: unknown): BrowserUseRect | null {
  const { x, y, width, height } = (value ?? {}) as Record<string, unknown>
  if (![x, y, width, height].every((number) => typeof number === 'number' && Number.isFinite(number))) return null
  return {
    x: Math.round(x as number),
    y: Math.round(y as number),
    width: Math.max(1, Math.round(width as number)),
    height: Math.max(1, Math.round(height as number)),
  }
}

export function normalizeComputerUseUrl(value: unknown): string {
  const url = typeof value === 'string' ? value.trim() : ''
  return url || 'about:blank'
}

/** The middle of a box that the engine gives by its four corners. */
export function middleOf(quad: readonly number[]): { x: number; y: number } {
  const mean = (start: number) => (quad[start]! + quad[start + 2]! + quad[start + 4]! + quad[start + 6]!) / 4
  return { x: mean(0), y: mean(1) }
}
