import path from 'node:path'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { ROOT } from '../../scripts/setup/own-node.mjs'
import { type Assistant, startAssistant } from '../../scripts/talk/assistant.ts'

/** Its device is the built one, which starts several times as fast as its sources do. */
export async function startBuiltAssistant(folder: string): Promise<Assistant> {
  await prepareBuild()
  return startAssistant(folder, path.join(ROOT, 'dist/device/quillstead-agent-device'))
}
