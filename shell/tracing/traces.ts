/** Whether the terminal gets a line for everything that the application does, not for what went wrong alone. */
export function isTracingOn(env: NodeJS.ProcessEnv): boolean {
  return env.QUILLSTEAD_IPC_TRACE === '1' || env.QUILLSTEAD_AGENT_RUNTIME_TRACE === '1'
}
