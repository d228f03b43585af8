/*
 * Answers the requests about skills by joining the catalog, the folders, the import and the
 * previews. Installed skills are looked up in the catalog and their content is read from their
 * folder; drafts of the agent go through the previews, which pass them to the import when the user
 * takes them over. Changes carry the version or revision that the page has seen, and are refused
 * as a conflict when it is no longer the present one. Each skill leaves through `itemOf`, each
 * draft through `previewMessage`, so pages get the same shape from every call.
 */
import type { MessageInitShape } from '@bufbuild/protobuf'
import { type SkillItemSchema, SkillListView, SkillOrigin } from '@quillstead/agent-protocol/local_runtime'
import { INSTRUCTIONS_PATH, MAX_ICON_BYTES, validateRuntimeSkillItem } from '@quillstead/skill-package/skill-contract'
import type { ContentStore } from '../content/content-store.ts'
import { errorTrace } from '../error-trace.ts'
import { DeviceFailure } from '../failure.ts'
import type { DeviceHandlers } from '../handlers.ts'
import type { DeviceLog } from '../surroundings.ts'
import type { SkillFolders } from './skill-folders.ts'
import { packageIn, readArchive, type SkillImport } from './skill-import.ts'
import { previewMessage, type SkillPreviews } from './skill-previews.ts'
import { resourceMessage } from './skill-resources.ts'
import { requireSkill, type Skill, type SkillStore, unchangeable } from './skill-store.ts'

export interface SkillHandlerDependencies {
  skills: SkillStore
  folders: SkillFolders
  skillImport: SkillImport
  previews: SkillPreviews
  contents: ContentStore
  log: DeviceLog
  /** Resolves when those that come with the application are there. */
  areComplete: Promise<void>
}

