/*
 * Edits texts of the runtime by running one transaction per saved text. `prepare` checks that the
 * file may be edited, resolves where to write and keeps that target; `save` needs the stored
 * target and fails with `noEditContext` without it. The latest transaction is held, so saving the
 * same text on the same version again resumes it, or returns at once if it was committed.
 */
import { isTextualMediaType } from '@quillstead/artifact-contract/media-types'
import type { FileEntry } from '@quillstead/types/file-reference'
import { fileReferenceIdentityKey } from '../../workspace-files/file-reference-keys.ts'
import { ArtifactFailure } from '../model/artifact-failure.ts'
import type { EditorChoice } from '../model/editor-choice.ts'
import { editorOfQueryFile } from './local-text-editing.ts'
import {
  createProjectFileEditTransaction,
  type FileEditPort,
  type ProjectFileEditTransaction,
} from './project-file-edit-transaction.ts'
import type { ArtifactEditBase, ArtifactTextEditing } from './text-editing.ts'

/** Where a file of a conversation is edited. */
export interface ResourceEditTarget {
  nodeId: string
  scopeKind: 'conversation'
  scopeId: string
  port: FileEditPort
}

/** Writes texts that the agent runtime holds. */
export function createResourceTextEditing({
  resolveTarget,
  onCommitted,
}: {
  /**
   * Asked once for each key as long as it finds a target. A refusal isn't stored, so the next
   * `prepare` asks again.
   */
  resolveTarget(base: ArtifactEditBase): ResourceEditTarget | undefined | Promise<ResourceEditTarget | undefined>
  onCommitted?(target: ResourceEditTarget): void
}): ArtifactTextEditing {
  const targets = new Map<string, ResourceEditTarget>()
  /** Of the latest text. The same text again goes on with it. */
  let held: { key: string; transaction: ProjectFileEditTransaction } | undefined

  return {
    async prepare(base) {
      const { signal, trace } = base
      const reason = refusalOf(base)
      if (reason) {
        trace.event('edit.target.unavailable', { reason })
        return false
      }
      const key = targetKeyOf(base)
      if (targets.has(key)) {
        trace.event('edit.target.reused')
        return true
      }
      const target = await trace.step(
        'resolve_edit_target',
        async () => resolveTarget(base),
        {},
        (found) => ({
          found: found !== undefined,
          nodeId: found?.nodeId,
          writeScope: found?.scopeKind,
          writeScopeId: found?.scopeId,
        }),
      )
      // A target that was resolved after the version had ended is dropped and not stored.
      signal.throwIfAborted()
      if (target) targets.set(key, target)
      else trace.event('edit.target.unavailable', { reason: 'no_authorized_resource_target' })
      return target !== undefined
    },

    async save({ text, ...base }) {
      const { baseText, descriptor, file, signal, trace } = base
      const target = targets.get(targetKeyOf(base))
      const origin = descriptor.artifact_origin
      if (!target || !origin) throw new ArtifactFailure('noEditContext')
      const { artifact_id, version } = origin
      // The text is part of the key. Saving `a` and then `b` on version 3 makes two transactions,
      // while a second try with `a` directly after the first shares one. A new version also
      // changes the key.
      const key = JSON.stringify([fileReferenceIdentityKey(file.file_ref), artifact_id, version, text])
      // An expired session can't be resumed, so a new transaction with new ids replaces it. One
      // that has already sent its finalize isn't given up here.
      if (held?.key !== key || held.transaction.isExpired) {
        const { nodeId, port, scopeId, scopeKind } = target
        const transaction = createProjectFileEditTransaction({
          port,
          scopeId,
          nodeId,
          expectedArtifactId: artifact_id,
          baseVersion: version,
          baseText,
          text,
          signal,
          trace: trace.child({ writeScope: scopeKind, writeScopeId: scopeId }),
        })
        held = { key, transaction }
      }
      // On a failure the transaction stays in `held`. The next save of the same text continues it,
      // or gets the same error if it failed for good.
      await held.transaction.commit()
      // The text is already committed at this point. An abort keeps `onCommitted` from being
      // called but undoes nothing.
      signal.throwIfAborted()
      onCommitted?.(target)
    },
  }
}

/** How the text of a file is edited that the agent runtime holds. Undefined for all others. */
export function queryFileEditFormat(file: FileEntry): EditorChoice | undefined {
  return isHeldByRuntime(file) && isAlive(file) ? editorOfQueryFile(file) : undefined
}

/** Why the text can't be edited, for the log. */
function refusalOf({ descriptor, file, read }: ArtifactEditBase): string | undefined {
  // The first reason that applies is the one logged. The checks run from the file's source and
  // availability to its format, then to what was read and to the original's media type.
  if (!isHeldByRuntime(file)) return 'immutable_source'
  if (!isAlive(file)) return 'lifecycle_readonly'
  if (!queryFileEditFormat(file)?.editable) return 'unsupported_text_format'
  if (read.editable === false || read.isBinary) return 'representation_readonly'
  if (!descriptor.artifact_origin) return 'missing_artifact_origin'
  return isTextualMediaType(descriptor.primary.media_type) ? undefined : 'non_text_original'
}

function isHeldByRuntime({ file_ref }: FileEntry): boolean {
  return file_ref.source.kind === 'resource' || file_ref.source.kind === 'artifact'
}

function isAlive({ availability }: FileEntry): boolean {
  return availability === 'draft' || availability === 'available'
}

function targetKeyOf({ descriptor, file }: Pick<ArtifactEditBase, 'descriptor' | 'file'>): string {
  // The artifact's version is left out, unlike in the key that `save` builds, so a stored target
  // isn't tied to one artifact version. A missing artifact becomes `null`.
  return JSON.stringify([fileReferenceIdentityKey(file.file_ref), descriptor.artifact_origin?.artifact_id ?? null])
}
