/*
 * These tests run the sidecar check against a fake signing tool, so no real signature or macOS
 * machine is needed. The helper builds a table of signatures by path and lets each test override
 * single fields. It hands back the pending outcome together with the mock, so that a test can look
 * at the calls as well as the result.
 */
import { expect, test, vi } from 'vitest'
import { verifyPackagedSidecarCodeIdentity } from './packaged-sidecar-code-identity.ts'

const APPLICATION = { Identifier: 'com.quillstead.client', Authority: 'Developer ID', TeamIdentifier: 'TEAM' }
const SIDECAR = { ...APPLICATION, Identifier: 'com.quillstead.sidecar' }
const AD_HOC = { Signature: 'adhoc', Authority: undefined, TeamIdentifier: 'not set' }

/** The signing tool as it speaks of these two. */
function verify({ application = {}, sidecar = {}, path = '/app', platform = 'darwin', isBroken = false }) {
  const signatures: Record<string, object> = {
    [path]: { ...APPLICATION, ...application },
    '/sidecar': { ...SIDECAR, ...sidecar },
  }
  // The program is the last argument in each call, so one mock serves both verifying and
  // inspecting.
  const run = vi.fn(async (_tool: string, args: string[]) => {
    const program = args.at(-1)!
    if (isBroken && args[0] === '--verify') throw new Error(`${program}: a sealed resource is missing or invalid`)
    // The path is printed first, as the tool would: for /Signature=adhoc/app the output holds the
    // line Executable=/Signature=adhoc/app, which contains the ad hoc mark without being it.
    const fields = Object.entries({ Executable: program, ...signatures[program] })
    // An undefined field loses its line altogether, which is how a case takes away the Authority.
    const lines = fields.filter(([, value]) => value !== undefined).map(([name, value]) => `${name}=${String(value)}`)
    return { stdout: '', stderr: `${lines.join('\n')}\n` }
  })
  const outcome = verifyPackagedSidecarCodeIdentity('/sidecar', {
    identifier: SIDECAR.Identifier,
    applicationPath: path,
    platform: platform as NodeJS.Platform,
    environment: {},
    run,
  })
  return { outcome, run }
}

test('a sidecar of the same team is accepted, and any of a local build', async () => {
  expect(await verify({}).outcome).toEqual({
    adHocApplication: false,
    identifier: SIDECAR.Identifier,
    teamIdentifier: 'TEAM',
  })
  expect(await verify({ application: AD_HOC, sidecar: AD_HOC }).outcome).toMatchObject({ adHocApplication: true })
})

test.each<[string, Parameters<typeof verify>[0], code: string]>([
  ['under another name', { sidecar: { Identifier: 'x' } }, 'SIDECAR_CODE_IDENTIFIER_MISMATCH'],
  ['beside another application', { application: { Identifier: 'x' } }, 'SIDECAR_CODE_IDENTIFIER_MISMATCH'],
  ['of another team', { sidecar: { TeamIdentifier: 'OTHER' } }, 'SIDECAR_TEAM_IDENTIFIER_MISMATCH'],
  [
    'of another team in a folder with a tricky name',
    { path: '/Signature=adhoc/app', sidecar: AD_HOC },
    'SIDECAR_TEAM_IDENTIFIER_MISMATCH',
  ],
  ['without a certificate', { sidecar: { Authority: undefined } }, 'SIDECAR_CODE_IDENTITY_INVALID'],
  ['that was changed', { isBroken: true }, 'SIDECAR_CODE_IDENTITY_INVALID'],
])('a sidecar %s is refused', async (_, signatures, code) => {
  await expect(verify(signatures).outcome).rejects.toMatchObject({ name: 'PackagedSidecarCodeIdentityError', code })
})

test('away from macOS nothing is asked', async () => {
  const { outcome, run } = verify({ platform: 'win32' })
  await expect(outcome).rejects.toMatchObject({ code: 'SIDECAR_PLATFORM_UNSUPPORTED' })
  // Rejection alone would not show that the platform is checked before the first tool call.
  expect(run).not.toHaveBeenCalled()
})
