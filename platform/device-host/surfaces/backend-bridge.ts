export interface BackendBridgeOptions {
  handleCommand: (command: string, payload: unknown) => Promise<unknown>
  logger: Pick<Console, 'info' | 'warn' | 'error'>
}

/** Where the device process reaches the shell's commands; without an endpoint it can't. */
export interface DesktopBridgeBinding {
  endpoint: string | null
}

export interface BackendBridge {
  runtimeBinding(): Promise<DesktopBridgeBinding>
  close(): Promise<void>
}

/** The device's road into the shell. No device needs one yet, so nothing listens. */
export function createQuillsteadBackendBridge(_options: BackendBridgeOptions): BackendBridge {
  return {
    runtimeBinding: async () => ({ endpoint: null }),
    close: async () => {},
  }
}
