/*
 * Checks that a sidecar's signature is intact, carries the expected identifier and matches the
 * signature of the application. The platform is checked first, then both programs are verified,
 * and only then are their identities read and compared. Each failure leaves as one error class
 * whose code tells the reason, since the message is the same for all.
 */
import {
  assertStableCodeIdentityFor,
  CODESIGN,
  inspectCodeIdentity,
  MAX_TOOL_OUTPUT_BYTES,
  type RunTool,
  runTool,
} from '@quillstead/macos-code-signing/code-identity'

const APPLICATION_IDENTIFIER = 'com.quillstead.client'

export class PackagedSidecarCodeIdentityError extends Error {
  override readonly name = 'PackagedSidecarCodeIdentityError'
  readonly code: string

  constructor(code: string, cause?: unknown) {
    super('Packaged sidecar code identity is invalid', { cause })
    this.code = code
  }
}

export interface SidecarCodeIdentityOptions {
  /** What the sidecar must be signed as. */
  identifier: string
  applicationPath?: string
  platform?: NodeJS.Platform
  environment?: NodeJS.ProcessEnv
  /**
   * Replaces the signing tool for both the verification and the inspection.
   */
  run?: RunTool
}

export interface SidecarCodeIdentity {
  /** The application was built on this machine and belongs to no team. */
  readonly adHocApplication: boolean
  readonly identifier: string
  readonly teamIdentifier: string
}

/** Accepts a program of the package only when it is signed as expected, by whoever has signed the application. */
export async function verifyPackagedSidecarCodeIdentity(
  binaryPath: string,
  options: SidecarCodeIdentityOptions,
): Promise<SidecarCodeIdentity> {
  if ((options.platform ?? process.platform) !== 'darwin') {
    throw new PackagedSidecarCodeIdentityError('SIDECAR_PLATFORM_UNSUPPORTED')
  }
  try {
    return await compareSignatures(binaryPath, options)
  } catch (error) {
    // Mismatches keep their own code. What the tool or the identity assertions throw is wrapped as
    // SIDECAR_CODE_IDENTITY_INVALID, with the original error as its cause.
    if (error instanceof PackagedSidecarCodeIdentityError) throw error
    throw new PackagedSidecarCodeIdentityError('SIDECAR_CODE_IDENTITY_INVALID', error)
  }
}

async function compareSignatures(
  binaryPath: string,
  {
    identifier,
    applicationPath = process.execPath,
    environment = process.env,
    run = runTool,
  }: SidecarCodeIdentityOptions,
): Promise<SidecarCodeIdentity> {
  const programs = [applicationPath, binaryPath]
  const limits = { env: environment, maxBuffer: MAX_TOOL_OUTPUT_BYTES }
  // Awaited before the inspection, so no field is compared until both programs have passed. One
  // rejected run ends the whole check.
  await Promise.all(programs.map((program) => run(CODESIGN, ['--verify', '--strict', '--verbose=4', program], limits)))
  const [application, sidecar] = await Promise.all([
    inspectCodeIdentity(applicationPath, { run, environment }),
    inspectCodeIdentity(binaryPath, { run, environment }),
  ])

  if (application.identifier !== APPLICATION_IDENTIFIER || sidecar.identifier !== identifier) {
    throw new PackagedSidecarCodeIdentityError('SIDECAR_CODE_IDENTIFIER_MISMATCH')
  }
  const { teamIdentifier } = sidecar
  // The whole line: a folder may be called so, too, and the tool prints the path.
  const adHocApplication = /^Signature=adhoc$/m.test(application.output)
  // An ad hoc application has no team to compare, so in that case the verification and the two
  // identifiers decide alone.
  if (!adHocApplication) {
    const team = application.teamIdentifier
    // The missing team is tested separately, because two undefined teams would otherwise count as
    // equal.
    if (!team || team !== teamIdentifier) throw new PackagedSidecarCodeIdentityError('SIDECAR_TEAM_IDENTIFIER_MISMATCH')
    // Equal team names are not enough: a sidecar whose TeamIdentifier matches but which has no
    // Authority line fails here.
    assertStableCodeIdentityFor(application, { identifier: APPLICATION_IDENTIFIER, teamIdentifier: team })
    assertStableCodeIdentityFor(sidecar, { identifier, teamIdentifier: team })
  }
  return Object.freeze({ adHocApplication, identifier: sidecar.identifier, teamIdentifier })
}
