import type { Message } from '@bufbuild/protobuf'
import type { AlterCommand } from './port.fixture.ts'

export interface WriteOutcome {
  /** What the port answered or raised. */
  outcome: unknown
  /** Whether the device got a command. */
  isExecuted: boolean
}

/** The control plane's own matter, which nobody compares. */
const FREE_METADATA = /^metadata\.(commandId|issuedAt|deadline|correlationId|traceContext|executionGrant)\b/

/**
 * Carries out a write again and again, each time with another single value of its command changed on the way from the
 * control plane. Gives the fields whose change went unnoticed.
 */
export async function unnoticedChanges(
  command: Message,
  write: (alter: AlterCommand) => Promise<WriteOutcome>,
): Promise<string[]> {
  const unnoticed = leavesOf(command, []).map(async (path) => {
    const { outcome, isExecuted } = await write((other) => changeAt(other, path))
    const { code } = outcome as { code?: unknown }
    return code === 'PREPARED_DEVICE_COMMAND_IDENTITY_MISMATCH' && !isExecuted ? [] : [path.join('.')]
  })
  return (await Promise.all(unnoticed)).flat().filter((path) => !FREE_METADATA.test(path))
}

function leavesOf(value: object, path: string[]): string[][] {
  return Object.entries(value).flatMap(([name, member]: [string, unknown]) => {
    const here = [...path, name]
    if (name.startsWith('$') || name === 'case' || member === undefined) return []
    const isLeaf = typeof member !== 'object' || member === null || member instanceof Uint8Array
    return isLeaf ? [here] : leavesOf(member, here)
  })
}

type Members = Record<string, unknown>

function changeAt(message: Message, path: string[]): void {
  const parent = path.slice(0, -1).reduce((value, name) => value[name] as Members, message as unknown as Members)
  const name = path.at(-1)!
  parent[name] = another(parent[name])
}

function another(value: unknown): unknown {
  if (typeof value === 'string') return `${value}x`
  // Times are compared to the millisecond only.
  if (typeof value === 'number') return value + 1_000_000
  if (typeof value === 'bigint') return value + 1n
  if (typeof value === 'boolean') return !value
  if (value instanceof Uint8Array) return value.map((byte) => byte ^ 1)
  throw new Error(`No other value for ${typeof value}`)
}