/** How the user sees and changes the skills of the agent. */
export function skillHandlers(dependencies: SkillHandlerDependencies): DeviceHandlers {
  const { skills, folders, skillImport, previews, contents, log, areComplete } = dependencies

  /** One that breaks a rule would empty the whole list of a page. */
  function isSound(item: SkillItem): boolean {
    try {
      validateRuntimeSkillItem(item)
      return true
    } catch (error) {
      // The skill stays in the catalog and is only missing from this answer, so the log is the one
      // place that says why.
      log.warn('skill_left_out', { skill: item.skillId, ...errorTrace(error) })
      return false
    }
  }

  // `pointerVersion` is what the page saw last. If it saw 3 and the skill is at 4 by now, the
  // change is refused and the page has to load it again.
  function requireUnchanged(skill: Skill, pointerVersion: bigint): void {
    if (pointerVersion === BigInt(skill.pointerVersion)) return
    throw new DeviceFailure('RUNTIME_CONFLICT', 'This skill has changed in the meantime')
  }

  async function iconOf({ ref, icon, resources }: Skill) {
    const resource = resources.find(({ path }) => path === icon)
    // A missing, unsuitable or too large icon is no error: the skill is shown without one. The
    // size comes from the catalog, so a large file isn't even read.
    if (!resource || !ICON_TYPES.has(resource.mediaType) || resource.size > MAX_ICON_BYTES) return undefined
    const { mediaType, sha256 } = resource
    return { mediaType, sha256, content: await folders.read(ref, resource.path) }
  }

  // Saving and installing differ in one flag alone. The answer is built by a callback because it
  // is stored together with the skill, and a repeated request gets the stored one back.
  const takeOver =
    (installs: boolean) => (request: { previewId: string; expectedRevision: bigint; idempotencyKey: string }) =>
      previews.takeOver({
        previewId: request.previewId,
        revision: request.expectedRevision,
        key: request.idempotencyKey,
        installs,
        answer: (preview, skill, createdVersion) => ({
          preview: previewMessage(preview, contents),
          skill: itemOf(skill),
          createdVersion,
        }),
      })

  return {
    async skillList({ view }) {
      // A list that is asked for right after the start would otherwise lack the skills that come
      // with the application.
      await areComplete
      // Other views also get the skills that are not installed or are switched off.
      const isWanted = ({ isInstalled, isEnabled }: Skill): boolean =>
        view !== SkillListView.SELECTABLE || (isInstalled && isEnabled)
      return { skills: skills.list().filter(isWanted).map(itemOf).filter(isSound) }
    },

    async skillInspect({ skillId }) {
      const skill = requireSkill(skills, skillId)
      return {
        skill: itemOf(skill),
        resources: skill.resources.map(resourceMessage),
        instructions: await folders.read(skill.ref, INSTRUCTIONS_PATH),
      }
    },

    async skillInspectPresentation({ skillId }) {
      const skill = requireSkill(skills, skillId)
      const { title: displayName, shortDescription } = skill
      return { skill: itemOf(skill), presentation: { displayName, shortDescription, icon: await iconOf(skill) } }
    },

    skillListResources({ skillId }) {
      const skill = requireSkill(skills, skillId)
      return { skill: itemOf(skill), resources: skill.resources.map(resourceMessage) }
    },

    async skillReadResource({ skillId, path }) {
      const skill = requireSkill(skills, skillId)
      // The path comes from the request and becomes part of a file path. It has to equal one that
      // the catalog lists before anything is read.
      const resource = skill.resources.find((one) => one.path === path)
      if (!resource) throw new DeviceFailure('RUNTIME_NOT_FOUND', 'The skill has no such file')
      return { skill: itemOf(skill), resource: resourceMessage(resource), content: await folders.read(skill.ref, path) }
    },

    skillImportArchive: async (request) => ({ skill: itemOf(await skillImport.importArchive(request)) }),

    async skillSetAvailability({ skillId, expectedPointerVersion, saved, installed, enabled }) {
      // Each flag needs the one before it: saved, installed, enabled. So `saved: false` gets past
      // this line only when the other two are false as well.
      if ((enabled && !installed) || (installed && !saved)) {
        throw new DeviceFailure('INVALID_REQUEST', 'A skill has to be saved and installed before it can be used')
      }
      if (requireSkill(skills, skillId).origin === SkillOrigin.BUILTIN) throw unchangeable()
      if (!saved) {
        // The check runs once it is this removal's turn, on the skill as it is then. A version
        // that was added while this call waited leads to a conflict and isn't deleted unseen.
        const skill = await skillImport.remove(skillId, (one) => requireUnchanged(one, expectedPointerVersion))
        // The skill has left the catalog by now, so the answer is made from its last state. A
        // skill removed at pointer version 4 is reported with 5, which a page can tell from the
        // one it knows.
        const left = { ...skill, pointerVersion: skill.pointerVersion + 1, isInstalled: false, isEnabled: false }
        return { skill: { ...itemOf(left), saved: false } }
      }
      // From here to `setFlags` nothing is awaited, so no other request can change the skill
      // between the check and the write.
      const skill = requireSkill(skills, skillId)
      requireUnchanged(skill, expectedPointerVersion)
      return { skill: itemOf(skills.setFlags(skill, { isInstalled: installed, isEnabled: enabled })) }
    },

    async skillCreatePreview({ archivePath, targetSkillId }) {
      const target = targetSkillId === undefined ? null : requireSkill(skills, targetSkillId)
      // Reading, unpacking and packing come first. The draft has no row until `keep`, so a failure
      // before that leaves no draft behind.
      const prepared = await previews.prepare(await packageIn(await readArchive(archivePath)), { target })
      return { preview: previewMessage(previews.keep(prepared), contents) }
    },

    async skillUpdatePreview({ previewId, expectedRevision, archivePath }) {
      // Stops an outdated request before the archive is read. `keep` compares the revision once
      // more, since another update may finish during the awaits below.
      const preview = previews.require(previewId, expectedRevision)
      const prepared = await previews.prepare(await packageIn(await readArchive(archivePath)), { preview })
      return { preview: previewMessage(previews.keep(prepared), contents) }
    },

    skillGetPreview: ({ previewId }) => ({ preview: previewMessage(previews.require(previewId), contents) }),
    skillListPreviews: () => ({ previews: previews.list().map((preview) => previewMessage(preview, contents)) }),

    skillInspectPreview({ previewId }) {
      const preview = previews.require(previewId)
      return { preview: previewMessage(preview, contents), resources: preview.resources.map(resourceMessage) }
    },

    async skillReadPreviewResource({ previewId, path }) {
      const preview = previews.require(previewId)
      const { resource, content } = await previews.read(preview, path)
      return { preview: previewMessage(preview, contents), resource: resourceMessage(resource), content }
    },

    skillSavePreview: takeOver(false),
    skillInstallPreview: takeOver(true),

    // The revision is checked and the status written in one go, without an await between them.
    skillArchivePreview: ({ previewId, expectedRevision }) => ({
      preview: previewMessage(previews.archive(previews.require(previewId, expectedRevision)), contents),
    }),
  }
}

/**
 * Compared with the media type that was worked out when the skill was taken in.
 */
const ICON_TYPES = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/svg+xml'])

type SkillItem = MessageInitShape<typeof SkillItemSchema>

/**
 * A built-in skill has no pointer version to send back and is marked as not mutable, which fits
 * the refusal in `skillSetAvailability`. `saved` is true for whatever is in the catalog; the
 * answer to a removal overrides it.
 */
function itemOf(skill: Skill): SkillItem {
  const isBuiltIn = skill.origin === SkillOrigin.BUILTIN
  return {
    skillId: skill.id,
    skillRef: skill.ref,
    title: skill.title,
    description: skill.description,
    whenToUse: skill.whenToUse,
    origin: skill.origin,
    trust: skill.trust,
    version: BigInt(skill.version),
    ...(!isBuiltIn && { pointerVersion: BigInt(skill.pointerVersion) }),
    saved: true,
    installed: skill.isInstalled,
    enabled: skill.isEnabled,
    mutable: !isBuiltIn,
    requiredTools: [],
    optionalTools: [],
    category: skill.category ?? '',
  }
}
