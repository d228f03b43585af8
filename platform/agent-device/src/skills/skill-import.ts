/*
 * Takes skills into the catalog from an archive or a finished package, and removes them.
 * `importArchive` reads and checks the file, settles name, origin and trust, and hands over to
 * `add`, which the previews can call directly as well. `add` compares the files with the known
 * version, writes a new folder only if they differ, and then changes the catalog in one
 * transaction. `add` and `remove` share one queue, because both wait for the disk between looking
 * at the catalog and being done.
 */
import { createHash } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import {
  type SkillImportArchiveRequest,
  SkillImportSource as Source,
  SkillOrigin as Origin,
  SkillTrust as Trust,
} from '@quillstead/agent-protocol/local_runtime'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { createTurns } from '@quillstead/desktop-host-storage/turns'
import type { SkillPackage } from '@quillstead/skill-package/skill-archive'
import { MAX_SKILL_BYTES } from '@quillstead/skill-package/skill-contract'
import { DeviceFailure } from '../failure.ts'
import type { Store } from '../storage/store.ts'
import { loadSkillArchives } from './skill-archives.ts'
import type { SkillFolders } from './skill-folders.ts'
import { describeFiles, nameDigest, payloadDigest, skillKeyFrom, textIn, wordsOf } from './skill-resources.ts'
import { requireSkill, type Skill, type SkillFlags, type SkillStore } from './skill-store.ts'

/** Takes skills into the catalog and out of it, one after the other. */
export interface SkillImport {
  importArchive(request: SkillImportArchiveRequest): Promise<Skill>
  /** The same files again change the flags and the category alone. What `conclude` writes stands or falls with the skill. */
  add<Result>(skill: AddedSkill, conclude: (skill: Skill, isNewVersion: boolean) => Result): Promise<Result>
  /** With all its versions. */
  remove(skillId: string, check: (skill: Skill) => void): Promise<Skill>
}

export interface AddedSkill extends Pick<Skill, 'key' | 'origin' | 'trust'> {
  package: SkillPackage
  displayName?: string
  /** Without any, a known skill keeps its own. */
  category?: string
  /** Without any, a known skill keeps its own, and a new one is only there. */
  flags?: SkillFlags
}

const PLUGIN_REFERENCE = 'quillstead-plugin:'
/**
 * `add` refuses a known key with another origin, so moving a source to another origin here would
 * keep its skills from being updated.
 */
const ORIGINS: Readonly<Record<Source, Origin>> = {
  [Source.UNSPECIFIED]: Origin.LOCAL,
  [Source.LOCAL]: Origin.LOCAL,
  [Source.MARKETPLACE]: Origin.MARKETPLACE,
  [Source.HUB]: Origin.HUB,
  [Source.GITHUB]: Origin.GITHUB,
  [Source.URL]: Origin.URL,
}
/**
 * Origins without an entry, such as a hub or a plain URL, become `COMMUNITY` in `importArchive`.
 */
const TRUSTS: Readonly<Partial<Record<Origin, Trust>>> = {
  [Origin.PLUGIN]: Trust.OFFICIAL,
  [Origin.MARKETPLACE]: Trust.VERIFIED,
  [Origin.LOCAL]: Trust.LOCAL,
}

