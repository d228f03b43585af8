/*
 * Builds a maintenance client once the control plane is ready and the codec is loaded, and sends
 * its requests through the agent command.
 */
import { create } from '@bufbuild/protobuf'
import { LocalReplicaMaintenanceResponseSchema } from '@quillstead/agent-protocol/local_replica_maintenance'
import { desktopSessionRuntime, invokeAgentCommand } from '../../../agent-runtime/runtime.ts'
import { loadHostedProjectCodec } from '../hosted/hosted-codec-loader.ts'
import { ReplicaMaintenanceClient } from './replica-maintenance-client.ts'

/** Waits until the device of whoever is signed in answers. */
export async function connectMaintenance(signal: AbortSignal): Promise<ReplicaMaintenanceClient> {
  await desktopSessionRuntime.ensureControlPlaneReadyForRead('local_replica:maintenance')
  // Neither wait is given the signal, so an abort takes effect when the current one ends.
  signal.throwIfAborted()
  const codec = await loadHostedProjectCodec()
  signal.throwIfAborted()
  return new ReplicaMaintenanceClient(async (request) => {
    const answer = await invokeAgentCommand('agent_runtime_local_replica_maintenance', { request })
    // The client encodes the answer again, which takes a full message.
    return create(LocalReplicaMaintenanceResponseSchema, answer)
  }, codec)
}
