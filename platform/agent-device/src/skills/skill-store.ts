/*
 * Keeps skills in two ledger tables: a skill row holds the key, flags and current version number,
 * and a version row holds the words, instructions and file list of one version. Reads that answer
 * a Skill join the two on the current version and go through skillOf. Adding a version and
 * changing flags both raise pointer_version and then read the skill again, so the caller gets the
 * new count. A Skill is therefore a snapshot: one fetched before a write still shows the old
 * state.
 */
import { randomUUID } from 'node:crypto'
import { SkillOrigin, type SkillTrust } from '@quillstead/agent-protocol/local_runtime'
import { keyOfSkillRef } from '@quillstead/skill-package/skill-contract'
import { DeviceFailure } from '../failure.ts'
import type { Ledger } from '../ledger/ledger.ts'
import type { KeptResource, SkillWords } from './skill-resources.ts'

/** A skill in its present version. */
export interface Skill extends SkillWords {
  id: string
  key: string
  origin: SkillOrigin
  trust: SkillTrust
  /** Counts the changes of what follows, and of the version. */
  pointerVersion: number
  isInstalled: boolean
  isEnabled: boolean
  versionId: string
  version: number
  /**
   * Built by skillOf from key and version, such as quotes@2, and not stored.
   */
  ref: string
  payloadSha256: string
  resources: readonly KeptResource[]
}

export interface SkillFlags {
  isInstalled: boolean
  isEnabled: boolean
}

export interface NewSkillVersion extends SkillWords {
  key: string
  origin: SkillOrigin
  trust: SkillTrust
  /** Without any, a known skill keeps its own. */
  flags?: SkillFlags
  payloadSha256: string
  instructions: string
  resources: readonly KeptResource[]
}

/** The skills of the user, as the ledger has them. Their files lie in folders. */
export interface SkillStore {
  /** By their keys. */
  list(): Skill[]
  /** What the agent is told of the skills that it may use. Those that come with the application are told by their tools. */
  enabled(limit: number): { ref: string; title: string; whenToUse: string }[]
  find(id: string): Skill | undefined
  byKey(key: string): Skill | undefined
  /** The SKILL.md of any version of an enabled skill; null when there is none. */
  instructionsOf(skillRef: string): string | null
  addVersion(version: NewSkillVersion): Skill
  setFlags(skill: Skill, flags: SkillFlags): Skill
  /**
   * Answers nothing, and the Skill passed in keeps its old category; read it again to see the new
   * one.
   */
  setCategory(skill: Skill, category: string): void
  /** With all versions. Answers their references. */
  remove(skill: Skill): string[]
}

/**
 * Both tables have a column id, so that of the version gets a name of its own. The join keeps just
 * the current version of a skill.
 */
const SELECT = `SELECT skill.*, skill_version.id AS version_id, payload_sha256, words, resources FROM skill
  JOIN skill_version ON skill_version.skill = skill.id AND skill_version.version = skill.version`

