/*
 * Tries the choice of the development device program on an executable script in a fresh temporary
 * folder. The resolve helper names that script through the environment and assumes Linux, so the
 * code identity check comes into play only where a test asks for darwin. The table of refusals
 * first spoils the script or its name, then expects one code for each way of doing so.
 */
import { chmod, mkdtemp, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { devAgentEngineBinaryPath, resolveDevAgentEngineBinary } from './development-device.ts'

let folder = ''
let program = ''

beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'device-'))
  program = path.join(folder, 'quillstead-agent-device')
  await writeFile(program, '#!/usr/bin/env node\n', { mode: 0o755 })
})
afterEach(() => rm(folder, { recursive: true }))

const resolve = (binary = program, options = {}) =>
  resolveDevAgentEngineBinary({
    desktopRoot: folder,
    environment: { QUILLSTEAD_AGENT_DEVICE_BIN: binary },
    platform: 'linux',
    ...options,
  })

test('a sound program is found, and its identity is checked on macOS only', async () => {
  const codeIdentityVerifier = vi.fn(async () => {})
  // The name has spaces around it and a "/./" inside. The result is the plain path, so it was both
  // trimmed and normalized.
  expect(await resolve(` ${folder}/./quillstead-agent-device `, { codeIdentityVerifier })).toBe(program)
  expect(codeIdentityVerifier).not.toHaveBeenCalled()
  expect(await resolve(program, { codeIdentityVerifier, platform: 'darwin' })).toBe(program)
  // The verifier's own error doesn't reach the caller as such: it is replaced by one with a fixed
  // code.
  codeIdentityVerifier.mockRejectedValue(new Error('unsigned'))
  await expect(resolve(program, { codeIdentityVerifier, platform: 'darwin' })).rejects.toMatchObject({
    code: 'DEV_DEVICE_STABLE_CODE_IDENTITY_REQUIRED',
  })
})

test('without a name it is looked for in the source tree', () => {
  const environment = { QUILLSTEAD_AGENT_DEVICE_BIN: ' ' }
  // Two steps up from folder/apps/desktop is the folder itself, so the result lies below it. No
  // such file exists, and none is needed to work out the path.
  const found = devAgentEngineBinaryPath({ desktopRoot: path.join(folder, 'apps/desktop'), environment })
  expect(found.startsWith(folder)).toBe(true)
  expect(() => devAgentEngineBinaryPath({ desktopRoot: 'desktop', environment })).toThrow(
    expect.objectContaining({ code: 'INVALID_DESKTOP_ROOT' }),
  )
})

// The table is built while the file loads, when program is still unset. Paths are therefore given
// as functions, called once beforeEach has run.
test.each<[string, () => unknown, () => string, string]>([
  ['relative', () => {}, () => 'quillstead-agent-device', 'INVALID_DEV_AGENT_ENGINE_BINARY_PATH'],
  ['missing', () => rm(program), () => program, 'DEV_AGENT_ENGINE_BINARY_MISSING'],
  ['of another name', () => rename(program, `${program}.js`), () => `${program}.js`, 'UNSAFE_DEV_AGENT_ENGINE_BINARY'],
  [
    'a link',
    async () => {
      // The script stays a regular executable under its new name, so the link is the only thing
      // left to refuse.
      await rename(program, `${program}.js`)
      await symlink(`${program}.js`, program)
    },
    () => program,
    'UNSAFE_DEV_AGENT_ENGINE_BINARY',
  ],
  ['not executable', () => chmod(program, 0o644), () => program, 'DEV_AGENT_ENGINE_BINARY_NOT_EXECUTABLE'],
])('a program that is %s is refused', async (_, change, binary, code) => {
  await change()
  await expect(resolve(binary())).rejects.toMatchObject({ name: 'DevAgentEngineRuntimeError', code })
})
