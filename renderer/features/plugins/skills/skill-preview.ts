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

const CHANGED = 'checkout changed'

export function createSkillPreviewClient({ invoke, runtime, changes }: SkillCommandDependencies): SkillPreviewClient {
  async function ask(operation: string, request: object): Promise<PreviewReply> {
    await ensureProductReadable(runtime, 'skill_product', `preview_${operation}`)
    return (await invoke<PreviewReply | null>(`agent_runtime_skill_preview_${operation}`, { request })) ?? {}
  }

  async function commit(
    operation: 'save' | 'install',
    { previewId: id, expectedRevision, idempotencyKey: key }: SkillPreviewCommit,
  ): Promise<SkillPreviewCommitResult> {
    const previewId = previewIdOf(id)
    const revision = skillCounter(expectedRevision)
    const idempotencyKey = requiredText(key, 'idempotencyKey')
    const reply = await ask(operation, { previewId, expectedRevision: BigInt(revision), idempotencyKey })
    changes.tell()
    const preview = validateSkillPreview(reply.preview, previewId)
    const isExpected = preview.revision === revision && preview.status === 'ready' && preview.validationPassed
    if (!isExpected) refuse('saved checkout')
    const item = validateRuntimeSkillItem(reply.skill)
    if (!isFrom(preview, item) || (operation === 'install' && !item.enabled)) refuse('saved package')
    return { preview, skill: toRuntimeLibrarySkill(reply.skill), createdVersion: flagOf(reply.createdVersion) }
  }

  return {
    async inspectSkillPreview(id) {
      const previewId = requiredText(id, 'previewId')
      const reply = await ask('inspect', { previewId })
      const preview = validateSkillPreview(reply.preview, previewId)
      const resources = validateSkillResources(reply.resources)
      const instructions = instructionsAmong(resources)
      return instructions && instructions.size > 0 ? Object.freeze({ preview, resources }) : refuse('instructions')
    },

    async readSkillPreviewResource({ inspection, path: wanted }) {
      const path = requiredText(wanted, 'path')
      const { previewId } = inspection.preview
      const known = inspection.resources.find((resource) => resource.path === path)
      if (!known) throw new Error('The skill package had no such file when it was inspected')
      const reply = await ask('read_resource', { previewId, path })
      const preview = validateSkillPreview(reply.preview, previewId)
      if (!isSameRecord(preview, inspection.preview)) refuse(CHANGED)
      const resource = validateSkillResource(reply.resource)
      requireSameResource(resource, known)
      const bytes = skillContentBytes(reply.content)
      if (bytes.length !== resource.size) invalid('Skill content length')
      return { preview, resource, content: bytes.slice() }
    },

    saveSkillPreview: (request) => commit('save', request),
    installSkillPreview: (request) => commit('install', request),
  }
}

/** Whether the agent has changed the draft meanwhile, so that it has to be inspected again. */
export function isOutdatedPreview(error: unknown): boolean {
  return codeOf(error) === 'RUNTIME_CONFLICT' || memberOf(memberOf(error, 'details'), 'field') === fieldOf(CHANGED)
}

/** What the device answers, before anybody has tested it. */
interface PreviewReply {
  readonly preview?: unknown
  readonly resources?: unknown
  readonly resource?: unknown
  readonly content?: unknown
  readonly skill?: unknown
  readonly createdVersion?: unknown
}

function isFrom({ identityKey, targetSkillId }: SkillPreviewRecord, skill: RuntimeSkillItem): boolean {
  const isTarget = targetSkillId === undefined || skill.skillId === targetSkillId
  return skill.saved && skill.mutable && isTarget && keyOfSkillRef(skill.skillRef) === identityKey
}
