import type { Turn } from '../../platform/test-model-provider/turns.ts'

/** A conversation that shows what the agent can do, in one language. */
export interface CaseScript {
  id: string
  title: string
  tags: readonly string[]
  /** The folder in which the agent works. */
  folder: string
  files: Readonly<Record<string, string>>
  request: string
  /** What the model does, one turn after the other. */
  turns: readonly Turn[]
  /** Shown above the title: one of the slides that the agent makes, or a drawing. */
  cover: { slide: number } | { drawing: string }
}

export type Language = 'en' | 'zh'

export type Say = <Value>(english: Value, chinese: Value) => Value

export const sayIn =
  (language: Language): Say =>
  (english, chinese) =>
    language === 'zh' ? chinese : english

/** "€1,234.50" or "¥1,234.50", without cents where there are none. */
export function money(say: Say, cents: number): string {
  const digits = cents % 100 === 0 ? 0 : 2
  const text = (cents / 100).toLocaleString('en-US', { minimumFractionDigits: digits, maximumFractionDigits: digits })
  return say('€', '¥') + text
}

export const sum = (numbers: readonly number[]): number => numbers.reduce((total, number) => total + number, 0)
