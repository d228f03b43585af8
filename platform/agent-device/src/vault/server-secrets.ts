import { createSealedTexts, type SealedTexts } from './sealed-texts.ts'

/** What must be known to reach tool servers, by their instances. Each text is sealed as a whole. */
export type ServerSecrets = SealedTexts

export function createServerSecrets(stateFolder: string): ServerSecrets {
  return createSealedTexts(stateFolder, { table: 'server_secret', column: 'server', prefix: 'tool-server:' })
}
