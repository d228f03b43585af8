export interface GrowthComparison {
  key: 'up' | 'down' | 'steady' | 'new'
  /** In per cent, without its sign. */
  value: number
}

/** How much more, or less, the agent has helped than in the days before. */
export function compareGrowth(current: number, previous: number): GrowthComparison {
  if (previous === 0) return { key: current === 0 ? 'steady' : 'new', value: 0 }
  const change = Math.round(((current - previous) * 100) / previous)
  return { key: change > 0 ? 'up' : change < 0 ? 'down' : 'steady', value: Math.abs(change) }
}

/** How high each day stands beside the best one. Also a day without any can be seen. */
export function barHeights(uses: readonly number[]): string[] {
  const most = Math.max(1, ...uses)
  return uses.map((count) => `${count === 0 ? 4 : Math.max(12, Math.round((count / most) * 100))}%`)
}
