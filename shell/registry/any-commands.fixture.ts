import { type CommandRegistry, createCommandRegistry } from './command-registry.ts'

/** For tests that make up commands or answers. */
export interface AnyCommandRegistry extends Omit<CommandRegistry, 'register'> {
  register(name: string, handler: (payload: Readonly<Record<string, unknown>>) => unknown): void
}

export const createAnyCommandRegistry: () => AnyCommandRegistry = createCommandRegistry
