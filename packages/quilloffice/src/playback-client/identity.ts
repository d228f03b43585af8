/** Which playback a request is for. */
export interface PlaybackBinding {
  session: unknown
  revision: unknown
  generation: unknown
}

/** A time as a fraction. The ticks have up to 64 bits, and are a text when they are too many for a number. */
export interface PlaybackInstant {
  ticks: number | string
  timescale: number | string
}

/** A value of which anything may be missing, as what comes from outside. */
export type Unproven<Value> = Value extends object ? { [Key in keyof Value]?: Unproven<Value[Key]> } | null : Value

export function sameBinding(a: Unproven<PlaybackBinding> | undefined, b: PlaybackBinding): boolean {
  return Boolean(a) && a!.session === b.session && a!.revision === b.revision && a!.generation === b.generation
}

/** Exactly, so never by way of fractions of a number. */
export function sameTime(a: Unproven<PlaybackInstant> | undefined, b: PlaybackInstant): boolean {
  const parts = [a?.ticks, b.timescale, b.ticks, a?.timescale]
  if (!parts.every(isWhole)) return false
  const [ticks, otherScale, otherTicks, scale] = parts.map(BigInt) as [bigint, bigint, bigint, bigint]
  return ticks * otherScale === otherTicks * scale
}

function isWhole(value: unknown): value is number | string {
  return Number.isInteger(value) || (typeof value === 'string' && /^-?\d+$/.test(value))
}
