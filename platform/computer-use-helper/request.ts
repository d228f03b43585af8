/** What the shell asks: the parameters may come in camelCase or snake_case. */
export interface HelperRequest {
  method: string
  /** Without the blanks around it. */
  text(name: string): string
  /** As it stands. */
  exactText(name: string): string
  number(name: string): number | null
  point(name: string): { x: number; y: number } | null
}

export function parseRequest(line: string): HelperRequest {
  const { method, payload } = recordOf(JSON.parse(line))
  if (typeof method !== 'string') throw new Error('The request names no method')
  const whole = recordOf(payload)
  const parameters = whole.request ? recordOf(whole.request) : whole
  const value = (name: string) => parameters[name] ?? parameters[toSnakeCase(name)]
  return {
    method,
    text: (name) => textOf(value(name)).trim(),
    exactText: (name) => textOf(value(name)),
    number: (name) => numberOf(value(name)),
    point(name) {
      const found = recordOf(value(name))
      const [x, y] = [numberOf(found.x), numberOf(found.y)]
      return x === null || y === null ? null : { x, y }
    },
  }
}

/** The same record with each name of several words in both forms. */
export function inBothForms(fields: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(fields).flatMap(([name, value]) => [
      [name, value],
      [toSnakeCase(name), value],
    ]),
  )
}

const toSnakeCase = (name: string) => name.replaceAll(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)

function recordOf(value: unknown): Record<string, unknown> {
  return value && typeof value === 'object' ? (value as Record<string, unknown>) : {}
}

const textOf = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? String(value) : '')

function numberOf(value: unknown): number | null {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value
  return typeof number === 'number' && Number.isFinite(number) ? number : null
}
