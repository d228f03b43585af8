/*
 * Sends the skill commands to the agent and turns the replies into records for the market and the
 * composer's choice of skills. Each call waits at the read gate, invokes its command, tests the
 * reply and converts it with `toRuntimeLibrarySkill`. Importing and changing availability also
 * tell `changes`, so that others can follow. No list of skills is kept here: each listing asks the
 * device again.
 */
import { valueOf } from '@quillstead/agent-protocol/enum-words'
import * as device from '@quillstead/agent-protocol/local_runtime'
import { invalid } from '@quillstead/agent-runtime-product-client/scalars'
import {
  instructionsAmong,
  type RuntimeSkillItem,
  skillCounter,
  type SkillImportSource,
  type SkillResourceDescriptor,
  skillText,
  validateRuntimeSkillItem,
  validateSkillResource,
  validateSkillResources,
} from '@quillstead/skill-package/skill-contract'
import type { Untested } from '@quillstead/types/json-object'
import type { InvokeCommand } from '../../../agent-runtime/port/device-commands.ts'
import type { SelectableRuntimeSkill } from '../../../conversation/workbench/state/skill-options.ts'
import { ensureProductReadable, type ReadGate } from '../read-gate.ts'
import type { SkillMarketDetail, SkillMarketFile, SkillMarketItem } from '../records.ts'
import { mapWithConcurrency } from './map-with-concurrency.ts'
import { type RuntimeLibrarySkill, toRuntimeLibrarySkill } from './runtime-library-skill.ts'
import { requireSameResource, requireSameSkill } from './same-records.ts'
import type { SkillChanges } from './skill-changes.ts'
import { createSkillPresentations } from './skill-presentations.ts'

/** The skills of the agent on this device. What the device answers is tested before anybody sees it. */
export interface RuntimeSkillCatalog {
  listRuntimeSkills(): Promise<RuntimeLibrarySkill[]>
  /** Those that a message can ask for. */
  listSelectableRuntimeSkills(): Promise<SelectableRuntimeSkill[]>
  /** With the texts of all files that a model may read. */
  inspectRuntimeSkill(skill: SkillMarketItem): Promise<SkillMarketDetail>
  importRuntimeSkillArchive(archive: SkillArchiveImport): Promise<ImportedSkill>
  setRuntimeSkillAvailability(skill: SkillMarketItem, availability: SkillAvailability): Promise<RuntimeLibrarySkill>
}

export interface SkillArchiveImport {
  archivePath: string
  source?: SkillImportSource
  sourceRef?: string
  publisherRef?: string
  /** Becomes its name for the agent. */
  suggestedName?: string
  displayName?: string
  category?: string
  expectedArchiveSha256?: string
}

export interface ImportedSkill {
  readonly imported: true
  readonly name: string
  readonly displayName: string
  readonly sourceArchive: string
}

export interface SkillAvailability {
  installed: boolean
  enabled: boolean
  /** Without it, the skill leaves this device. */
  saved?: boolean
}

export interface SkillCommandDependencies {
  invoke: InvokeCommand
  runtime: ReadGate
  changes: Pick<SkillChanges, 'tell'>
}

/**
 * Holds for presentations and for files. Of 20 files, 8 are read at first, and each one that
 * finishes makes room for the next.
 */
const MAX_AT_ONCE = 8
/** Every agent has it anyway. */
const BASE_SKILL = 'quillstead-base@1'

