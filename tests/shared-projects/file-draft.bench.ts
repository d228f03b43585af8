/*
 * Builds a draft over a large workspace tree once, then measures a single rename in it against
 * digesting the whole encoded tree. The draft is shared by all runs, so each run starts from the
 * name the last one left.
 */
import { create, toBinary } from '@bufbuild/protobuf'
import { WorkspaceSnapshotSchema } from '@quillstead/agent-protocol/hosted_project'
import { WorkspaceTreeSchema } from '@quillstead/agent-protocol/hosted_workspace'
import { hostedProjectCodec as codec } from '../../packages/project-codec/src/codec.ts'
import { digest, SAMPLE_SCOPE, sampleBinding } from '../../packages/project-codec/src/records.fixture.ts'
import { FileDraft } from '../../renderer/features/shared-projects/hosted/drafts/file-draft.ts'
import type { Measure } from '../../scripts/bench/harness.ts'

/**
 * 1000 folders with 99 files each, plus the 1000 folder entries themselves, make the 100,000 in
 * the measure's name.
 */
const FOLDERS = 1000
const FILES_IN_EACH = 99

export default async function (measure: Measure) {
  const tree = create(WorkspaceTreeSchema, { schemaVersion: 1, entries: [...entries()] })
  const encoded = toBinary(WorkspaceTreeSchema, tree)
  const treeDigest = { value: codec.workspaceTreeDigest(encoded) }
  const { workspaceId } = SAMPLE_SCOPE
  const snapshot = create(WorkspaceSnapshotSchema, { workspaceId, headRevision: 1n, treeDigest })
  const draft = FileDraft.create(codec, sampleBinding(), snapshot, tree)
  let name = 'folder-0500/file-50.ts'
  await measure({
    name: 'Renaming a file in a draft of 100,000',
    run() {
      const next = `folder-0500/renamed-${draft.revision}.ts`
      draft.rename(name, next)
      // The old name is gone from the draft after a rename, so the next run has to start from this
      // one.
      name = next
    },
    peer: { name: 'digesting its tree', run: () => void codec.workspaceTreeDigest(encoded) },
    limit: { ratio: 6 },
  })
}

/**
 * Padding keeps the entries in path order as they are made: folder-0000, folder-0000/file-00.ts,
 * and so on up to folder-0999/file-98.ts.
 */
function* entries() {
  for (let folder = 0; folder < FOLDERS; folder++) {
    const directory = `folder-${String(folder).padStart(4, '0')}`
    yield { relativePath: directory, node: { case: 'directory' as const, value: {} } }
    for (let file = 0; file < FILES_IN_EACH; file++) {
      // The argument of digest runs from 1 to 99 and starts again in each folder, so a thousand
      // files share each digest.
      const value = { contentDigest: digest(1 + (file % 200)), byteLength: BigInt(file) }
      yield {
        relativePath: `${directory}/file-${String(file).padStart(2, '0')}.ts`,
        node: { case: 'file' as const, value },
      }
    }
  }
}
