import { execFile } from 'node:child_process'
import { open } from 'node:fs/promises'
import { promisify } from 'node:util'

/** Who signed a program, as macOS tells it. */
export interface CodeIdentity {
  identifier: string
  /** Empty when the signature names no team. */
  teamIdentifier: string
  /** What the signing tool has printed. */
  output: string
}

/** Runs a program to its end. Fails when the program does, or when it prints more than the limit. */
export type RunTool = (
  program: string,
  args: string[],
  options: { env: NodeJS.ProcessEnv; maxBuffer: number },
) => Promise<{ stdout: string; stderr: string }>

export const runTool: RunTool = promisify(execFile)

export const CODESIGN = '/usr/bin/codesign'
export const MAX_TOOL_OUTPUT_BYTES = 4 * 1024 * 1024

/** Away from macOS there is no such tool, and every call fails. */
export async function inspectCodeIdentity(
  path: string,
  { run = runTool, environment = process.env }: { run?: RunTool; environment?: NodeJS.ProcessEnv } = {},
): Promise<CodeIdentity> {
  const options = { env: environment, maxBuffer: MAX_TOOL_OUTPUT_BYTES }
  const { stdout, stderr } = await run(CODESIGN, ['--display', '--verbose=4', path], options)
  const output = stdout + stderr
  const identifier = valueOf(output, 'Identifier')
  if (!identifier) throw new Error('The program has no code identity')
  const team = valueOf(output, 'TeamIdentifier')
  return { identifier, teamIdentifier: team === 'not set' ? '' : team, output }
}

/** A stable identity outlasts each new build, since a certificate stands behind it. */
export function assertStableCodeIdentityFor(
  { identifier, teamIdentifier, output }: CodeIdentity,
  expected: { identifier: string; teamIdentifier: string },
): void {
  const isExpected = identifier === expected.identifier && teamIdentifier === expected.teamIdentifier
  if (!isExpected || !valueOf(output, 'Authority')) throw new Error('The program has no stable code identity')
}

/** For a device that a developer has built. */
export async function verifyDevDeviceCodeIdentity(
  binaryPath: string,
  { run = runTool, environment = process.env }: { run?: RunTool; environment?: NodeJS.ProcessEnv } = {},
): Promise<void> {
  // A script has no identity of its own: it runs as its interpreter, which the system checks by itself.
  if (await isScript(binaryPath)) return
  const options = { env: environment, maxBuffer: MAX_TOOL_OUTPUT_BYTES }
  await run(CODESIGN, ['--verify', '--strict', binaryPath], options)
}

/** Reads a line such as "Identifier=com.example.program". The path, which is printed too, may hold anything else. */
function valueOf(output: string, name: string): string {
  return output.match(new RegExp(`^${name}=(.*)$`, 'm'))?.[1]?.trim() ?? ''
}

async function isScript(file: string): Promise<boolean> {
  await using handle = await open(file)
  const { buffer, bytesRead } = await handle.read(Buffer.alloc(2), 0, 2, 0)
  return bytesRead === 2 && buffer.toString('latin1') === '#!'
}
