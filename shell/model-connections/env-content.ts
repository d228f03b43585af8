/** Texts in the form of ".env" files, and which of their values are secrets. */

/** Stands for a value that the secure store holds. */
export const SECURE_ENV_PLACEHOLDER = '<secure-store>'

/** Stands for a secret that isn't shown. */
export const HIDDEN_MARKER = '<已隐藏>'

export interface EnvAssignment {
  name: string
  value: string
}

/** The values by name; the last one counts. */
export function parseEnvContent(content: string): Record<string, string> {
  const assignments = linesOf(content).flatMap((line) => assignmentOf(line) ?? [])
  return Object.fromEntries(assignments.map(({ name, value }) => [name, value]))
}

export function isSensitiveEnvKey(key: string): boolean {
  return SENSITIVE.test(key.trim())
}

const SENSITIVE = /(?:^|_)(?:KEY|TOKEN|SECRET|PASSWORD)$/

/** The text as it may be shown, with a line for each value that only the secure store has. */
export function redactEnvContent(content: string, secureValues: Readonly<Record<string, unknown>>): string {
  const lines = linesOf(content)
  const missing = Object.keys(secureValues).filter((key) => !lines.some((line) => line.trim().startsWith(`${key}=`)))
  return [...lines, ...missing.map((key) => `${key}=${SECURE_ENV_PLACEHOLDER}`)]
    .map((line) => replaceSecret(line, ({ value }) => value && HIDDEN_MARKER))
    .join('\n')
}

/** Puts something else in place of every secret. All other lines stay as they are. */
export function replaceSecrets(content: string, replacement: (assignment: EnvAssignment) => string): string {
  return linesOf(content)
    .map((line) => replaceSecret(line, replacement))
    .join('\n')
}

function replaceSecret(line: string, replacement: (assignment: EnvAssignment) => string): string {
  const assignment = assignmentOf(line)
  if (!assignment || !isSensitiveEnvKey(assignment.name)) return line
  return `${assignment.name}=${replacement(assignment)}`
}

/** Null for comments and whatever else a line may be. Quotes have no meaning. */
function assignmentOf(line: string): EnvAssignment | null {
  const [, name, value] = /^([A-Za-z_]\w*)=(.*)$/s.exec(line.trim()) ?? []
  return name === undefined || value === undefined ? null : { name, value }
}

function linesOf(content: string): string[] {
  return content.split(/\r?\n/)
}
