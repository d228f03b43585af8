/*
 * Sends edit commands for one project to the device and lets through only answers of the expected
 * kind. `ask` looks at no more than that kind, so callers pass every edit they receive on to
 * `check`, which ties it to the consent and to the project's binding.
 */
import type { MessageInitShape } from '@bufbuild/protobuf'
import type {
  LocalWorkspaceEdit,
  LocalWorkspaceEditCommandSchema,
  LocalWorkspaceEditResult,
} from '@quillstead/agent-protocol/local_hosted_workspace_edit'
import type { HostedProjectCodec } from '@quillstead/project-codec/codec'
import type { GrantedProject } from './grant-checks.ts'
import type { ExecuteHostedAction } from '../session/local-hosted-bridge.ts'
import { checkLocalReplicaBinding, ensureEdit, validateLocalWorkspaceEdit } from './local-replica-records.ts'
import { requireIdentifier } from '../require-identifier.ts'

/** A project of which this device keeps copies. */
export interface ReplicatedProject extends GrantedProject {
  /** The encoded `WorkspaceHomeBinding`. */
  readonly binding: Uint8Array
}

export type EditOperation = NonNullable<MessageInitShape<typeof LocalWorkspaceEditCommandSchema>['operation']>
/**
 * Leaves out the unset result, so a caller can't name it as the kind that it expects.
 */
type EditResult = Exclude<LocalWorkspaceEditResult['result'], { case: undefined }>
type EditResultOf<Case> = Extract<EditResult, { case: Case }>['value']

/** Asks the device about edits of one project, and checks to whom the answers belong. */
export class WorkspaceEditRequests {
  readonly codec: HostedProjectCodec
  readonly #execute: ExecuteHostedAction
  readonly #project: ReplicatedProject

  /**
   * Throws on an invalid binding or handle, so no request is ever made with one.
   */
  constructor(execute: ExecuteHostedAction, project: ReplicatedProject, codec: HostedProjectCodec) {
    codec.validateWorkspaceHomeBinding(project.binding)
    requireIdentifier(project.projectHandle)
    this.codec = codec
    this.#execute = execute
    this.#project = project
  }

  requireCurrent(): void {
    this.#project.requireCurrent()
  }

  check(consentId: string, edit: LocalWorkspaceEdit): LocalWorkspaceEdit {
    return validateLocalWorkspaceEdit(edit, (replica) =>
      checkLocalReplicaBinding(replica, consentId, this.#project.binding, this.codec),
    )
  }

  async ask<Case extends EditResult['case']>(
    consentId: string,
    operation: EditOperation,
    expected: Case,
  ): Promise<EditResultOf<Case>> {
    this.requireCurrent()
    const { projectHandle } = this.#project
    const value = { projectHandle, consentId: { value: requireIdentifier(consentId) }, operation }
    const { workspaceEditResult } = await this.#execute({ case: 'workspaceEdit', value })
    const result = workspaceEditResult?.result
    try {
      // Inside the `try`, so that a chunk which arrives after the project stopped being current is
      // wiped too.
      this.requireCurrent()
      ensureEdit(result?.case === expected)
      // The compiler can't narrow by a generic case; the check above is what makes this cast hold.
      return result.value as EditResultOf<Case>
    } catch (error) {
      // Nobody else gets to see a refused chunk, so its bytes are cleared here. Once a chunk is
      // returned, wiping it is up to the caller.
      if (result?.case === 'chunk') result.value.content.fill(0)
      throw error
    }
  }
}
