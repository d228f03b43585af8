// What concerns the computer goes by camelCase and snake_case names alike.

export type Fields = Record<string, unknown>

/** The parameters of a command: in its member `request` when it has one, else beside it. */
export function parametersOf(payload: unknown): Fields {
  const whole = fieldsOf(payload)
  return whole.request ? fieldsOf(whole.request) : whole
}

export const parameter = (parameters: Fields, name: string): unknown =>
  parameters[name] ?? parameters[toSnakeCase(name)]

/** As it stands; empty for what is neither text nor number. */
export function textParameter(parameters: Fields, name: string): string {
  const value = parameter(parameters, name)
  return typeof value === 'string' || typeof value === 'number' ? String(value) : ''
}

/** The same fields, each name of several words in both forms. */
export function inBothForms<Given extends object>(fields: Given): Given & Fields {
  const both = Object.fromEntries(
    Object.entries(fields).flatMap(([name, value]) => [
      [name, value],
      [toSnakeCase(name), value],
    ]),
  )
  return both as Given & Fields
}

export function fieldsOf(value: unknown): Fields {
  return value && typeof value === 'object' ? (value as Fields) : {}
}

const toSnakeCase = (name: string) => name.replaceAll(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)
