/**
 * Runs the cloud service alone: `node platform/cloud/main.ts [FOLDER] [PORT]`. Applications that are started with
 * QUILLSTEAD_LOCAL_CLOUD=<port> use it in place of their own. Codes appear in this terminal.
 *
 * QUILLSTEAD_SHARE_ADDRESS names the address at which a proxy shows the world what people share by link.
 */
import { homedir } from 'node:os'
import path from 'node:path'
import { PAGE_ORIGIN } from '../window-host/page-origin.ts'
import { CLOUD_ORIGIN } from './origin.ts'
import { openReader, shareOriginOf } from './reader/open-reader.ts'
import { createCloud } from './server.ts'
import { CODE_WITH_HOST } from './texts.ts'

const defaultDir = path.join(homedir(), '.quillstead-cloud')
const [dir = defaultDir, port = new URL(CLOUD_ORIGIN).port] = process.argv.slice(2)

const shareOrigin = shareOriginOf(process.env.QUILLSTEAD_SHARE_ADDRESS)
const pageServer = process.env.QUILLSTEAD_DEV_SERVER_URL
const cloud = await createCloud({
  dir,
  port: Number(port),
  pageOrigins: [PAGE_ORIGIN, ...(pageServer ? [new URL(pageServer).origin] : [])],
  version: '0.0.0',
  shareOrigin,
  resourcesRoot: path.join(import.meta.dirname, '../../resources'),
  deliver: ({ subject, code }) => console.log(`${subject}: ${code}`),
  codePlace: CODE_WITH_HOST,
  paused: (email, until) => {
    console.log(`Too many wrong codes for ${email}: it can use none until ${until.toLocaleTimeString()}`)
  },
  log: console,
})
await cloud.ready
console.log(`The cloud service listens on port ${cloud.port}`)
if (shareOrigin) {
  const reader = await openReader({ store: cloud.store, port: cloud.port + 1, log: console })
  console.log(`What people share is read on port ${reader.port}, and nothing else: have ${shareOrigin} lead there`)
}
