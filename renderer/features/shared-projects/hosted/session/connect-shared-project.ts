/*
 * Builds a connection step by step: control lane, binding, content and ledger lanes, connection,
 * ledger watch. The binding is read over the control lane before the others are opened, so a home
 * of another project gets no further. Whatever has been opened is noted as it comes, and a failure
 * or an abort at any step closes it all.
 */
import { toBinary } from '@bufbuild/protobuf'
import { decodeReply, sameBytes } from '@quillstead/agent-protocol/codec'
import { ProjectWorkspaceScopeSchema } from '@quillstead/agent-protocol/common'
import { WorkspaceHomeBindingSchema } from '@quillstead/agent-protocol/hosted_project'
import type { HostedProjectCodec } from '@quillstead/project-codec/codec'
import type { RecordPipe, RelayLanePurpose } from '../ports.ts'
import { FAILURE, SharedProjectError } from '../shared-errors.ts'
import { watchSharedLedger } from './shared-ledger-watch.ts'
import { SharedProductChannel } from '../lanes/shared-product-channel.ts'
import { type LocalProjectPort, SharedProjectConnection } from './shared-project-connection.ts'

/**
 * Opens the lanes to a project's home, and makes sure that it is the home of the encoded scope. The port belongs to the
 * connection, and is closed when none comes of it. Once it is there, the signal means nothing more to it.
 */
export async function connectSharedProject(
  port: LocalProjectPort,
  codec: HostedProjectCodec,
  scope: Uint8Array,
  signal: AbortSignal,
): Promise<SharedProjectConnection> {
  // Shared by openLane and abandon, so that clean-up reaches the lanes opened so far.
  const lanes: RecordPipe[] = []
  let connection: SharedProjectConnection | undefined

  const openLane = async (purpose: RelayLanePurpose) => {
    const lane = await port.openRelayLane(purpose)
    // Noted before the signal is checked: a lane that arrives after an abort missed the first
    // clean-up and is closed by the one in the catch block.
    lanes.push(lane)
    signal.throwIfAborted()
    return lane
  }
  // Can run twice after an abort, once from the listener and once from the catch block.
  const abandon = () => {
    port.close()
    for (const lane of lanes) lane.close()
  }

  signal.addEventListener('abort', abandon, { once: true })
  try {
    // The listener does not fire for a signal that was aborted earlier, so that case is caught
    // here and still closes the port.
    signal.throwIfAborted()
    const control = new SharedProductChannel(await openLane('control'), codec)
    const binding = await readBinding(control, codec, scope, signal)
    const content = await openLane('content')
    const ledger = await openLane('ledger')
    if (!port.isAuthorityReady()) throw new SharedProjectError(FAILURE.notAllowed)

    const made = new SharedProjectConnection({ port, codec, binding, control, content, ledger })
    // Set before the ledger is watched, so that a failure there closes the connection with its
    // reason.
    connection = made
    const notify = (conversationId?: string) => made.notify(conversationId)
    await watchSharedLedger(ledger, codec, notify, (reason) => made.close(reason))
    return made
  } catch (error) {
    // What failed because of the signal failed for its reason.
    const reason: unknown = signal.aborted ? signal.reason : error
    connection?.close(reason)
    abandon()
    throw reason
  } finally {
    // From here on an abort no longer reaches the port or the lanes.
    signal.removeEventListener('abort', abandon)
  }
}

async function readBinding(
  control: SharedProductChannel,
  codec: HostedProjectCodec,
  scope: Uint8Array,
  signal: AbortSignal,
): Promise<Uint8Array> {
  const result = await control.request({ case: 'project', value: {} }, { signal })
  if (result.case !== 'project') throw new SharedProjectError(FAILURE.invalid, 'Missing shared project binding')
  // The same copy is validated, compared and returned, so the connection gets exactly the bytes
  // that were checked.
  const binding = result.value.canonicalHomeBinding.slice()
  codec.validateWorkspaceHomeBinding(binding)
  const { scope: answered } = decodeReply(WorkspaceHomeBindingSchema, binding)
  // The scope from the answer is encoded again, so the given one must come from the same schema
  // for the bytes to agree.
  if (answered && sameBytes(toBinary(ProjectWorkspaceScopeSchema, answered), scope)) return binding
  throw new SharedProjectError(FAILURE.notAllowed, 'Home replied for another project')
}
