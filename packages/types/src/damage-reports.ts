/** What the user should know about data that a disk has damaged. */
export interface DamageReport {
  of: DamagedData
  /** How much can't be read any more. */
  extent: 'all' | 'some'
  /** The damaged file itself. */
  keptPath: string
  /** Names of conversations that miss something. */
  conversations?: string[]
  /** Of what else some is missing. */
  parts?: DamagedPart[]
}

/** As the user knows it: `keys` are those to providers, tool servers and messengers, `account` is the sign-in. */
export type DamagedData = 'conversations' | 'settings' | 'models' | 'keys' | 'account'

export type DamagedPart =
  | 'conversations'
  | 'skills'
  | 'automations'
  | 'toolServers'
  | 'messengers'
  | 'memories'
  | 'goals'
  | 'templates'
  | 'sharedProjects'
  | 'sharedFiles'
  | 'workspaces'
  | 'settings'
  | 'providerKeys'
  | 'toolServerKeys'
  | 'messengerKeys'
  | 'accountData'
