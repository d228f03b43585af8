/*
 * Turns calls on an artifact into shell commands, in two groups that treat failures differently.
 * Commands that make, open, show or export a file go through a wrapper that rewords the failures
 * it knows for the user. Commands for publication go to the shell directly, and their errors
 * arrive unchanged. Parts read for publication are brought into one byte form before the page gets
 * them.
 */
import type {
  ArtifactMaterialization,
  ArtifactPublicationDescriptor,
  ArtifactPublicationSource,
} from '@quillstead/types/artifacts'
import type { LocalOpenMethod } from '@quillstead/types/workspace-files'
import { codeOf, messageOf } from '../../shell/diagnostics/thrown-values.ts'
import { type MessageKey, translate } from '../../shell/text/translate.ts'
import type { InvokeCommand } from './device-commands.ts'

/** Artifacts as files on this computer, to be opened by the user or uploaded by the page. */
export interface ArtifactFileCommands {
  materializeArtifact(conversationId: string, artifactId: string): Promise<ArtifactMaterialization>
  /** The applications that can open it. */
  listArtifactOpenMethods(conversationId: string, artifactId: string): Promise<LocalOpenMethod[]>
  /**
   * Without a method the shell gets `undefined` for it and is left to choose how to open the file.
   */
  openArtifact(conversationId: string, artifactId: string, method?: LocalOpenMethod): Promise<ArtifactMaterialization>
  /** Shows the file in its folder. */
  revealArtifact(conversationId: string, artifactId: string): Promise<ArtifactMaterialization>
  exportArtifact(
    conversationId: string,
    artifactId: string,
    destinationDir: string,
  ): Promise<ArtifactMaterialization & { exportedPath: string }>

  getArtifactPublicationSource(conversationId: string, artifactId: string): Promise<ArtifactPublicationSource>
  /**
   * The expected version is handed to the shell along with the ids; nothing is compared on this
   * side.
   */
  prepareArtifactPublication(
    conversationId: string,
    artifactId: string,
    expectedVersionId: string,
  ): Promise<ArtifactPublicationDescriptor>
  /**
   * Reads one stretch of a publication, named by its handle. The hash is passed on as the shell
   * gave it.
   */
  readArtifactPublicationPart(
    handle: string,
    offset: number,
    length: number,
  ): Promise<{ bytes: Uint8Array; sha256: string }>
  releaseArtifactPublication(handle: string): Promise<void>
}

export function createArtifactFileCommands(invoke: InvokeCommand): ArtifactFileCommands {
  // Has the same type as `invoke`, so payloads and answers stay typed by command name while
  // rejections take the detour through the rewording.
  const file: InvokeCommand = (command, ...payload) => inWordsOfThePage(invoke(command, ...payload))

  return {
    materializeArtifact: (conversationId, artifactId) =>
      file('agent_runtime_product_materialize_artifact', { conversationId, artifactId }),
    listArtifactOpenMethods: (conversationId, artifactId) =>
      file('agent_runtime_product_list_artifact_open_methods', { conversationId, artifactId }),
    openArtifact: (conversationId, artifactId, method) =>
      file('agent_runtime_product_open_artifact', { conversationId, artifactId, method }),
    revealArtifact: (conversationId, artifactId) =>
      file('agent_runtime_product_reveal_artifact', { conversationId, artifactId }),
    exportArtifact: (conversationId, artifactId, destinationDir) =>
      file('agent_runtime_product_export_artifact', { conversationId, artifactId, destinationDir }),

    // From here on `invoke` is used directly, so callers see the shell's own error and message.
    getArtifactPublicationSource: (conversationId, artifactId) =>
      invoke('agent_runtime_product_get_artifact_publication_source', { conversationId, artifactId }),
    prepareArtifactPublication: (conversationId, artifactId, expectedVersionId) =>
      invoke('agent_runtime_product_prepare_artifact_publication', { conversationId, artifactId, expectedVersionId }),
    async readArtifactPublicationPart(handle, offset, length) {
      const part = await invoke('agent_runtime_product_read_artifact_publication_part', { handle, offset, length })
      // The answer is rebuilt from two fields, so anything else the shell might send along is
      // dropped.
      return { bytes: requireBytes(part.bytes), sha256: part.sha256 }
    },
    async releaseArtifactPublication(handle) {
      // Awaited without returning, so that the caller learns of a failure but gets no answer.
      await invoke('agent_runtime_product_release_artifact_publication', { handle })
    },
  }
}

/** What keeps an artifact from being a file, or from being opened. The shell words some of it, in Chinese. */
async function inWordsOfThePage<Answer>(answer: Promise<Answer>): Promise<Answer> {
  // The `await` in the return matters: without it a rejection would leave the function without
  // passing through the catch.
  try {
    return await answer
  } catch (error) {
    const code = codeOf(error)
    const failure = FILE_FAILURES.get(code)
    // Errors with an unlisted code, or with none, go on as the same object.
    if (!failure) throw error
    const message = translate(failure, undefined, messageOf(error))
    // The code is put on the new error so that callers can still tell cases apart by it, and the
    // first error stays reachable as the cause.
    throw Object.assign(new Error(message, { cause: error }), { code })
  }
}

/**
 * Adding a code here is enough to have it reworded. The map stands below the function that uses
 * it, which works because it is read only when a command fails, after the module has loaded.
 */
const FILE_FAILURES: ReadonlyMap<unknown, MessageKey> = new Map([
  ['ARTIFACT_WORKSPACE_UNAVAILABLE', 'desktop.shared.artifacts.failure.deckFolderGone'],
  ['ARTIFACT_WORKSPACE_FILE_MISSING', 'desktop.shared.artifacts.failure.deckFileGone'],
  ['ARTIFACT_WORKSPACE_FILE_INVALID', 'desktop.shared.artifacts.failure.deckNoFile'],
  ['ARTIFACT_WORKSPACE_RECEIPT_CONFLICT', 'desktop.shared.artifacts.failure.deckElsewhere'],
  ['ARTIFACT_WORKSPACE_ACCOUNT_CHANGED', 'desktop.shared.artifacts.failure.deckAccount'],
  ['ARTIFACT_PRESENTATION_MANIFEST_INVALID', 'desktop.shared.artifacts.failure.deckUnreadable'],
  // No program for such files, as a rule.
  ['MATERIALIZED_ARTIFACT_OPEN_FAILED', 'desktop.shared.artifacts.preview.openFailed'],
])

/**
 * Accepts the forms in which bytes may come over from the shell. The first two share memory with
 * what came in, while a plain array is copied. An empty array gives zero bytes, not an error.
 */
function requireBytes(value: unknown): Uint8Array {
  if (value instanceof Uint8Array) return value
  if (value instanceof ArrayBuffer) return new Uint8Array(value)
  // Checked number by number because `Uint8Array.from` doesn't fail on bad values but wraps them:
  // 256 would become 0 and -1 would become 255. So [0, 255] passes, while [256] or [1.5] ends in
  // the error below.
  if (Array.isArray(value) && value.every((byte) => Number.isInteger(byte) && byte >= 0 && byte <= 255)) {
    return Uint8Array.from(value as number[])
  }
  throw new Error('Artifact publication part bytes are invalid')
}