export function createRuntimeSkillCatalog({ invoke, runtime, changes }: SkillCommandDependencies): RuntimeSkillCatalog {
  const ready = (operation: string) => ensureProductReadable(runtime, 'skill_product', operation)
  const presentationOf = createSkillPresentations((skillId) =>
    invoke('agent_runtime_skill_inspect_presentation', { request: { skillId } }),
  )

  // The reply names its skill and file, and both are compared with the inspection before the text
  // is taken, so an answer about something else isn't shown under this path. The size to test
  // against is also the inspection's.
  async function readText(skill: RuntimeSkillItem, resource: SkillResourceDescriptor): Promise<string> {
    const reply = await invoke('agent_runtime_skill_read_resource', {
      request: { skillId: skill.skillId, path: resource.path },
    })
    if (typeof reply !== 'object' || reply === null) return invalid('Skill resource response')
    requireSameSkill(validateRuntimeSkillItem(reply.skill), skill)
    requireSameResource(validateSkillResource(reply.resource), resource)
    return skillText(reply.content, resource.size)
  }

  async function fileOf(
    { skill, instructions }: RuntimeSkillInspection,
    resource: SkillResourceDescriptor,
  ): Promise<SkillMarketFile> {
    const { path, size, role, mediaType } = resource
    const file = { path, size, truncated: false, isBinary: false }
    // These came with the inspection already, so they need no further request. This has to stand
    // before the test of `modelReadable`, or they would be read again.
    if (role === 'instructions') return { ...file, content: instructions }
    if (resource.modelReadable) return { ...file, content: await readText(skill, resource) }
    // A note takes the place of the content, while `size` stays that of the real file. By the
    // media type, 'image/png' counts as binary and 'text/csv' doesn't.
    const content = `[${role}; ${mediaType}; content requires an authorized capability]`
    return { ...file, content, isBinary: !mediaType.startsWith('text/') }
  }

  return {
    async listRuntimeSkills() {
      await ready('list')
      return skillsIn(await invoke('agent_runtime_skill_list'))
    },

    async listSelectableRuntimeSkills() {
      await ready('list-selectable')
      const skills = skillsIn(
        await invoke('agent_runtime_skill_list', { request: { view: device.SkillListView.SELECTABLE } }),
      )
      // The flags are tested here as well, although the selectable view was asked for, so the
      // result doesn't rest on the device's filter alone.
      const offered = skills.filter(
        ({ installed, enabled, raw }) => installed && enabled && raw.skillRef !== BASE_SKILL,
      )
      // The order of the list is kept, but a single presentation that rejects fails the whole
      // list.
      return mapWithConcurrency(offered, MAX_AT_ONCE, async (skill) => {
        const entry = selectableOf(skill)
        // Skills of plug-ins keep the texts of their record and cost no request for a
        // presentation.
        if (entry.origin === 'plugin') return entry
        const shown = await presentationOf(validateRuntimeSkillItem(skill.raw.runtimeItem))
        // An absent title or description leaves the record's own in place, and without an icon the
        // key is left out entirely.
        return {
          ...entry,
          title: shown.displayName ?? entry.title,
          description: shown.shortDescription ?? entry.description,
          ...(shown.iconUrl && { iconUrl: shown.iconUrl }),
        }
      })
    },

    async inspectRuntimeSkill(skill) {
      // Read before the wait, so a record without any identifier fails without troubling the
      // agent.
      const skillId = skillIdOf(skill)
      await ready('inspect')
      const inspection = validateInspection(
        await invoke('agent_runtime_skill_inspect', { request: { skillId } }),
        skillId,
      )
      const files = await mapWithConcurrency(inspection.resources, MAX_AT_ONCE, (resource) =>
        fileOf(inspection, resource),
      )
      // Built from what the device has just sent, not from the `skill` passed in, which may be
      // older.
      const { name, displayName, description, source, sourceType, category, tags, identifier, raw } =
        toRuntimeLibrarySkill(inspection.received)
      const words = { name, displayName, description, source, sourceType, category, tags, identifier }
      // The wrapper that the list entry has as `raw` is taken off here: the detail carries the
      // device's record itself.
      return { ...words, files, raw: raw.runtimeItem }
    },

    async importRuntimeSkillArchive({ archivePath, source, sourceRef = '', publisherRef = '', ...wishes }) {
      const path = requiredText(archivePath, 'archivePath')
      await ready('import')
      const suggestedName = wishes.suggestedName?.trim()
      const shownName = wishes.displayName?.trim()
      const category = wishes.category?.trim()
      const sha256 = wishes.expectedArchiveSha256?.trim().toLowerCase()
      // Blank wishes are left out: "  " is trimmed to an empty string, and spreading that adds no
      // key. `sourceRef` and `publisherRef` are sent even when empty. A checksum given as "AB12"
      // goes out as "ab12".
      const request = {
        archivePath: path,
        ...(source && { source: valueOf(device.SkillImportSource, source) }),
        sourceRef,
        publisherRef,
        ...(suggestedName && { suggestedName }),
        ...(shownName && { displayName: shownName }),
        ...(category && { category }),
        ...(sha256 && { expectedArchiveSha256: sha256 }),
      }
      const reply = await invoke('agent_runtime_skill_import_archive', { request })
      // Told as soon as the command has succeeded and before the reply is tested: the device may
      // have changed even if the reply turns out unusable.
      changes.tell()
      const { name, displayName } = toRuntimeLibrarySkill(skillIn(reply))
      return { imported: true, name, displayName, sourceArchive: archivePath }
    },

    // `saved` counts as true when left out, so merely switching `enabled` doesn't ask for the
    // skill's removal.
    async setRuntimeSkillAvailability(skill, { installed, enabled, saved = true }) {
      const skillId = skillIdOf(skill)
      // The version is that of the record the caller holds, not of a fresh read, so the request
      // says which state the change was based on.
      const expectedPointerVersion = BigInt(skillCounter(rawTextOf(skill, 'pointerVersion')))
      await ready('set_availability')
      const request = { skillId, expectedPointerVersion, saved, installed, enabled }
      const reply = await invoke('agent_runtime_skill_set_availability', { request })
      changes.tell()
      return toRuntimeLibrarySkill(skillIn(reply))
    },
  }
}

