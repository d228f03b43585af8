import { toBinary } from '@bufbuild/protobuf'
import { decodeStrict, sameEncoding } from '@quillstead/agent-protocol/codec'
import { type WorkspaceSnapshot, WorkspaceSnapshotSchema } from '@quillstead/agent-protocol/hosted_project'
import {
  type LocalWorkspaceEdit,
  LocalWorkspaceEditPhase,
} from '@quillstead/agent-protocol/local_hosted_workspace_edit'
import type { HostedProjectCodec } from '@quillstead/project-codec/codec'
import { type DraftFiles, draftOfCandidate, type EditDraft, type EditSelection } from './edit-candidate-draft.ts'
import type { ExecuteHostedAction } from '../session/local-hosted-bridge.ts'
import { requireIdentifier } from '../require-identifier.ts'
import { ensureEdit } from './local-replica-records.ts'
import { type EditOperation, type ReplicatedProject, WorkspaceEditRequests } from './workspace-edit-requests.ts'

export type { DraftFiles, EditDraft, EditSelection }

export interface EditOptions {
  execute: ExecuteHostedAction
  project: ReplicatedProject
  codec: HostedProjectCodec
  /** Shows the directory of an edit in the system's file manager. */
  reveal: (consentId: string, editId: string) => Promise<void>
}

const MAX_EDITS = 16

/**
 * Edits of a project's files outside the application: the device puts one version into a directory of its own, and takes
 * down what has become of it. A consent selects the copy that an edit belongs to.
 */
export class LocalWorkspaceEdits {
  readonly #requests: WorkspaceEditRequests
  readonly #reveal: EditOptions['reveal']

  constructor({ execute, project, codec, reveal }: EditOptions) {
    this.#requests = new WorkspaceEditRequests(execute, project, codec)
    this.#reveal = reveal
  }

  async list(consentId: string): Promise<LocalWorkspaceEdit[]> {
    const { sessions } = await this.#requests.ask(consentId, { case: 'list', value: {} }, 'history')
    ensureEdit(sessions.length <= MAX_EDITS)
    const edits = sessions.map((edit) => this.#requests.check(consentId, edit))
    ensureEdit(new Set(edits.map(({ editId }) => editId!.value)).size === edits.length)
    return edits
  }

  async open(consentId: string, baseline: WorkspaceSnapshot, editId: string): Promise<LocalWorkspaceEdit> {
    const copy = decodeStrict(WorkspaceSnapshotSchema, toBinary(WorkspaceSnapshotSchema, baseline))
    const value = { editId: { value: requireIdentifier(editId) }, baseline: copy }
    const edit = await this.#change(consentId, editId, { case: 'open', value })
    ensureEdit(sameEncoding(WorkspaceSnapshotSchema, edit.baseline!, copy))
    return edit
  }

  /** Takes down what the directory holds now. */
  async capture(consentId: string, editId: string, candidateId: string): Promise<LocalWorkspaceEdit> {
    const ids = { editId: { value: requireIdentifier(editId) }, candidateId: { value: requireIdentifier(candidateId) } }
    const edit = await this.#change(consentId, editId, { case: 'capture', value: ids })
    ensureEdit(edit.candidates.some((candidate) => candidate.candidateId?.value === candidateId))
    return edit
  }

  async discard(consentId: string, editId: string): Promise<LocalWorkspaceEdit> {
    const value = { editId: { value: requireIdentifier(editId) } }
    const edit = await this.#change(consentId, editId, { case: 'discard', value })
    ensureEdit(edit.phase >= LocalWorkspaceEditPhase.DISCARDING)
    return edit
  }

  async reveal(consentId: string, editId: string): Promise<void> {
    this.#requests.requireCurrent()
    await this.#reveal(requireIdentifier(consentId), requireIdentifier(editId))
    this.#requests.requireCurrent()
  }

  /** Makes a draft of what a capture has taken down. Its contents stay on the device until it is released. */
  draft(selection: EditSelection, files: DraftFiles, signal: AbortSignal): Promise<EditDraft> {
    return draftOfCandidate(this.#requests, selection, files, signal)
  }

  async #change(consentId: string, editId: string, operation: EditOperation): Promise<LocalWorkspaceEdit> {
    const edit = this.#requests.check(consentId, await this.#requests.ask(consentId, operation, 'state'))
    ensureEdit(edit.editId?.value === editId)
    return edit
  }
}
