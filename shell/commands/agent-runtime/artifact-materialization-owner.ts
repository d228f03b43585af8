/*
 * Turns a request that names an artifact and its conversation into a file. The ids are checked
 * first, then the device generation and the account are noted, the artifact is looked up, and its
 * bytes are read and handed to the materializer. One check, assertCurrent, compares both notes
 * with the present before each read and before the handover, and it travels with a workspace
 * destination. Errors with a code in DELIVERY_ERRORS leave with a message for the user, others
 * unchanged.
 */
import type { ProductContext } from '@quillstead/native-device-host/runtime/background-device-runtime'
import type { ContentRef } from '@quillstead/types/product-record'
import { trimmedText } from '@quillstead/types/untested-values'
import type { ArtifactDestination, ArtifactMaterializer } from '../../agent-runtime-device/artifact-materializer.ts'
import type { RuntimeProductPort } from '../../agent-runtime-device/product-port/runtime-product-port.ts'
import { resolveArtifactFile } from './artifact-manifests.ts'
import { AgentRuntimeDeviceCommandError, safeErrorCode } from './command-error.ts'
import type { MaterializeArtifact, Payload } from './handler-state.ts'

export interface MaterializationOwnerDependencies {
  runtime: { productContext(): ProductContext }
  productPort(): Pick<RuntimeProductPort, 'getArtifact' | 'getConversation' | 'readContent'>
  artifactMaterializer: Pick<ArtifactMaterializer, 'materialize'>
  /** Otherwise presentations stay in the cache like everything else. */
  deliverArtifactsToWorkspace: boolean
  /** Another number after each change of the device or of whom it works for. */
  currentGeneration(): number
}

/**
 * The one way by which an artifact becomes a file. It writes nothing for an account that has signed out meanwhile, or
 * for a device process that has been replaced.
 */
export function createArtifactMaterializationOwner(
  dependencies: MaterializationOwnerDependencies,
): MaterializeArtifact {
  const { runtime, productPort, artifactMaterializer, deliverArtifactsToWorkspace, currentGeneration } = dependencies

  async function materialize(payload: Payload) {
    const artifactId = trimmedText(payload.artifactId)
    const conversationId = trimmedText(payload.conversationId)
    if (!artifactId || !conversationId) {
      throw new AgentRuntimeDeviceCommandError('ARTIFACT_MATERIALIZATION_IDENTITY_REQUIRED')
    }
    // Both are noted before the first await. Taken later, a change during getArtifact would count
    // as the starting state and go unnoticed.
    const generation = currentGeneration()
    const account = fileOwnerKey(runtime.productContext())
    const assertCurrent = () => {
      if (currentGeneration() === generation && fileOwnerKey(runtime.productContext()) === account) return
      throw new AgentRuntimeDeviceCommandError('ARTIFACT_WORKSPACE_ACCOUNT_CHANGED')
    }

    const port = productPort()
    const { artifact } = await port.getArtifact(artifactId)
    // The conversation id goes on to the content reads and the workspace destination, so a
    // mismatch has to end here, before any content is read.
    if (artifact.artifact_id !== artifactId || artifact.conversation_id !== conversationId) {
      throw new AgentRuntimeDeviceCommandError('ARTIFACT_CONVERSATION_AUTHORITY_MISMATCH')
    }
    let workspace: ArtifactDestination | undefined
    if (deliverArtifactsToWorkspace && artifact.kind === 'presentation') {
      const { workspace_id } = await port.getConversation(conversationId)
      // A conversation without a workspace still gives a destination, with null as its id;
      // undefined is left for artifacts that get none.
      workspace = { workspaceId: workspace_id ?? null, conversationId, account, assertCurrent }
    }

    // resolveArtifactFile gets this function too, so what it reads through it passes the same
    // check.
    const read = async (reference: ContentRef) => {
      assertCurrent()
      return port.readContent(reference, undefined, conversationId)
    }
    const root = await read(artifact.current_version_view.content_ref)
    const file = await resolveArtifactFile(artifact, root, read)
    // The check in read comes before the request, so a change during the last read shows only
    // here.
    assertCurrent()
    if (!file) return artifactMaterializer.materialize({ artifact, bytes: root, workspace })

    const { title, reference, bytes } = file
    // The reference has to match the bytes that are handed over; copies leave the fetched artifact
    // as it was.
    const current_version_view = { ...artifact.current_version_view, content_ref: reference }
    return artifactMaterializer.materialize({
      artifact: { ...artifact, title, current_version_view },
      bytes,
      workspace,
    })
  }

  return async (payload) => {
    try {
      // Without this await a rejection would pass by the catch below.
      return await materialize(payload)
    } catch (error) {
      // A failure without a usable code gets the generic one, which has no entry in the map, so
      // the original error is rethrown.
      const code = safeErrorCode(error)
      const message = DELIVERY_ERRORS.get(code)
      throw message ? new AgentRuntimeDeviceCommandError(code, { message }) : error
    }
  }
}

/** Tells apart whose files lie where. */
export function fileOwnerKey({ actor }: Pick<ProductContext, 'actor'>): string {
  // Joined as plain text, "a" with "bc" and "ab" with "c" would give the same key; the array keeps
  // them apart.
  return JSON.stringify([actor.tenantId, actor.principalId])
}

/** What the user can do something about. */
const DELIVERY_ERRORS: ReadonlyMap<string, string> = new Map([
  ['ARTIFACT_WORKSPACE_UNAVAILABLE', 'PPT 所属项目目录不可用，请恢复项目目录后重试'],
  ['ARTIFACT_WORKSPACE_FILE_MISSING', '已保存的 PPT 文件已被移走或删除，请先恢复文件'],
  ['ARTIFACT_WORKSPACE_FILE_INVALID', '已保存的 PPT 路径不再是普通文件，无法打开'],
  ['ARTIFACT_WORKSPACE_RECEIPT_CONFLICT', 'PPT 文件保存记录与当前版本不一致，无法打开'],
  ['ARTIFACT_WORKSPACE_ACCOUNT_CHANGED', '登录状态已改变，请重新打开 PPT'],
])
