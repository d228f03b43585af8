import { randomBytes, randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import {
  finishRecovery,
  isDamage,
  isEmptied,
  suspectDamage,
  takeSuspicion,
} from '@quillstead/desktop-host-storage/damaged-files'
import { recoverDatabase } from '@quillstead/desktop-host-storage/damaged-database/recover-database'
import {
  type DeviceEndpoint,
  readEndpoint,
  removeEndpoint,
  type StartStage,
  writeEndpoint,
} from '../../wire/endpoint.ts'
import { createSocketPlace } from '../../wire/socket-place.ts'
import { errorTrace } from '../error-trace.ts'
import { createExecutionGrants } from '../execution-grants.ts'
import { LEDGER_RECOVERY } from '../ledger/recovery/ledger-recovery.ts'
import { createDeviceProduct } from '../product.ts'
import { deviceRoutes } from '../server.ts'
import { serveOnSocket } from '../socket-server.ts'
import { openDatabase } from '../storage/database.ts'
import { createDiskReserve } from '../storage/disk-reserve.ts'
import { diskFailure } from '../storage/storage-errors.ts'
import { createDeviceVault } from '../vault/device-vault.ts'
import { createDeviceLog, type DeviceLogFile } from './device-log.ts'
import { createLifetime } from './lifetime.ts'
import { serveProcess } from './process-server.ts'

export interface ServeOptions {
  /** The one that this process runs. */
  program: string
  runtimeRoot: string
  deviceId: string
  build: string
  lingerMs: number
  onStage(stage: StartStage): void
  /** Called when nobody needs the process any more. */
  end(): void
  /** Called when it can't go on with what it has read. The next one finds all that was committed. */
  fail(error: unknown): void
}

export interface RunningDevice {
  endpoint: DeviceEndpoint
  close(): Promise<void>
}

const FIRST_CLIENT_MS = 30_000
/** Long enough for a lock that is just being released. The application tries again. */
const PATIENCE_MS = 300
const SOCKETS = 'qsd'

/** Opens what the device keeps, settles what an earlier process left unfinished, and only then lets anybody call. */
export async function serveDevice(options: ServeOptions): Promise<RunningDevice> {
  const stateFolder = path.join(options.runtimeRoot, 'state')
  const log = createDeviceLog(path.join(stateFolder, 'logs/background-host.log'))
  const ledgerFile = path.join(stateFolder, 'ledger.db')
  function recover(error?: unknown): void {
    log.warn('ledger_damaged', errorTrace(error))
    for (const failure of recoverDatabase(ledgerFile, LEDGER_RECOVERY)) log.warn('not_recovered', errorTrace(failure))
  }

  finishRecovery(ledgerFile)
  // Every device has a key soon after its ledger.
  if (takeSuspicion(ledgerFile) || isEmptied(ledgerFile, path.join(stateFolder, 'vault.key'))) recover()
  try {
    return await serveLedger(ledgerFile, log, options)
  } catch (error) {
    if (isDamage(error)) {
      recover(error)
    } else if (!diskFailure(error) || !createDiskReserve(stateFolder).release()) {
      throw error
    }
    return await serveLedger(ledgerFile, log, options)
  }
}

async function serveLedger(ledgerFile: string, log: DeviceLogFile, options: ServeOptions): Promise<RunningDevice> {
  const { program, runtimeRoot, deviceId, build, lingerMs, onStage, end, fail } = options
  const stateFolder = path.dirname(ledgerFile)
  await using unfinished = new AsyncDisposableStack()
  unfinished.defer(log.flush)

  onStage('opening_persistence')
  // Whoever has the ledger is the device of this root.
  const database = openDatabase(ledgerFile, { exclusive: true, patienceMs: PATIENCE_MS })
  unfinished.defer(() => database.close())

  onStage('restoring')
  let isReachable = false
  const vault = createDeviceVault(stateFolder, log)
  unfinished.defer(vault.close)
  const product = createDeviceProduct({
    program,
    deviceId,
    database,
    ownFolder: runtimeRoot,
    contentFolder: path.join(stateFolder, 'content'),
    credentials: vault,
    log,
    onDamage(error) {
      suspectDamage(ledgerFile)
      // Before that, the start itself deals with it.
      if (isReachable) fail(error)
    },
  })
  unfinished.defer(product.close)

  onStage('starting')
  const runtimeInstanceId = randomUUID()
  const token = randomBytes(32).toString('base64url')
  const grants = createExecutionGrants(deviceId)
  await removeLeftSockets(runtimeRoot)
  const place = await createSocketPlace(SOCKETS)
  unfinished.defer(place.remove)
  const lifetime = createLifetime({
    lingerMs,
    firstClientMs: FIRST_CLIENT_MS,
    isBusy: product.isBusy,
    isReachable: place.isThere,
    end,
  })
  unfinished.defer(lifetime.close)
  const [socketPath, processSocketPath] = [place.socketPath('s'), place.socketPath('p')]
  const calls = await serveOnSocket({
    socketPath,
    token,
    routes: deviceRoutes({
      handlers: grants.guard(product.handlers),
      onUnexpected: (method, error) => log.warn('call_failed', { method, ...errorTrace(error) }),
    }),
  })
  unfinished.defer(calls.close)
  const applications = await serveProcess({
    socketPath: processSocketPath,
    token,
    runtimeInstanceId,
    lifetime,
    activate(bootstrap) {
      grants.trust(bootstrap)
      product.activate(bootstrap)
      return { vaultFingerprint: vault.fingerprint() }
    },
    onFailure: (error) => log.warn('activation_failed', errorTrace(error)),
  })
  unfinished.defer(applications.close)

  const endpoint = { socketPath, processSocketPath, token, pid: process.pid, runtimeInstanceId, build }
  await writeEndpoint(runtimeRoot, endpoint)
  isReachable = true
  unfinished.defer(() => removeEndpoint(runtimeRoot))
  log.info('started', { runtimeInstanceId })

  const device = unfinished.move()
  let closed: Promise<void> | null = null
  return {
    endpoint,
    close() {
      if (!closed) log.info('ending')
      return (closed ??= device.disposeAsync())
    },
  }
}

/** A killed process can't tidy up. */
async function removeLeftSockets(runtimeRoot: string): Promise<void> {
  const folder = path.dirname((await readEndpoint(runtimeRoot))?.socketPath ?? '')
  if (path.basename(folder).startsWith(`${SOCKETS}-`)) await rm(folder, { recursive: true, force: true })
}
