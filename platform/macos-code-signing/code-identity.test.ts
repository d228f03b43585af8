import { expect, test } from 'vitest'
import { assertStableCodeIdentityFor, inspectCodeIdentity } from './code-identity.ts'

const inspect = (stderr: string) => inspectCodeIdentity('/app', { run: async () => ({ stdout: '', stderr }) })
const SIGNED = 'Executable=/app\nIdentifier=com.example\nAuthority=Developer ID\nTeamIdentifier=TEAM\n'

test('a signature names its program and its team, whatever the path holds', async () => {
  expect(await inspect(SIGNED)).toMatchObject({ identifier: 'com.example', teamIdentifier: 'TEAM' })
  // The path contains "Identifier=x", but only a line that begins with the name counts, so the
  // answer is "app". A team that is "not set" becomes empty.
  const adHoc = 'Executable=/Identifier=x/app\nIdentifier=app\nSignature=adhoc\nTeamIdentifier=not set\n'
  expect(await inspect(adHoc)).toMatchObject({ identifier: 'app', teamIdentifier: '' })
  await expect(inspect('Executable=/Identifier=x/app\n')).rejects.toThrow('no code identity')
})

test('only an identity that a certificate stands behind is stable', async () => {
  const expected = { identifier: 'com.example', teamIdentifier: 'TEAM' }
  const identity = await inspect(SIGNED)
  assertStableCodeIdentityFor(identity, expected)
  expect(() => assertStableCodeIdentityFor(identity, { ...expected, teamIdentifier: 'OTHER' })).toThrow('stable')
  // Both names still match here; the missing Authority line alone makes it fail.
  expect(() => assertStableCodeIdentityFor({ ...identity, output: '' }, expected)).toThrow('stable')
})
