/** What registering commands takes of the shell's command registry. */
export interface CommandRegistrar {
  register(name: string, handler: (payload: unknown) => unknown): void
}
