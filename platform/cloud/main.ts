/**
 * Runs the cloud service alone: `node platform/cloud/main.ts FOLDER [PORT]`. An application that is started with
 * QUILLSTEAD_LOCAL_CLOUD=<port> uses it in place of its own. Codes appear in this terminal.
 */
import path from 'node:path'
import { PAGE_ORIGIN } from '../window-host/page-origin.ts'
import { CLOUD_ORIGIN } from './origin.ts'
import { createCloud } from './server.ts'

const [dir, port = new URL(CLOUD_ORIGIN).port] = process.argv.slice(2)
if (!dir) throw new Error('Name the folder in which the service keeps its data')

const pageServer = process.env.QUILLSTEAD_DEV_SERVER_URL
const cloud = await createCloud({
  dir,
  port: Number(port),
  pageOrigins: [PAGE_ORIGIN, ...(pageServer ? [new URL(pageServer).origin] : [])],
  version: '0.0.0',
  marketSkillsRoot: path.join(import.meta.dirname, '../../resources/market-skills'),
  deliver: ({ subject, code }) => console.log(`${subject}: ${code}`),
  log: console,
})
await cloud.ready
console.log(`The cloud service listens on port ${cloud.port}`)
