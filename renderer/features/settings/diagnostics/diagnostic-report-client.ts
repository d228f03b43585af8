/*
 * Talks to the desktop shell's diagnostic service and, through it, to the service that takes
 * reports. `bindDiagnosticService` returns a call function that hands over the current session
 * when it differs from the one last bound, and fails if the account changes meanwhile.
 * `requestReport` and `readReportArchive` build on that function, the first turning statuses into
 * message codes and the second putting an archive together from checked pieces.
 */
import type { DesktopAgentRuntimeSession } from '@quillstead/types/agent-runtime-device'
import type {
  DiagnosticOperations,
  DiagnosticReport,
  DiagnosticRequest,
  DiagnosticServiceRequest,
} from '@quillstead/types/diagnostic-reports'
import { askDesktop } from '../../../shell/bridge/desktop-bridge.ts'
import { getApiOrigin } from '../../../shell/http/api-origin.ts'
import type { MessageKey } from '../../../shell/text/translate.ts'

/** Asks the shell's diagnostic service. */
export type CallDiagnosticService = <Op extends keyof DiagnosticOperations>(
  op: Op,
  ...payload: Parameters<DiagnosticOperations[Op]>
) => Promise<ReturnType<DiagnosticOperations[Op]>>

export interface ReportAuth {
  readonly token: string
  readonly refreshToken: string
  readonly isAuthenticated: boolean
  readonly hasStoredSession: boolean
}

/** As the service that takes reports knows it. */
export interface ServerReport {
  status: string
}

export type ReportText = MessageKey extends infer Key
  ? Key extends `diagnosticReports.${infer Name}`
    ? Name
    : never
  : never

export class DiagnosticReportError extends Error {
  override readonly name = 'DiagnosticReportError'
  readonly code: ReportText

  constructor(code: ReportText) {
    super(code)
    this.code = code
  }
}

/**
 * Gives the service the session of whoever is signed in before it is asked for anything. It's the very session with
 * which the agent works: as long as a stored sign-in is being verified, nothing may take it away.
 */
export function bindDiagnosticService(auth: ReportAuth): CallDiagnosticService {
  // Undefined means nothing has been bound yet, null that the service knows nobody is signed in.
  // The two differ, so a first call while signed out still binds null.
  let bound: string | null | undefined
  let binding: Promise<void> | undefined

  async function bind(session: DesktopAgentRuntimeSession | null): Promise<void> {
    try {
      await invoke('bind', { session })
      // Set only after success, so a failed binding is tried again with the next call.
      bound = session?.accessToken ?? null
    } catch {
      // Whatever needs the session fails by itself.
    } finally {
      binding = undefined
    }
  }

  async function prepare(): Promise<void> {
    const token = tokenOf(auth)
    // A loop, because another caller that waited for the same binding may have started a new one
    // before this one resumes.
    while (binding) await binding
    // The wait may have outlasted the session. Checking right before `sessionOf` ensures that the
    // session bound is the one this call began with.
    requireToken(auth, token)
    const isBeingVerified = token === null && auth.hasStoredSession
    if (token === bound || isBeingVerified) return
    binding = bind(token === null ? null : sessionOf(auth))
    await binding
    requireToken(auth, token)
  }

  return async (op, ...payload) => {
    // These two need no session, so they still work while signing out or when binding fails.
    if (op !== 'cancel' && op !== 'discard') await prepare()
    return invoke(op, ...payload)
  }
}

/** Asks the service that takes reports. Nothing: it has no such report. */
export async function requestReport(
  call: CallDiagnosticService,
  kind: DiagnosticServiceRequest['kind'],
  request: Omit<DiagnosticServiceRequest, 'kind'>,
): Promise<ServerReport | undefined> {
  const { status, data } = await call('request', { kind, ...request })
  // Only these kinds can do without the report. For "create" or "upload", 404 is an error like any
  // other.
  if (status === 404 && (kind === 'get' || kind === 'withdraw')) return undefined
  if (status >= 200 && status < 300 && data) return data as ServerReport
  // A status that isn't listed, or success without data, leaves open whether the report arrived.
  throw new DiagnosticReportError(REFUSALS[status] ?? 'uploadUnconfirmed')
}

/** Reads the archive piece by piece. `check` throws when nobody wants it any more. */
export async function readReportArchive(
  call: CallDiagnosticService,
  { id, size_bytes: size }: DiagnosticReport,
  check: () => void,
): Promise<Uint8Array> {
  // Checked before the allocation below, which takes its length from the report.
  if (!Number.isInteger(size) || size < 1 || size > MAX_ARCHIVE_BYTES) throw new DiagnosticReportError('invalidArchive')
  const archive = new Uint8Array(size)
  let offset = 0
  while (offset < size) {
    check()
    const { data, bytes } = await call('read', { id, offset })
    check()
    // Throws by itself when the text isn't valid base64.
    const piece = Uint8Array.fromBase64(data)
    // A piece has to hold as many bytes as announced, more than none so that the loop advances,
    // and no more than are left. For 600000 bytes in full pieces the offsets are 0, 262144 and
    // 524288, and the last piece has 75712.
    const isWhole = piece.length === bytes && bytes > 0 && bytes <= MAX_PIECE_BYTES && offset + bytes <= size
    if (!isWhole) throw new DiagnosticReportError('readFailed')
    archive.set(piece, offset)
    offset += bytes
  }
  return archive
}

const MAX_ARCHIVE_BYTES = 25 * 1024 * 1024
const MAX_PIECE_BYTES = 256 * 1024

const REFUSALS: Partial<Record<number, ReportText>> = {
  401: 'sessionExpired',
  403: 'sessionExpired',
  409: 'reportProcessing',
  429: 'rateLimited',
  503: 'serviceUnavailable',
}

const invoke: CallDiagnosticService = async (op, ...[payload]) => {
  // `op` comes last, so a payload can't replace it. A call without payload spreads undefined,
  // which adds nothing.
  const request = { ...payload, op } as DiagnosticRequest
  return (await askDesktop('desktop_diagnostic_report', request)) as ReturnType<DiagnosticOperations[typeof op]>
}

function tokenOf({ isAuthenticated, token }: ReportAuth): string | null {
  return isAuthenticated ? token : null
}

function requireToken(auth: ReportAuth, token: string | null): void {
  if (tokenOf(auth) === token) return
  const code = 'DIAGNOSTIC_ACCOUNT_CHANGED'
  // The code is what `messageFor` in the report flow recognizes, so this is shown as a cancelled
  // operation.
  throw Object.assign(new Error(code), { code })
}

function sessionOf({ token, refreshToken }: ReportAuth): DesktopAgentRuntimeSession {
  return {
    schemaVersion: 'quillstead.desktop.agent-runtime-session.v1',
    apiOrigin: getApiOrigin(),
    accessToken: token,
    refreshToken,
  }
}
