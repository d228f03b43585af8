/*
 * Keeps the drafts that the agent makes of skills, until the user takes one over. `prepare` packs
 * and checks the files and puts the archive and a report into the content store; `keep` then
 * writes the row, provided that the revision it builds on is still the present one. `takeOver`
 * unpacks the stored archive and passes it to the import, and records its answer under the
 * caller's key in the same transaction as the skill. Those recorded answers serve a second
 * purpose: they show whether a draft has been taken over before, and then its key no longer
 * changes.
 */
import { randomUUID } from 'node:crypto'
import { create, fromBinary, type MessageInitShape, type MessageShape, toBinary } from '@bufbuild/protobuf'
import type { ContentRef } from '@quillstead/agent-protocol/common'
import {
  SkillCommitPreviewResponseSchema,
  SkillOrigin,
  type SkillPreviewSchema,
  SkillPreviewStatus as Status,
  SkillTrust,
} from '@quillstead/agent-protocol/local_runtime'
import type { SkillPackage } from '@quillstead/skill-package/skill-archive'
import type { ContentStore } from '../content/content-store.ts'
import { DeviceFailure } from '../failure.ts'
import type { Ledger } from '../ledger/ledger.ts'
import { loadSkillArchives } from './skill-archives.ts'
import type { SkillImport } from './skill-import.ts'
import { describeFiles, type KeptResource, payloadDigest, skillKeyFrom, textIn } from './skill-resources.ts'
import { requireSkill, type Skill, type SkillStore, unchangeable } from './skill-store.ts'

/** A skill that the agent has written or changed, before the user takes it over. */
export interface Preview {
  id: string
  key: string
  /**
   * The id of the skill that the draft changes, null for a new skill. It stays the same through
   * all revisions.
   */
  target: string | null
  /**
   * The version that the target had when the draft was begun, not the one it has now.
   */
  baseline: string | null
  /**
   * Starts at 1 and goes up by one with each kept change.
   */
  revision: number
  /**
   * An id in the content store, as is `report`. The row itself holds no files.
   */
  archive: string
  payloadSha256: string
  report: string
  hasPassed: boolean
  status: Status
  resources: readonly KeptResource[]
  createdAt: number
  updatedAt: number
}

/** Looked at and packed, but written down nowhere yet. */
export interface PreparedPreview extends Pick<
  Preview,
  'id' | 'key' | 'target' | 'baseline' | 'revision' | 'archive' | 'payloadSha256' | 'report' | 'resources'
> {
  /** What keeps it from being taken over, in words for whoever writes it. */
  problems: readonly string[]
}

export interface SkillPreviews {
  list(): Preview[]
  /**
   * Asks for a single row, which is cheaper than a full `list`.
   */
  hasAny(): boolean
  /**
   * Fails when the draft is missing, and with a conflict when a revision is given and isn't the
   * present one.
   */
  require(id: string, revision?: bigint): Preview
  /** A new one, or the next revision of one. */
  prepare(content: SkillPackage, of: { preview: Preview } | { target: Skill | null }): Promise<PreparedPreview>
  keep(prepared: PreparedPreview): Preview
  archive(preview: Preview): Preview
  files(preview: Preview): Promise<SkillPackage>
  read(preview: Preview, path: string): Promise<{ resource: KeptResource; content: Uint8Array }>
  /** The same key again gets the first answer. Leaves the preview as it is. */
  takeOver(request: TakeOver): Promise<MessageShape<typeof SkillCommitPreviewResponseSchema>>
}

export interface TakeOver {
  previewId: string
  revision: bigint
  key: string
  installs: boolean
  /**
   * Runs inside the transaction that adds the skill, so it has to return its result at once. If it
   * throws, the skill isn't added either.
   */
  answer(
    preview: Preview,
    skill: Skill,
    isNewVersion: boolean,
  ): MessageInitShape<typeof SkillCommitPreviewResponseSchema>
}

/** Pages refuse a preview with a larger one. */
const MAX_ARCHIVE_BYTES = 32 * 1024 * 1024

