/*
 * Routes a command by name to the one handler registered for it, or else to the families whose
 * prefix it begins with. Registrations live in two maps that the methods of one registry share
 * through a closure. Dispatch first looks for someone to take the command, then checks the
 * payload, and only then calls a handler.
 */
import type { CommandRegistrar } from '@quillstead/types/desktop-commands'
import { createUnhandledCommandResult, isHandledEnvelope } from './command-results.ts'
import { validateQuillsteadCommandPayload } from './payload-validation.ts'

export type CommandPayload = Record<string, unknown>
/** Answers a `HandledEnvelope`, by which it may pass the command on; any other answer is the command's result. */
export type CommandFamilyHandler = (command: string, payload: CommandPayload) => unknown

export interface CommandRegistry extends CommandRegistrar {
  /** Serves every command whose name begins with the prefix and has no handler of its own. */
  registerFallback(prefix: string, handler: CommandFamilyHandler, options?: CommandFamilyNames): void
  /** Runs `fill`; when it fails, none of its registrations stay. */
  registerTogether(fill: () => void): void
  /** Fails only as the command's handler fails; defects of name and payload are a `CommandErrorResult`. */
  dispatch(command: string, payload?: unknown): Promise<unknown>
  listCommands(): CommandInventory
}

/** What registrars get to see. */
export type CommandRegistration = Pick<CommandRegistry, 'register' | 'registerFallback'>

/** The names that a family declares: for inventory and tracing, not for dispatch. */
export interface CommandFamilyNames {
  commandNames?: readonly string[]
  commands?: readonly string[]
}

export interface CommandInventory {
  commandCount: number
  commands: string[]
  exactCommands: string[]
  fallbackPrefixes: string[]
  fallbackCommandFamilies: { prefix: string; commands: string[] }[]
}

export function createCommandRegistry(): CommandRegistry {
  // `let`, because `registerTogether` puts an earlier map back in its place.
  let exact = new Map<string, (payload: CommandPayload) => unknown>()
  let families = new Map<string, { handler: CommandFamilyHandler; commandNames: string[] }>()

  return {
    register(name, handler) {
      const key = requiredName(name, 'command name')
      if (typeof handler !== 'function') throw new Error(`Command handler must be a function: ${key}`)
      if (exact.has(key)) throw new Error(`Command already registered: ${key}`)
      exact.set(key, handler)
    },

    registerFallback(prefix, handler, { commandNames, commands } = {}) {
      const key = requiredName(prefix, 'fallback prefix')
      if (typeof handler !== 'function') throw new Error(`Fallback handler must be a function: ${key}`)
      if (families.has(key)) throw new Error(`Fallback prefix already registered: ${key}`)
      // `commandNames` wins over `commands` when both are given; they are not merged. With
      // neither, the set is built from `undefined` and the family declares no names.
      families.set(key, { handler, commandNames: [...new Set(commandNames ?? commands)].sort() })
    },

    registerTogether(fill) {
      // Copies, since the registrations in `fill` change the live maps. `fill` has to register
      // before it returns: a promise from it is not awaited.
      const before = { exact: new Map(exact), families: new Map(families) }
      try {
        fill()
      } catch (error) {
        exact = before.exact
        families = before.families
        throw error
      }
    },

    async dispatch(command, payload = {}) {
      const handler = exact.get(command)
      // A map iterates in order of insertion, so families are asked as they were registered and
      // not by the longest prefix.
      const takers = handler ? [] : [...families].filter(([prefix]) => command.startsWith(prefix))
      // Comes before validation, so that a name nobody serves is reported as unhandled and not as
      // lacking a schema.
      if (!handler && takers.length === 0) return createUnhandledCommandResult(command)

      const defect = validateQuillsteadCommandPayload(command, payload)
      if (defect) return defect
      // Returned as it is: an envelope has no meaning in the answer of an exact handler.
      if (handler) return handler(payload as CommandPayload)
      for (const [, family] of takers) {
        // Awaited one by one, as the next family may be asked only after this one has declined.
        const answer = await family.handler(command, payload as CommandPayload)
        if (!isHandledEnvelope(answer)) return answer
        if (answer.handled) return answer.value
      }
      return createUnhandledCommandResult(command)
    },

    listCommands() {
      const exactCommands = [...exact.keys()]
      const fallbackCommandFamilies = [...families].map(([prefix, { commandNames }]) => ({
        prefix,
        commands: [...commandNames],
      }))
      const declared = fallbackCommandFamilies.flatMap((family) => family.commands)
      // A name that is both registered and declared by a family counts once.
      const commands = [...new Set([...exactCommands, ...declared])].sort()
      return {
        commandCount: commands.length,
        commands,
        exactCommands,
        fallbackPrefixes: [...families.keys()],
        fallbackCommandFamilies,
      }
    },
  }
}

/**
 * Returns the trimmed name, which callers must use as the key, or padded duplicates would slip
 * past their checks.
 */
function requiredName(name: string, what: string): string {
  const trimmed = name.trim()
  if (!trimmed) throw new Error(`Command registry requires a non-empty ${what}`)
  return trimmed
}
