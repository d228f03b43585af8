export interface LocalServices {
  /** Rules by which the page engine finds the services; it has to know them when it starts. */
  resolverRules: readonly string[]
}

/** Starts the services of this machine that the pages speak with. There are none yet. */
export async function startLocalServices(_userDataRoot: string): Promise<LocalServices> {
  return { resolverRules: [] }
}
