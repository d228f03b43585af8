// The agent without windows: "npm run talk" tells how.
import { generateProtocol } from './build/protocol.ts'

await generateProtocol()
// What it imports has just been made.
const { talk } = await import('./talk/commands.ts')
await talk(process.argv.slice(2))
