import { createSealedTexts, type SealedTexts } from './sealed-texts.ts'

/** App secrets of messaging channels, by their accounts. */
export type ChannelSecrets = SealedTexts

export function createChannelSecrets(stateFolder: string): ChannelSecrets {
  return createSealedTexts(stateFolder, { table: 'channel_secret', column: 'account', prefix: 'channel-account:' })
}
