/** The first that reads as a number. Null, "" and false count as missing; a blank text is 0. */
export function firstNumber(...candidates: unknown[]): number | undefined {
  return firstNumeric(...candidates.filter((value) => value !== null && value !== ''))
}

/** The first that reads as a number, where null, "" and false are 0. */
export function firstNumeric(...candidates: unknown[]): number | undefined {
  return candidates.map(numberOf).find(Number.isFinite)
}

export function nonNegativeInteger(value: unknown): number | undefined {
  return Number.isSafeInteger(value) && (value as number) >= 0 ? (value as number) : undefined
}

export function isPositiveInteger(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) > 0
}

/** A price or the like, which may come as digits. */
export function decimalAmount(value: unknown): number | undefined {
  const isWritten = typeof value === 'string' && /^\d+(\.\d+)?$/.test(value.trim())
  const amount = typeof value === 'number' || isWritten ? Number(value) : NaN
  return Number.isFinite(amount) && amount >= 0 ? amount : undefined
}

export function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value)
}

export function isProbability(value: unknown): value is number {
  return isFiniteNumber(value) && value >= 0 && value <= 1
}

/** Objects aren't asked: a list converts all that lies in it, however deep. */
function numberOf(value: unknown): number {
  return value === undefined || (typeof value === 'object' && value !== null) ? NaN : Number(value)
}