export function createSkillStore({ store, now }: Ledger): SkillStore {
  const skills: SkillStore = {
    list: () => store.all<SkillRow>(`${SELECT} ORDER BY key`).map(skillOf),

    // Asked for before each request to a model, so it leaves the lists of files alone.
    enabled: (limit) =>
      store
        .all<{ ref: string; words: string }>(
          `SELECT key || '@' || skill.version AS ref, words FROM skill
            JOIN skill_version ON skill_version.skill = skill.id AND skill_version.version = skill.version
            WHERE enabled = 1 AND origin <> ? ORDER BY key LIMIT ?`,
          SkillOrigin.BUILTIN,
          limit,
        )
        .map(({ ref, words }) => {
          const { title, whenToUse } = JSON.parse(words) as SkillWords
          return { ref, title, whenToUse }
        }),

    find(id) {
      const row = store.first<SkillRow>(`${SELECT} WHERE skill.id = ?`, id)
      return row && skillOf(row)
    },

    byKey(key) {
      const row = store.first<SkillRow>(`${SELECT} WHERE key = ?`, key)
      return row && skillOf(row)
    },

    // Joins on the skill alone, not on its current version, so that quotes@1 still finds its text
    // when the skill is at version 2. The part after the last @ is the version number.
    instructionsOf(skillRef) {
      const row = store.first<{ instructions: string }>(
        `SELECT instructions FROM skill_version JOIN skill ON skill.id = skill
          WHERE key = ? AND skill_version.version = ? AND enabled = 1`,
        keyOfSkillRef(skillRef),
        Number(skillRef.slice(skillRef.lastIndexOf('@') + 1)),
      )
      return row?.instructions ?? null
    },

    // What is left after the named fields are taken out is the SkillWords, stored together as one
    // JSON text.
    addVersion: ({ key, origin, trust, flags, payloadSha256, instructions, resources, ...words }) =>
      store.transaction(() => {
        // Reading the last number and writing both rows share one transaction. Otherwise a failure
        // in between could leave a skill row that points to a version without a row, which the
        // joined reads would not find.
        const known = skills.byKey(key)
        const id = known?.id ?? randomUUID()
        // A new key starts at 0 + 1 = 1; a skill at version 2 goes on to 3.
        const version = (known?.version ?? 0) + 1
        // Flags that are passed win, then those of the known skill; a new skill without any starts
        // switched off.
        const { isInstalled, isEnabled } = flags ?? known ?? { isInstalled: false, isEnabled: false }
        // A known skill brings its own id, so the insert turns into the update. That leaves key
        // and origin as they were first written, and raises pointer_version, which starts at 1.
        store.run(
          `INSERT INTO skill (id, key, origin, trust, version, pointer_version, installed, enabled)
            VALUES (?, ?, ?, ?, ?, 1, ?, ?)
            ON CONFLICT (id) DO UPDATE SET trust = excluded.trust, version = excluded.version,
              pointer_version = pointer_version + 1, installed = excluded.installed, enabled = excluded.enabled`,
          id,
          key,
          origin,
          trust,
          version,
          Number(isInstalled),
          Number(isEnabled),
        )
        store.run(
          `INSERT INTO skill_version (id, skill, version, payload_sha256, words, instructions, resources, created_at)
            VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
          randomUUID(),
          id,
          version,
          payloadSha256,
          JSON.stringify(words satisfies SkillWords),
          instructions,
          JSON.stringify(resources),
          now(),
        )
        return skills.find(id)!
      }),

    setFlags(skill, { isInstalled, isEnabled }) {
      // Equal flags write nothing, so pointerVersion stays valid for whoever holds it.
      if (skill.isInstalled === isInstalled && skill.isEnabled === isEnabled) return skill
      store.run(
        'UPDATE skill SET installed = ?, enabled = ?, pointer_version = pointer_version + 1 WHERE id = ?',
        Number(isInstalled),
        Number(isEnabled),
        skill.id,
      )
      return skills.find(skill.id)!
    },

    setCategory(skill, category) {
      // Changes one field of the current version in place. No version is added, and
      // pointer_version isn't raised.
      store.run(
        "UPDATE skill_version SET words = json_set(words, '$.category', ?) WHERE id = ?",
        category,
        skill.versionId,
      )
    },

    remove(skill) {
      store.run('DELETE FROM skill WHERE id = ?', skill.id)
      // Versions count up from 1 without gaps, so the references follow from the last number:
      // version 3 of quotes gives quotes@1, quotes@2 and quotes@3.
      return Array.from({ length: skill.version }, (_, index) => `${skill.key}@${index + 1}`)
    },
  }
  return skills
}

export function requireSkill(skills: SkillStore, id: string): Skill {
  const skill = skills.find(id)
  if (!skill) throw new DeviceFailure('RUNTIME_NOT_FOUND', 'This skill is not there any more')
  return skill
}

/**
 * Makes the failure without throwing it; that is left to the caller.
 */
export function unchangeable(): DeviceFailure {
  return new DeviceFailure('INVALID_REQUEST', 'This skill comes with the application, and can’t be changed')
}

/**
 * The columns as they are stored: flags as 0 or 1, words and resources as JSON text.
 */
interface SkillRow {
  id: string
  key: string
  origin: SkillOrigin
  trust: SkillTrust
  version: number
  pointer_version: number
  installed: number
  enabled: number
  version_id: string
  payload_sha256: string
  words: string
  resources: string
}

function skillOf(row: SkillRow): Skill {
  return {
    id: row.id,
    key: row.key,
    origin: row.origin,
    trust: row.trust,
    pointerVersion: row.pointer_version,
    isInstalled: row.installed === 1,
    isEnabled: row.enabled === 1,
    versionId: row.version_id,
    version: row.version,
    ref: `${row.key}@${row.version}`,
    payloadSha256: row.payload_sha256,
    resources: JSON.parse(row.resources) as KeptResource[],
    ...(JSON.parse(row.words) as SkillWords),
  }
}