export function createSkillImport(store: Store, skills: SkillStore, folders: SkillFolders): SkillImport {
  // Without turns, two imports of one key could both see version 2 and both write the folder of
  // version 3.
  const takeTurn = createTurns()

  const skillImport: SkillImport = {
    async importArchive(request) {
      const archive = await readArchive(request.archivePath)
      const sha256 = createHash('sha256').update(archive).digest('hex')
      const expected = request.expectedArchiveSha256
      // Without an expected digest nothing is compared.
      if (expected && expected !== sha256)
        throw refusal('archive_changed', 'This archive isn’t the one that was chosen')
      const skillPackage = await packageIn(archive)
      const fileName = path.basename(request.archivePath, path.extname(request.archivePath))
      // Empty text counts as no name, hence `||`. With neither a suggestion nor a name in
      // SKILL.md, `notes.zip` is called `notes`.
      const name = request.suggestedName || textIn(skillPackage.frontMatter.name) || fileName
      // The reference decides before the source does: a plugin's skill gets the origin `PLUGIN`
      // whatever source the request names.
      const isPlugin = request.sourceRef.startsWith(PLUGIN_REFERENCE)
      const origin = isPlugin ? Origin.PLUGIN : (ORIGINS[request.source] ?? Origin.LOCAL)
      const key = skillKeyFrom(name)
      const added: AddedSkill = {
        key: findFormerKey(name, key, wordsOf(skillPackage, key, request.displayName).title) ?? key,
        origin,
        trust: TRUSTS[origin] ?? Trust.COMMUNITY,
        package: skillPackage,
        displayName: request.displayName,
        category: request.category,
        // Nobody switches on afterwards what comes from the catalogue.
        ...(request.source === Source.MARKETPLACE && { flags: { isInstalled: true, isEnabled: true } }),
      }
      return skillImport.add(added, (skill) => skill)
    },

    add: ({ key, origin, trust, flags, displayName, category, package: skillPackage }, conclude) =>
      takeTurn(async () => {
        const found = skills.byKey(key)
        // Who takes in one of their own wants that in place of ours.
        if (found?.origin === Origin.BUILTIN && origin !== Origin.BUILTIN) await folders.remove(skills.remove(found))
        // Looked up again, since a built-in skill may just have made room for this one.
        const known = skills.byKey(key)
        if (known && known.origin !== origin) {
          const message = `There is another skill named ${key} already. Remove that one first.`
          throw new DeviceFailure('RUNTIME_CONFLICT', message, { details: { reason: 'name_taken' } })
        }
        const resources = describeFiles(skillPackage.files)
        const payloadSha256 = payloadDigest(resources)
        // The digest covers paths and contents. When it is the same, no folder is written and the
        // version stays.
        if (known?.payloadSha256 === payloadSha256) {
          return store.transaction(() => {
            if (category) skills.setCategory(known, category)
            // Read again, so that `conclude` sees the category that was just written.
            const present = requireSkill(skills, known.id)
            return conclude(flags ? skills.setFlags(present, flags) : present, false)
          })
        }
        // The files have to be there before the catalog names them. With version 3 known, this
        // writes `key@4`; if the process ends before the transaction, the next attempt replaces
        // that folder. `addVersion` isn't told this name, so the ref it gives has to be the same
        // for later reads to find the files.
        await folders.write(`${key}@${(known?.version ?? 0) + 1}`, skillPackage.files)
        return store.transaction(() => {
          const { instructions } = skillPackage
          // An empty category counts as none and keeps the known one.
          const words = { ...wordsOf(skillPackage, key, displayName), category: category || known?.category }
          const version = { key, origin, trust, flags, payloadSha256, instructions, resources, ...words }
          return conclude(skills.addVersion(version), true)
        })
      }),

    remove: (skillId, check) =>
      takeTurn(async () => {
        const skill = requireSkill(skills, skillId)
        check(skill)
        // The catalog lets go first and returns the refs whose folders can be deleted. If this
        // stops halfway, folders are left over, but no skill is listed without its files.
        await folders.remove(skills.remove(skill))
        return skill
      }),
  }
  return skillImport

  /** Keys once had nothing but the letters of a name. A skill that still has such a key goes on with it. */
  function findFormerKey(name: string, key: string, title: string): string | undefined {
    const digest = `-${nameDigest(name)}`
    // Both `C# notes` and `C++ notes` have the letters `c-notes`, and their keys differ by a
    // digest at the end. If the new key isn't taken, the digest is cut off and `c-notes` is looked
    // up. The title has to match too, or one of them would replace the other.
    const former = key.endsWith(digest) && !skills.byKey(key) ? skills.byKey(key.slice(0, -digest.length)) : undefined
    return former?.title === title ? former.key : undefined
  }
}

/** Read from a path that the user has chosen. */
export async function readArchive(archivePath: string): Promise<Buffer> {
  // The size is checked before the file is loaded into memory. The refusals thrown in here pass
  // through the catch unchanged; a file that vanishes before or after `stat` gets the same
  // message.
  try {
    const status = await stat(archivePath)
    if (!status.isFile()) throw refusal('archive_unreadable', 'This is no ZIP archive, or it is damaged')
    if (status.size > MAX_SKILL_BYTES) throw refusal('archive_too_large', 'This archive is larger than 64 MB')
    return await readFile(archivePath)
  } catch (error) {
    if (!hasCode(error, 'ENOENT')) throw error
    throw refusal('archive_missing', 'This archive is not there any more')
  }
}

export async function packageIn(archive: Uint8Array): Promise<SkillPackage> {
  // The error class comes with the module that is loaded late, so it can be compared only after
  // this line.
  const { readSkillArchive, SkillPackageError } = await loadSkillArchives()
  try {
    return readSkillArchive(archive)
  } catch (error) {
    // What is wrong with the archive becomes a refusal with its reason; any other error goes on as
    // it is.
    throw error instanceof SkillPackageError ? refusal(error.reason, error.message) : error
  }
}

function refusal(reason: string, message: string): DeviceFailure {
  return new DeviceFailure('INVALID_REQUEST', message, { details: { reason } })
}
