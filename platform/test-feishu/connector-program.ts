import { chmod, realpath, writeFile } from 'node:fs/promises'
import path from 'node:path'

/** Writes a program into the folder that starts the connector for a test service, and answers its path. */
export async function writeConnectorProgram(folder: string, service: string): Promise<string> {
  const file = path.join(await realpath(folder), 'quillstead-feishu-connector')
  const connector = new URL('../feishu-connector/src/main.ts', import.meta.url).href
  const script = `process.argv.push('--service', '${service}')\nimport('${connector}')\n`
  await writeFile(file, `#!/usr/bin/env node\n${script}`)
  await chmod(file, 0o755)
  return file
}
