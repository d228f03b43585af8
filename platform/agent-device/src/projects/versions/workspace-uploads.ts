import type { MessageInitShape } from '@bufbuild/protobuf'
import { sameBytes } from '@quillstead/agent-protocol/codec'
import type {
  BeginWorkspaceUpload,
  HostedUploadKind,
  WorkspaceUploadProgressSchema,
  WriteWorkspaceUpload,
} from '@quillstead/agent-protocol/hosted_workspace_transfer'
import { HomeRefusal, REFUSAL } from '../contract.ts'
import type { ContentReceiver, KeptContents } from '../kept-contents.ts'

/** What a member brings to a project. What is there already needn't come again. */
export interface WorkspaceUploads {
  /** Whoever begins the same upload again goes on with it. */
  begin(upload: BeginWorkspaceUpload): Promise<Progress>
  write(piece: WriteWorkspaceUpload): Promise<Progress>
  finish(transferId: string): Promise<Progress>
  /** The digest of a content that has arrived as a whole. */
  finished(transferId: string, kind: HostedUploadKind): Uint8Array
  close(transferId: string): Promise<void>
  closeAll(): void
}

type Progress = Exclude<MessageInitShape<typeof WorkspaceUploadProgressSchema>, { $typeName: string }>

/** Pages bring one content after the other. */
const MAX_UPLOADS = 16

interface Upload extends Pick<BeginWorkspaceUpload, 'kind' | 'byteLength'> {
  sha256: Uint8Array
  /** Null once the content is there. */
  receiver: Promise<ContentReceiver> | null
}

export function createWorkspaceUploads(contents: KeptContents): WorkspaceUploads {
  const uploads = new Map<string, Upload>()

  function find(transferId: string): Upload {
    const upload = uploads.get(transferId)
    if (!upload) throw new HomeRefusal(REFUSAL.closed)
    return upload
  }

  async function progressOf(transferId: string): Promise<Progress> {
    const { byteLength, receiver } = find(transferId)
    const written = receiver ? BigInt((await receiver).written) : byteLength
    return { transferId: { value: transferId }, byteLength, written, complete: receiver === null }
  }

  async function close(transferId: string): Promise<void> {
    const upload = uploads.get(transferId)
    uploads.delete(transferId)
    await (await upload?.receiver)?.discard()
  }

  return {
    close,

    begin({ transferId, kind, digest, byteLength }) {
      const id = transferId!.value
      const sha256 = digest!.value
      const known = uploads.get(id)
      const knownLength = contents.lengthOf(sha256)
      const isSame =
        !known || (known.kind === kind && sameBytes(known.sha256, sha256) && known.byteLength === byteLength)
      if (!isSame || (knownLength !== undefined && BigInt(knownLength) !== byteLength)) {
        throw new HomeRefusal(REFUSAL.invalid)
      }
      if (!known) {
        if (uploads.size >= MAX_UPLOADS) throw new HomeRefusal(REFUSAL.tooMuch)
        const receiver = knownLength === undefined ? contents.receive(sha256, Number(byteLength)) : null
        uploads.set(id, { kind, sha256, byteLength, receiver })
        receiver?.catch(() => uploads.delete(id))
      }
      return progressOf(id)
    },

    async write({ transferId, offset, content }) {
      const id = transferId!.value
      // Pieces wait here in the order in which they came.
      const receiver = await find(id).receiver
      const end = offset + BigInt(content.length)
      const isNext = receiver && offset === BigInt(receiver.written) && end <= find(id).byteLength
      if (!isNext) throw new HomeRefusal(REFUSAL.invalid)
      await receiver.write(Number(offset), content)
      return { ...(await progressOf(id)), written: end }
    },

    async finish(transferId) {
      const upload = find(transferId)
      const receiver = await upload.receiver
      if (receiver) {
        if (BigInt(receiver.written) !== upload.byteLength) throw new HomeRefusal(REFUSAL.invalid)
        await receiver.finish().catch(() => {
          uploads.delete(transferId)
          throw new HomeRefusal(REFUSAL.invalid)
        })
        upload.receiver = null
      }
      return progressOf(transferId)
    },

    finished(transferId, wanted) {
      const { kind, sha256, receiver } = find(transferId)
      if (kind !== wanted || receiver) throw new HomeRefusal(REFUSAL.invalid)
      return sha256
    },

    closeAll: () => [...uploads.keys()].forEach((id) => void close(id).catch(() => {})),
  }
}