export function createSkillPreviews(
  { store, now }: Ledger,
  contents: ContentStore,
  skills: SkillStore,
  skillImport: SkillImport,
): SkillPreviews {
  function hasBeenTakenOver({ id }: Preview): boolean {
    // Subjects look like `save <id> <revision>`. The spaces around the id make it match as a whole
    // word, and a UUID has no `%` or `_` that LIKE would read as a wildcard.
    return store.first('SELECT 1 FROM skill_commit WHERE subject LIKE ?', `% ${id} %`) !== undefined
  }

  // These don't stop the draft from being kept. It becomes `INVALID`, and the texts tell its
  // writer what to change.
  function problemsOf({ frontMatter }: SkillPackage, isTaken: boolean, key: string): string[] {
    const missing = ['name', 'description'].filter((name) => textIn(frontMatter[name]) === '')
    return [
      ...missing.map((name) => `SKILL.md has no ${name} in its front matter, between two lines of ---`),
      ...(isTaken ? [`There is a skill ${key} already. Give this one another name, or change that one.`] : []),
    ]
  }

  function known(key: string, subject: string): MessageShape<typeof SkillCommitPreviewResponseSchema> | undefined {
    const row = store.first<{ subject: string; answer: Uint8Array }>('SELECT * FROM skill_commit WHERE key = ?', key)
    // One key stands for one action on one revision. A key that was used to save can't be used to
    // install, nor for the next revision.
    if (row && row.subject !== subject) {
      throw new DeviceFailure('IDEMPOTENCY_CONFLICT', 'Something else was saved under this key')
    }
    return row && fromBinary(SkillCommitPreviewResponseSchema, row.answer)
  }

  const previews: SkillPreviews = {
    // The id settles the order of drafts with the same time.
    list: () => store.all<PreviewRow>('SELECT * FROM skill_preview ORDER BY updated_at DESC, id').map(previewOf),

    hasAny: () => store.first('SELECT 1 FROM skill_preview LIMIT 1') !== undefined,

    require(id, revision) {
      const row = store.first<PreviewRow>('SELECT * FROM skill_preview WHERE id = ?', id)
      if (!row) throw new DeviceFailure('RUNTIME_NOT_FOUND', 'This draft of a skill is not there')
      if (revision === undefined || revision === BigInt(row.revision)) return previewOf(row)
      throw new DeviceFailure('RUNTIME_CONFLICT', 'The agent has changed this draft in the meantime')
    },

    async prepare(content, of) {
      const before = 'preview' in of ? of.preview : null
      // For a further revision the target is looked up again. It may have been removed since,
      // which gives null here, while the draft still keeps its id and key.
      const target = 'target' in of ? of.target : (skills.find(of.preview.target ?? '') ?? null)
      if (target?.origin === SkillOrigin.BUILTIN) throw unchangeable()
      // A skill that is there already keeps its key, whatever it is called now.
      const keptKey = before && (before.target !== null || hasBeenTakenOver(before)) ? before.key : target?.key
      const key = keptKey ?? skillKeyFrom(textIn(content.frontMatter.name) || 'skill')
      const { packSkill } = await loadSkillArchives()
      const packed = packSkill(content.files)
      if (packed.length > MAX_ARCHIVE_BYTES) {
        throw new DeviceFailure('QUOTA_EXCEEDED', 'This skill is larger than 32 MB when it is packed')
      }
      // A clash matters only for a key that was just made from the name. A kept key finds its own
      // skill in the catalog, and that is no problem.
      const problems = problemsOf(content, keptKey === undefined && skills.byKey(key) !== undefined, key)
      const report = JSON.stringify({ passed: problems.length === 0, problems })
      const resources = describeFiles(content.files)
      // A further revision keeps id, target and baseline of the first, even if the skill has got a
      // newer version since.
      return {
        id: before?.id ?? randomUUID(),
        key,
        target: before ? before.target : (target?.id ?? null),
        baseline: before ? before.baseline : (target?.versionId ?? null),
        revision: (before?.revision ?? 0) + 1,
        archive: idOf(await contents.receive(packed, 'application/zip')),
        payloadSha256: payloadDigest(resources),
        report: idOf(await contents.receive(Buffer.from(report), 'application/json')),
        resources,
        problems,
      }
    },

    keep: (prepared) =>
      store.transaction(() => {
        // `prepare` waits for other work, so two updates may both start from revision 2 and both
        // carry 3. The first is kept; the second asks for 2, finds 3 and fails with a conflict.
        if (prepared.revision > 1) previews.require(prepared.id, BigInt(prepared.revision - 1))
        const hasPassed = prepared.problems.length === 0
        const time = now()
        // Target, baseline and creation time are left out of the update on purpose of keeping
        // their first values. `max` holds the time of change at or after the creation, even if the
        // clock was set back.
        store.run(
          `INSERT INTO skill_preview (id, key, target, baseline, revision, archive, payload_sha256, report, passed,
              status, resources, created_at, updated_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
            ON CONFLICT (id) DO UPDATE SET key = excluded.key, revision = excluded.revision, archive = excluded.archive,
              payload_sha256 = excluded.payload_sha256, report = excluded.report, passed = excluded.passed,
              status = excluded.status, resources = excluded.resources,
              updated_at = max(created_at, excluded.updated_at)`,
          prepared.id,
          prepared.key,
          prepared.target,
          prepared.baseline,
          prepared.revision,
          prepared.archive,
          prepared.payloadSha256,
          prepared.report,
          Number(hasPassed),
          hasPassed ? Status.READY : Status.INVALID,
          JSON.stringify(prepared.resources),
          time,
          time,
        )
        return previews.require(prepared.id)
      }),

    archive({ id }) {
      // Only the status and the time change; archive and report stay readable. The next `keep`
      // writes the status anew.
      const change = 'UPDATE skill_preview SET status = ?, updated_at = max(created_at, ?) WHERE id = ?'
      store.run(change, Status.ARCHIVED, now(), id)
      return previews.require(id)
    },

    async files({ archive }) {
      const { readSkillArchive } = await loadSkillArchives()
      return readSkillArchive(await contents.read(contents.byId(archive)))
    },

    async read({ archive, resources }, path) {
      const resource = resources.find((one) => one.path === path)
      const { readPackedFile } = await loadSkillArchives()
      // The archive is fetched only for a path that the draft lists. An empty file is still an
      // object and so gets past the check below.
      const content = resource && readPackedFile(await contents.read(contents.byId(archive)), path)
      if (!content) throw new DeviceFailure('RUNTIME_NOT_FOUND', 'The skill has no such file')
      return { resource, content }
    },

    async takeOver({ previewId, revision, key, installs, answer }) {
      // Answers are found by key, so without this all commands with an empty key would count as
      // the same one.
      if (key === '') throw new DeviceFailure('INVALID_REQUEST', 'The command has no key')
      const subject = `${installs ? 'install' : 'save'} ${previewId} ${revision}`
      // Comes before the draft is looked at, so that a repeated request gets its answer even if
      // the draft has a newer revision by now.
      const earlier = known(key, subject)
      if (earlier) return earlier
      const preview = previews.require(previewId, revision)
      if (preview.status !== Status.READY) {
        throw new DeviceFailure('RUNTIME_PRECONDITION_FAILED', 'This draft of a skill isn’t ready yet')
      }
      const target = preview.target === null ? skills.byKey(preview.key) : requireSkill(skills, preview.target)
      // The origin has to be that of the target, because the import refuses a known key with
      // another origin. A new skill counts as local. When only saving, no flags are passed, and a
      // known skill keeps its own.
      const added = {
        key: preview.key,
        origin: preview.target === null ? SkillOrigin.LOCAL : target!.origin,
        trust: SkillTrust.LOCAL,
        package: await previews.files(preview),
        ...(installs && { flags: { isInstalled: true, isEnabled: true } }),
      }
      return skillImport.add(added, (skill, isNewVersion) => {
        // Two calls with one key may both find nothing above, while the archive is being read. The
        // import lets them in one after the other, and the second finds the answer of the first
        // here.
        const meanwhile = known(key, subject)
        if (meanwhile) return meanwhile
        const response = create(SkillCommitPreviewResponseSchema, answer(preview, skill, isNewVersion))
        // Stored as bytes of the whole message, from which `known` restores the same answer.
        const bytes = toBinary(SkillCommitPreviewResponseSchema, response)
        store.run('INSERT INTO skill_commit (key, subject, answer) VALUES (?, ?, ?)', key, subject, bytes)
        return response
      })
    },
  }
  return previews
}

