// One cloud service for the applications of several people: npm run cloud -- [FOLDER] [PORT]
import { generateProtocol } from './build/protocol.ts'

await generateProtocol()
// What it imports has just been made.
await import('../platform/cloud/main.ts')
