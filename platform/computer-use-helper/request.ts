import { fieldsOf, parameter, parametersOf, textParameter } from './two-forms.ts'

/** What the shell asks. */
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
  const { method, payload } = fieldsOf(JSON.parse(line))
  if (typeof method !== 'string') throw new Error('The request names no method')
  const parameters = parametersOf(payload)
  return {
    method,
    text: (name) => textParameter(parameters, name).trim(),
    exactText: (name) => textParameter(parameters, name),
    number: (name) => numberOf(parameter(parameters, name)),
    point(name) {
      const found = fieldsOf(parameter(parameters, name))
      const [x, y] = [numberOf(found.x), numberOf(found.y)]
      return x === null || y === null ? null : { x, y }
    },
  }
}

function numberOf(value: unknown): number | null {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value
  return typeof number === 'number' && Number.isFinite(number) ? number : null
}