export function previewMessage(preview: Preview, contents: ContentStore): MessageInitShape<typeof SkillPreviewSchema> {
  return {
    previewId: preview.id,
    identityKey: preview.key,
    targetSkillId: preview.target ?? undefined,
    baselineSkillVersionId: preview.baseline ?? undefined,
    revision: BigInt(preview.revision),
    sourceArchiveRef: contents.byId(preview.archive),
    sourcePayloadSha256: preview.payloadSha256,
    validationReportRef: contents.byId(preview.report),
    validationPassed: preview.hasPassed,
    status: preview.status,
    createdAtUnixMs: BigInt(preview.createdAt),
    updatedAtUnixMs: BigInt(preview.updatedAt),
  }
}

interface PreviewRow {
  id: string
  key: string
  target: string | null
  baseline: string | null
  revision: number
  archive: string
  payload_sha256: string
  report: string
  passed: number
  status: Status
  /**
   * JSON of the `KeptResource` list, written by `keep` and parsed in `previewOf`. A change to that
   * type also meets the rows written before it.
   */
  resources: string
  created_at: number
  updated_at: number
}

function previewOf(row: PreviewRow): Preview {
  return {
    id: row.id,
    key: row.key,
    target: row.target,
    baseline: row.baseline,
    revision: row.revision,
    archive: row.archive,
    report: row.report,
    status: row.status,
    payloadSha256: row.payload_sha256,
    hasPassed: row.passed === 1,
    resources: JSON.parse(row.resources) as KeptResource[],
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }
}

function idOf({ contentId }: ContentRef): string {
  return contentId!.value
}