/**
 * Blank counts as missing: "  x " gives "x", while "   " throws.
 */
export function requiredText(value: string | undefined, field: string): string {
  const text = value?.trim()
  if (!text) throw new Error(`A request about skills needs the field ${field}`)
  return text
}

interface RuntimeSkillInspection {
  readonly skill: RuntimeSkillItem
  /**
   * The record before validation, kept because `toRuntimeLibrarySkill` validates for itself and
   * passes the original on.
   */
  readonly received: unknown
  readonly instructions: string
  readonly resources: readonly SkillResourceDescriptor[]
}

function validateInspection(
  reply: Untested<device.SkillInspectResponse> | null,
  skillId: string,
): RuntimeSkillInspection {
  if (typeof reply !== 'object' || reply === null) return invalid('Skill inspection')
  const skill = validateRuntimeSkillItem(reply.skill)
  // A well-formed reply about another skill is refused too.
  if (skill.skillId !== skillId) invalid('Skill inspection.identity')
  const resources = validateSkillResources(reply.resources)
  // A skill without instructions among its files is refused, since their declared size is needed
  // to test the text.
  const main = instructionsAmong(resources) ?? invalid('Skill inspection.instructions')
  return { skill, received: reply.skill, resources, instructions: skillText(reply.instructions, main.size) }
}

function skillsIn(reply: Untested<device.SkillListResponse> | null): RuntimeLibrarySkill[] {
  // No reply or no list reads as no skills; a value there that isn't an array is an error.
  const skills = reply?.skills ?? []
  return Array.isArray(skills) ? skills.map(toRuntimeLibrarySkill) : invalid('Skill item')
}

/**
 * Stricter than the list: a single skill was asked for or changed, so its absence can't pass as
 * empty.
 */
function skillIn(reply: Untested<device.SkillResponse> | null): unknown {
  if (!reply?.skill) throw new Error('The agent has answered without the skill')
  return reply.skill
}

function selectableOf({ name, displayName, description, source, sourceType, raw }: RuntimeLibrarySkill) {
  const { skillRef, whenToUse } = raw
  // The plug-in test has to come first, because such a skill has the source type 'external' and
  // would otherwise come out as 'installed', as one from a hub does.
  const origin = source === 'quillstead-plugin' ? 'plugin' : sourceType === 'builtin' ? 'builtin' : 'installed'
  const id = `runtime-skill:${skillRef}`
  return { id, name, skillRef, title: displayName, description, whenToUse, origin } satisfies SelectableRuntimeSkill
}

/** Lists of the market hold merged records too, so the identifier may be that of a published skill. */
function skillIdOf(skill: SkillMarketItem): string {
  // The device's own id wins, then the identifier, then the entry's id without its prefix:
  // "runtime:abc" gives "abc". Empty strings are passed over as well.
  const skillId = rawTextOf(skill, 'skillId') || skill.identifier || skill.id.replace(/^runtime:/, '')
  return requiredText(skillId, 'skillId')
}

function rawTextOf({ raw }: SkillMarketItem, field: 'skillId' | 'pointerVersion'): string | undefined {
  // `raw` may be anything, so a value that isn't a string counts as absent.
  const value = typeof raw === 'object' && raw !== null ? (raw as Record<string, unknown>)[field] : undefined
  return typeof value === 'string' ? value : undefined
}
