/*
 * Stacks the panel for external edits above the one for replica storage, both fed by one fake
 * connection. The state changes a single thing at a time: blocked sets a prop, none removes the
 * local replica, and unavailable makes the listing of edits fail. The storage answers stay the
 * same throughout.
 */
import { create } from '@bufbuild/protobuf'
import { WorkspaceSnapshotSchema } from '@quillstead/agent-protocol/hosted_project'
import { LocalReplicaStorageSchema } from '@quillstead/agent-protocol/local_hosted_replica_storage'
import {
  type LocalWorkspaceEdit,
  LocalWorkspaceEditSchema,
} from '@quillstead/agent-protocol/local_hosted_workspace_edit'
import { defineComponent, h } from 'vue'
import ExternalEditsPanel from '../../../../renderer/features/shared-projects/drafts/ExternalEditsPanel.vue'
import ReplicaStoragePanel from '../../../../renderer/features/shared-projects/drafts/ReplicaStoragePanel.vue'
import type { LocalReplica } from '../../../../renderer/features/shared-projects/hosted/ports.ts'
import type { Scene } from '../../../kit-gallery/page/show-scenes.ts'
import { DIGEST, id, uuid } from '../sample-resources.ts'

/**
 * Shared by the panel and every sample edit. Its head revision, 8, equals the availableRevision of
 * the replica, so the copy is level with the project.
 */
const BASELINE = create(WorkspaceSnapshotSchema, { workspaceId: id(83), headRevision: 8n, treeDigest: DIGEST })
const FRAME = { style: { height: '100%', overflow: 'auto', padding: '20px 24px' }, tabindex: 0 }

/** Editing a copy with other programs, and what the copy takes. */
export default {
  states: ['usual', 'blocked', 'none', 'unavailable'],
  open(state) {
    const replica: LocalReplica = { consentId: uuid(1), placement: 1, availableRevision: 8n, phase: 'current' }
    // The four edits cover phases 2 to 5, and only the first has captured candidates.
    const edits = [edit(10, 2, [2, 1]), edit(11, 3), edit(12, 4), edit(13, 5)]
    // 1,572,864 bytes is 1.5 × 1024 × 1024, which makes one and a half mebibytes.
    const sizes = { storedBytes: 1_572_864n, reservedBytes: 10n }
    const storage = create(LocalReplicaStorageSchema, { ...sizes, collectionPhase: 2 })
    const connection = {
      localReplicas: () => (state === 'none' ? [] : [replica]),
      localWorkspaceEdits: {
        async list() {
          if (state === 'unavailable') throw new Error('offline')
          return edits
        },
        // These calls answer with edits from the same list and change nothing: discard returns the
        // fourth edit, yet a later list still holds all four.
        open: async () => edits[0]!,
        capture: async () => edits[0]!,
        discard: async () => edits[3]!,
        reveal: async () => {},
      },
      localReplicaStorage: { status: async () => storage, collect: async () => storage },
    }
    // A function, so that each render gets new vnodes rather than reusing mounted ones.
    const panels = () => [
      h('h1', 'Open studios at Rope Walk'),
      h('h2', 'Files'),
      h(ExternalEditsPanel, { connection, baseline: BASELINE, blocked: state === 'blocked' }),
      h(ReplicaStoragePanel, { connection }),
    ]
    return defineComponent(() => () => h('div', FRAME, panels()))
  },
  presses: () => ['details:nth-of-type(1) summary', 'details:nth-of-type(2) summary'],
} satisfies Scene

/**
 * Candidate ids start 20 above the edit number: edit 10 with two captures gets candidates 30 and
 * 31. Captures on edit 11 would start at 31 too, so neighbouring edits that both have captures
 * need numbers further apart.
 */
function edit(number: number, phase: number, captures: number[] = []): LocalWorkspaceEdit {
  const candidates = captures.map((captured, index) => ({ candidateId: id(number + 20 + index), phase: captured }))
  return create(LocalWorkspaceEditSchema, { editId: id(number), phase, baseline: BASELINE, candidates })
}
