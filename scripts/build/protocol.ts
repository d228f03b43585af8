import path from 'node:path'
import { fingerprint, readStamp, writeStamp } from '../setup/fingerprint.mjs'
import { ROOT } from '../setup/own-node.mjs'
import { runQuietly } from '../setup/processes.mjs'

/** Schemas by the package that holds their code. */
const SCHEMAS = {
  'packages/agent-protocol': 'protocol',
  'platform/agent-device': 'platform/agent-device/wire/device.proto',
}
const CODE_PLUGIN = 'scripts/build/protocol-code.ts'

/**
 * Makes the code of the agent protocol, and of the wire that carries it, from their schemas. No network is needed, and
 * nothing of it is committed.
 */
export async function generateProtocol(): Promise<void> {
  await Promise.all(Object.entries(SCHEMAS).map(([folder, schemas]) => generate(folder, schemas)))
}

async function generate(folder: string, schemas: string): Promise<void> {
  const stamp = path.join(ROOT, folder, 'gen/protocol.stamp')
  const sources = fingerprint([schemas, `${folder}/buf.gen.yaml`, CODE_PLUGIN, 'package-lock.json'])
  if (readStamp(stamp) === sources) return
  const input = path.relative(folder, schemas)
  await runQuietly('Generating the protocol', path.join(ROOT, 'node_modules/.bin/buf'), ['generate', input], {
    cwd: path.join(ROOT, folder),
  })
  writeStamp(stamp, sources)
}
