/*
 * Builds a small valid candidate for tests: a program, the manifest that fits it, and a folder
 * with both. The manifest is derived from the program's bytes, so its length and digest agree with
 * what is written.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { smallExecutable } from './mach-o.fixture.ts'
import {
  canonicalRuntimeCandidateManifest,
  createRuntimeCandidateManifest,
  sha256Bytes,
} from './runtime-candidate-contract.ts'

/** A program of its own for each number. */
export function packagedProgram(number = 0): Buffer {
  const program = smallExecutable()
  // Only the last four bytes change, so programs of different numbers have the same length but
  // different digests.
  program.writeUInt32LE(number, program.length - 4)
  return program
}

export function manifestOf(program: Buffer) {
  return createRuntimeCandidateManifest({
    version: '1.2.3-beta.1',
    gitSha: 'a'.repeat(40),
    platform: 'darwin',
    arch: 'arm64',
    sha256: sha256Bytes(program),
    bytes: program.length,
  })
}

/** Writes what a package brings for one kind of machine, and answers the folder. */
export async function writeCandidate(packagedRoot: string, number = 0): Promise<string> {
  const folder = path.join(packagedRoot, 'darwin-arm64')
  const program = packagedProgram(number)
  await mkdir(folder, { recursive: true })
  // The mode counts only when the file is created; without an execute bit the layout check would
  // refuse it.
  await writeFile(path.join(folder, 'quillstead-agent-device'), program, { mode: 0o755 })
  await writeFile(path.join(folder, 'runtime-manifest.json'), canonicalRuntimeCandidateManifest(manifestOf(program)))
  return folder
}
