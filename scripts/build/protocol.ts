import path from 'node:path'
import { fingerprint, readStamp, writeStamp } from '../setup/fingerprint.mjs'
import { ROOT } from '../setup/own-node.mjs'
import { runQuietly } from '../setup/processes.mjs'

const PACKAGE = 'packages/agent-protocol'
const STAMP = path.join(ROOT, PACKAGE, 'gen/protocol.stamp')

/** Makes the agent protocol's code from its schemas. No network is needed, and nothing of it is committed. */
export async function generateProtocol(): Promise<void> {
  const schemas = fingerprint(['protocol', `${PACKAGE}/buf.gen.yaml`, 'package-lock.json'])
  if (readStamp(STAMP) === schemas) return
  await runQuietly('Generating the protocol', path.join(ROOT, 'node_modules/.bin/buf'), ['generate', '../../protocol'], {
    cwd: path.join(ROOT, PACKAGE),
  })
  writeStamp(STAMP, schemas)
}
