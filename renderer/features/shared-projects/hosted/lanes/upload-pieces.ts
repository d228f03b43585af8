import type { HostedUploadProgress } from '@quillstead/agent-protocol/hosted_product_command'
import { WORKSPACE_CHUNK_BYTES } from '@quillstead/types/shared-project-limits'
import { throwIfReadAborted } from '../../../../shell/support/abortable-read.ts'

export interface UploadPiece {
  transferId: { value: string }
  offset: bigint
  content: Uint8Array
}

/** Gives what the home has of the upload, if it says so at all. */
type Progress = Promise<HostedUploadProgress | undefined>

/**
 * Sends the bytes piece by piece, each once the home has confirmed all before it. Else the defect is thrown. The signal is
 * looked at between two pieces, so that none is under way when the upload is discarded.
 */
export async function uploadPieces(
  transferId: { value: string },
  bytes: Uint8Array,
  steps: { begin: () => Progress; write: (piece: UploadPiece) => Progress; defect: () => Error },
  signal?: AbortSignal,
): Promise<void> {
  const confirm = (progress: HostedUploadProgress | undefined, received: number) => {
    throwIfReadAborted(signal)
    if (progress?.transferId?.value !== transferId.value || progress.receivedBytes !== BigInt(received)) {
      throw steps.defect()
    }
  }
  throwIfReadAborted(signal)
  confirm(await steps.begin(), 0)
  for (let offset = 0; offset < bytes.length; offset += WORKSPACE_CHUNK_BYTES) {
    const content = bytes.subarray(offset, offset + WORKSPACE_CHUNK_BYTES)
    confirm(await steps.write({ transferId, offset: BigInt(offset), content }), offset + content.length)
  }
}

export async function sha256Of(bytes: Uint8Array<ArrayBuffer>): Promise<{ value: Uint8Array }> {
  return { value: new Uint8Array(await crypto.subtle.digest('SHA-256', bytes)) }
}
