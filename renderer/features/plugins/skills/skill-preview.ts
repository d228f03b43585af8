/*
 * Lets the user look at a drafted skill, read its files and take it over, by commands to the
 * device. An inspection comes first: it is handed back for reading files, and its revision is what
 * a commit expects. Each answer is validated and then held against what was asked or seen before,
 * so that a draft which has moved on isn't mistaken for the inspected one. Saving and installing
 * share one path, and tell the lists of skills once the command has gone through.
 */
import { invalid } from '@quillstead/agent-runtime-product-client/scalars'
import {
  instructionsAmong,
  keyOfSkillRef,
  type RuntimeSkillItem,
  skillContentBytes,
  skillCounter,
  type SkillResourceDescriptor,
  validateRuntimeSkillItem,
  validateSkillResource,
  validateSkillResources,
} from '@quillstead/skill-package/skill-contract'
import type { InvokeCommand } from '../../../agent-runtime/port/device-commands.ts'
import { codeOf, memberOf } from '../../../shell/diagnostics/thrown-values.ts'
import { ensureProductReadable } from '../read-gate.ts'
import { type RuntimeLibrarySkill, toRuntimeLibrarySkill } from './runtime-library-skill.ts'
import { requiredText, type SkillCommandDependencies } from './runtime-skill-catalog.ts'
import { isSameRecord, requireSameResource } from './same-records.ts'
import {
  fieldOf,
  flagOf,
  previewIdOf,
  refuse,
  type SkillPreviewRecord,
  validateSkillPreview,
} from './skill-preview-record.ts'

/** The skills that the agent has drafted: the user looks at one, and takes it over. */
export interface SkillPreviewClient {
  inspectSkillPreview(previewId: string): Promise<SkillPreviewInspection>
  /** Fails when the agent has changed the draft since it was inspected. */
  readSkillPreviewResource(request: { inspection: SkillPreviewInspection; path: string }): Promise<SkillPreviewFile>
  saveSkillPreview(request: SkillPreviewCommit): Promise<SkillPreviewCommitResult>
  /** Saves it, and lets the agent use it. */
  installSkillPreview(request: SkillPreviewCommit): Promise<SkillPreviewCommitResult>
}

export interface SkillPreviewInspection {
  readonly preview: SkillPreviewRecord
  readonly resources: readonly SkillResourceDescriptor[]
}

export interface SkillPreviewFile {
  readonly preview: SkillPreviewRecord
  readonly resource: SkillResourceDescriptor
  readonly content: Uint8Array<ArrayBuffer>
}

export interface SkillPreviewCommit {
  previewId: string
  /** That of the inspected draft. */
  expectedRevision: string
  /** One for each decision of the user. Its repetitions keep it. */
  idempotencyKey: string
}

export interface SkillPreviewCommitResult {
  readonly preview: SkillPreviewRecord
  readonly skill: RuntimeLibrarySkill
  readonly createdVersion: boolean
}

/**
 * Used both to refuse and to recognize the refusal in `isOutdatedPreview`, so the two can't drift
 * apart.
 */
const CHANGED = 'checkout changed'

