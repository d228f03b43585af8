// The agent without windows: npm run talk -- status | connect ADDRESS openai|anthropic MODEL | new | list | say WORDS |
// answer WORDS | stop. It keeps everything in a folder of its own.
import { generateProtocol } from './build/protocol.ts'

await generateProtocol()
// What it imports has just been made.
const { talk } = await import('./talk/commands.ts')
await talk(process.argv.slice(2))
