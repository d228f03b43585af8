/** How the page moves when a sign-in has ended. */
export interface ExpiryNavigation {
  getCurrentPath(): string
  replace(path: string): Promise<unknown>
}

/** What a sign-in keeps going elsewhere in the page, and what has to stop with it. */
export interface SessionHooks {
  /** Without it the document itself is loaded anew. */
  navigation?: ExpiryNavigation
  /** Ends the answer that is being written. */
  resetChat(): void
  /** Before the user signs out. Its failure keeps the user signed in. */
  stopRuntime(): Promise<void>
  /** The user stays signed in after all. */
  resumeRuntime(): void
  /** After a sign-in has expired; what the agent is doing goes on. */
  detachRuntime(): Promise<void>
}

let hooks: SessionHooks = {
  resetChat() {},
  async stopRuntime() {},
  resumeRuntime() {},
  async detachRuntime() {},
}

export function configureSessionHooks(changes: Partial<SessionHooks>): void {
  hooks = { ...hooks, ...changes }
}

export function sessionHooks(): SessionHooks {
  return hooks
}
