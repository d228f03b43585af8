/**
 * A process to be killed: a user who saves and disconnects one connection without a pause, while the last end is still
 * being made up for. What begins and what counts as done is told on the standard output first thing.
 */
import { randomUUID } from 'node:crypto'
import { writeSync } from 'node:fs'
import { openApplicationStores } from './application-stores.fixture.ts'

/** The state that the user wants: the name of the connection and the end of its key, or nothing. */
export type Told = { wanted: string | null } | { reached: string | null }

const [folder = '', baseUrl = ''] = process.argv.slice(2)

function tell(told: Told): void {
  writeSync(1, `${JSON.stringify(told)}\n`)
}

console.info = () => {}
const { service } = await openApplicationStores(folder)
void service.recoverPendingOperations()
const connection_id = 'custom:one'
const draft = { connection_id, provider_id: 'custom', kind: 'custom_endpoint', allow_insecure_http: true }
for (let turn = 1; ; turn += 1) {
  const { connection } = await service.get({ connection_id })
  const wanted = connection && turn % 3 === 0 ? null : randomUUID()
  tell({ wanted })
  try {
    if (wanted === null) await service.remove({ connection_id })
    else await service.upsert({ connection: { ...draft, base_url: baseUrl, name: wanted }, secret: `good-${wanted}` })
    tell({ reached: wanted })
  } catch (error) {
    // What the last end had interrupted came first.
    if ((error as { code?: string }).code !== 'MODEL_CONNECTION_REVISION_CONFLICT') throw error
  }
}
