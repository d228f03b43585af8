import { createTurns } from '@quillstead/desktop-host-storage/turns'
import { DeviceHostError } from '../errors.ts'

/** Whether the user wants a tool on this device. `revision` is a decimal text that grows with each change. */
export interface ProviderSwitch {
  enabled: boolean
  revision: string
}

export interface ProviderSwitches {
  read(tool: string): Promise<ProviderSwitch>
  /** Fails when the switch was changed since the caller has read it. */
  change(tool: string, enabled: boolean, expectedRevision?: string): Promise<void>
}

export interface ProviderSwitchStorage {
  readAppLocalKv: (key: string, fallback: unknown) => Promise<unknown>
  writeAppLocalKv: (key: string, value: unknown) => Promise<unknown>
}

/** Consent is given in the conversation, so a tool begins switched on. */
const FIRST: ProviderSwitch = { enabled: true, revision: '0' }

export function createProviderSwitches({ readAppLocalKv, writeAppLocalKv }: ProviderSwitchStorage): ProviderSwitches {
  const takeTurn = createTurns()
  const read = async (tool: string) => (await readAppLocalKv(keyOf(tool), FIRST)) as ProviderSwitch

  return {
    read,
    change: (tool, enabled, expectedRevision) =>
      takeTurn(async () => {
        const { revision } = await read(tool)
        if (expectedRevision !== undefined && expectedRevision !== revision) {
          throw new DeviceHostError('CONFIGURATION_CHANGED', 'This setting was changed meanwhile. Check it again')
        }
        await writeAppLocalKv(keyOf(tool), { enabled, revision: String(BigInt(revision) + 1n) })
      }),
  }
}

const keyOf = (tool: string) => `device_tool_switch:${tool}`