export function createSkillPreviewClient({ invoke, runtime, changes }: SkillCommandDependencies): SkillPreviewClient {
  // Every command waits for the read gate first, and isn't sent if that rejects. The gate gets the
  // command without its prefix: `agent_runtime_skill_preview_save` becomes `preview_save`.
  const ask: InvokeCommand = async (command, ...payload) => {
    await ensureProductReadable(runtime, 'skill_product', command.replace('agent_runtime_skill_', ''))
    return invoke(command, ...payload)
  }

  async function commit(
    command: 'agent_runtime_skill_preview_save' | 'agent_runtime_skill_preview_install',
    { previewId: id, expectedRevision, idempotencyKey: key }: SkillPreviewCommit,
  ): Promise<SkillPreviewCommitResult> {
    // The three inputs are checked before anything is sent, so a bad one fails without having
    // changed a skill.
    const previewId = previewIdOf(id)
    const revision = skillCounter(expectedRevision)
    const idempotencyKey = requiredText(key, 'idempotencyKey')
    const request = { previewId, expectedRevision: BigInt(revision), idempotencyKey }
    const reply = await ask(command, { request })
    // Told before the answer is checked: the command has succeeded by now, and lists have to learn
    // of it even if the answer is refused below.
    changes.tell()
    const preview = validateSkillPreview(reply.preview, previewId)
    // The answer must still show the revision that the user agreed to. If they inspected 3 and the
    // answer says 4, it is refused.
    const isExpected = preview.revision === revision && preview.status === 'ready' && preview.validationPassed
    if (!isExpected) refuse('saved checkout')
    const item = validateRuntimeSkillItem(reply.skill)
    // Installing also has to leave the skill enabled. After saving, either state is accepted.
    if (!isFrom(preview, item) || (command === 'agent_runtime_skill_preview_install' && !item.enabled))
      refuse('saved package')
    return { preview, skill: toRuntimeLibrarySkill(reply.skill), createdVersion: flagOf(reply.createdVersion) }
  }

  return {
    async inspectSkillPreview(id) {
      const previewId = requiredText(id, 'previewId')
      const reply = await ask('agent_runtime_skill_preview_inspect', { request: { previewId } })
      const preview = validateSkillPreview(reply.preview, previewId)
      const resources = validateSkillResources(reply.resources)
      const instructions = instructionsAmong(resources)
      // A draft without instructions, or with empty ones, is refused here and never reaches the
      // user as an inspection.
      return instructions && instructions.size > 0 ? Object.freeze({ preview, resources }) : refuse('instructions')
    },

    async readSkillPreviewResource({ inspection, path: wanted }) {
      const path = requiredText(wanted, 'path')
      const { previewId } = inspection.preview
      const known = inspection.resources.find((resource) => resource.path === path)
      // Decided from the inspection alone, before the device is asked.
      if (!known) throw new Error('The skill package had no such file when it was inspected')
      const reply = await ask('agent_runtime_skill_preview_read_resource', { request: { previewId, path } })
      const preview = validateSkillPreview(reply.preview, previewId)
      // Any difference in the record counts, not just the revision: a new status or a later time
      // of change is enough.
      if (!isSameRecord(preview, inspection.preview)) refuse(CHANGED)
      const resource = validateSkillResource(reply.resource)
      // The file's own description has to match too, and then its bytes have to be as many as that
      // description says.
      requireSameResource(resource, known)
      const bytes = skillContentBytes(reply.content)
      if (bytes.length !== resource.size) invalid('Skill content length')
      // `slice` copies the bytes, so the caller's content has a buffer of its own.
      return { preview, resource, content: bytes.slice() }
    },

    saveSkillPreview: (request) => commit('agent_runtime_skill_preview_save', request),
    installSkillPreview: (request) => commit('agent_runtime_skill_preview_install', request),
  }
}

/** Whether the agent has changed the draft meanwhile, so that it has to be inspected again. */
export function isOutdatedPreview(error: unknown): boolean {
  // Two ways lead here: the runtime reports a conflict, or reading a file found another record
  // than the inspected one.
  return codeOf(error) === 'RUNTIME_CONFLICT' || memberOf(memberOf(error, 'details'), 'field') === fieldOf(CHANGED)
}

/**
 * Whether the saved skill is the one this draft describes. A new skill has no target, so any id
 * will do, but its key has to match in both cases.
 */
function isFrom({ identityKey, targetSkillId }: SkillPreviewRecord, skill: RuntimeSkillItem): boolean {
  const isTarget = targetSkillId === undefined || skill.skillId === targetSkillId
  return skill.saved && skill.mutable && isTarget && keyOfSkillRef(skill.skillRef) === identityKey
}
