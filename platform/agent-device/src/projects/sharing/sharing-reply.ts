/*
 * Encodes a reply in two parts: the generated encoder writes the small fields, and the trees are
 * appended behind them as raw length-delimited fields, which a protobuf reader accepts in any
 * order.
 */
import { create, toBinary } from '@bufbuild/protobuf'
import { BinaryWriter, WireType } from '@bufbuild/protobuf/wire'
import {
  HostedSharingArchiveSchema,
  LocalHostedSharingReplySchema,
} from '@quillstead/agent-protocol/local_hosted_sharing'
import type { Fields } from '../member/local-project.ts'

type Reply = Fields<typeof LocalHostedSharingReplySchema>

/** Trees are there encoded already. The encoder that serves all messages takes seconds for a large one. */
export interface SharingReply extends Omit<Reply, 'fileTree' | 'archive'> {
  fileTree?: Uint8Array
  archive?: Omit<Fields<typeof HostedSharingArchiveSchema>, 'tree'> & { tree: Uint8Array }
}

export function sharingReply({ fileTree, archive, ...rest }: SharingReply): Uint8Array {
  const { field } = LocalHostedSharingReplySchema
  const reply = new BinaryWriter().raw(
    toBinary(LocalHostedSharingReplySchema, create(LocalHostedSharingReplySchema, rest)),
  )
  // An absent tree writes no field, while an empty one is still written, with length zero.
  if (fileTree) reply.tag(field.fileTree.number, WireType.LengthDelimited).bytes(fileTree)
  if (archive) {
    const { tree, ...described } = archive
    // The archive needs a writer of its own, since its length stands before its bytes and has to
    // cover the described fields and the tree together.
    const inner = new BinaryWriter()
      .raw(toBinary(HostedSharingArchiveSchema, create(HostedSharingArchiveSchema, described)))
      .tag(HostedSharingArchiveSchema.field.tree.number, WireType.LengthDelimited)
      .bytes(tree)
    reply.tag(field.archive.number, WireType.LengthDelimited).bytes(inner.finish())
  }
  return reply.finish()
}
