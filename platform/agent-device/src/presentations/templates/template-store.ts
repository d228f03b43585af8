/*
 * Keeps templates, their versions and their imports in three SQL tables, and records how an import
 * gets from pending to succeeded, failed or cancelled. What a user asks for is filtered by
 * `principal`, while calls that serve the work itself go by the import's id, whoever is signed in.
 * An attempt is an import's id together with its generation: `nextGeneration` raises the number,
 * after which `isWanted` turns the older attempt down. `finishImport` turns an attempt into the
 * template's next version.
 */
import { randomUUID } from 'node:crypto'
import type {
  TemplateImportError,
  TemplateStage,
  TemplateStatus,
} from '@quillstead/types/presentation-template-records'
import type {
  PresentationImportRow,
  PresentationTemplateRow,
  PresentationTemplateVersionRow,
} from '../../ledger/tables/presentations.ts'
import type { Store } from '../../storage/store.ts'

/** Templates of the user whom the device works for, and the files that become some. */
export interface TemplateStore {
  /** Those that can be used, newest first, by their newest versions. */
  templates(): UsableTemplate[]
  template(id: string): PresentationTemplateRow | undefined
  version(template: string, version: number): PresentationTemplateVersionRow | undefined

  /** Newest first, without those that have become templates. */
  imports(): NamedImport[]
  import(id: string): NamedImport | undefined
  importByKey(idempotencyKey: string): NamedImport | undefined
  /** The last one of a template. */
  importOf(template: string): NamedImport | undefined
  /** Of a new template, or for the next version of a known one. With a key that is known it is the import of then. */
  addImport(idempotencyKey: string, template: { id: string; name: string }): NamedImport
  changeImport(id: string, change: ImportChange): void
  /** Begins it anew. */
  nextGeneration(id: string): NamedImport
  /** The template has one more version, and the import has succeeded. */
  finishImport(id: string, made: Pick<PresentationTemplateVersionRow, 'sha256' | 'format' | 'preview'>): void

  /** What is to be done, oldest first, whoever it belongs to. */
  unfinished(): NamedImport[]
  /** Whether somebody still waits for this attempt. */
  isWanted(attempt: Pick<NamedImport, 'id' | 'generation'>): boolean
  /** Forgets what has failed or was cancelled long ago. Answers all templates, and whether nothing is left to be made. */
  tidy(): { id: string; isFinished: boolean }[]
}

export type UsableTemplate = PresentationTemplateRow & PresentationTemplateVersionRow
/**
 * Both added fields come from the joined template. `version` is null until a first import of it
 * has finished.
 */
export type NamedImport = PresentationImportRow & { name: string; version: number | null }

/**
 * The keys are column names, which `changeImport` puts into its SQL as they stand.
 */
export interface ImportChange {
  status?: TemplateStatus
  stage?: TemplateStage | 'queued' | 'failed' | 'cancelled'
  total_pages?: number
  verified_pages?: number
  error_code?: TemplateImportError | null
}

const IS_UNFINISHED = "status IN ('pending', 'running')"
const WEEK_MS = 7 * 24 * 60 * 60 * 1000

/**
 * `principal` is a function because it is asked anew with each query: when another user signs in,
 * the same store answers for them.
 */
export function createTemplateStore(store: Store, principal: () => string, now = Date.now): TemplateStore {
  // `condition` is SQL text, and `values` fill its placeholders in order. The newest come first,
  // so `[0]` is the latest match; the id settles ties.
  const selectImports = (condition: string, ...values: (string | number)[]) =>
    store.all<NamedImport>(
      `SELECT presentation_import.*, name, version FROM presentation_import
        JOIN presentation_template ON presentation_template.id = template WHERE ${condition}
        ORDER BY presentation_import.created_at DESC, presentation_import.id`,
      ...values,
    )
  const ofUser = 'presentation_import.principal = ?'

  const templates: TemplateStore = {
    // A template without a finished version has NULL there, which equals nothing in the join, so
    // it isn't listed.
    templates: () =>
      store.all<UsableTemplate>(
        `SELECT * FROM presentation_template_version
          JOIN presentation_template ON id = template AND presentation_template.version = presentation_template_version.version
          WHERE principal = ? ORDER BY presentation_template.created_at DESC, id`,
        principal(),
      ),
    template: (id) =>
      store.first('SELECT * FROM presentation_template WHERE id = ? AND principal = ?', id, principal()),
    // The query for the version doesn't look at the owner. Asking for the template first does, and
    // gives undefined for somebody else's.
    version: (template, version) =>
      templates.template(template) &&
      store.first('SELECT * FROM presentation_template_version WHERE template = ? AND version = ?', template, version),

    imports: () => selectImports(`${ofUser} AND status <> 'succeeded'`, principal()),
    import: (id) => selectImports(`${ofUser} AND presentation_import.id = ?`, principal(), id)[0],
    importByKey: (key) => selectImports(`${ofUser} AND idempotency_key = ?`, principal(), key)[0],
    importOf: (template) => selectImports(`${ofUser} AND template = ?`, principal(), template)[0],

    addImport: (idempotencyKey, template) =>
      store.transaction(() => {
        // Looking up the key and inserting share a transaction, so a repeated key can't slip in
        // between. The import is returned as it is now, even if it has long succeeded, and the
        // `template` passed along is ignored.
        const known = templates.importByKey(idempotencyKey)
        if (known) return known
        const [id, at] = [randomUUID(), now()]
        // For a known template the row stays untouched, its name and version included; just an
        // import is added.
        const newTemplate = 'INSERT OR IGNORE INTO presentation_template VALUES (?, ?, ?, NULL, ?, ?)'
        store.run(newTemplate, template.id, principal(), template.name, at, at)
        store.run(
          "INSERT INTO presentation_import VALUES (?, ?, ?, ?, 1, 'pending', 'queued', 0, 0, NULL, ?, ?)",
          id,
          template.id,
          principal(),
          idempotencyKey,
          at,
          at,
        )
        return templates.import(id)!
      }),

    // `updated_at` grows with every change, even if the clock stands still or goes back: with 1000
    // stored and a clock at 1000 or 990, it becomes 1001.
    changeImport(id, change) {
      const columns = Object.keys(change).map((column) => `${column} = ?`)
      // Pages tell news by the time.
      const sql = `UPDATE presentation_import SET ${columns.join(', ')}, updated_at = max(?, updated_at + 1) WHERE id = ?`
      // The values must follow the placeholders: first those of `change`, in the order of its
      // keys, then the time, then the id.
      store.run(sql, ...(Object.values(change) as (string | number | null)[]), now(), id)
    },

    nextGeneration: (id) =>
      store.transaction(() => {
        // From here on `isWanted` is false for the attempt before, so whatever it still reports is
        // dropped.
        store.run('UPDATE presentation_import SET generation = generation + 1 WHERE id = ?', id)
        const anew = {
          status: 'pending',
          stage: 'queued',
          total_pages: 0,
          verified_pages: 0,
          error_code: null,
        } as const
        templates.changeImport(id, anew)
        // Not filtered by user, because after a start the unfinished imports of everybody are
        // begun anew.
        return selectImports('presentation_import.id = ?', id)[0]!
      }),

    finishImport: (id, { sha256, format, preview }) =>
      store.transaction(() => {
        const { template, version } = selectImports('presentation_import.id = ?', id)[0]!
        // No version yet gives 1, and version 1 gives 2. `make` in the imports names the kept
        // folder by the same rule, so the two must stay in step.
        const next = (version ?? 0) + 1
        const sql = 'INSERT INTO presentation_template_version VALUES (?, ?, ?, ?, ?, ?)'
        store.run(sql, template, next, sha256, format, preview, now())
        store.run('UPDATE presentation_template SET version = ?, updated_at = ? WHERE id = ?', next, now(), template)
        store.run("UPDATE presentation_import SET stage = 'completed' WHERE id = ?", id)
        // Goes through `changeImport` so that `updated_at` rises as well.
        templates.changeImport(id, { status: 'succeeded' })
      }),

    unfinished: () => selectImports(IS_UNFINISHED).toReversed(),
    // False once the import was cancelled, has failed or succeeded, or has a newer generation.
    isWanted: ({ id, generation }) =>
      selectImports(`presentation_import.id = ? AND generation = ? AND ${IS_UNFINISHED}`, id, generation).length > 0,

    tidy: () =>
      store.transaction(() => {
        const long = now() - WEEK_MS
        // This has to come first: a template that never got a version can go only when its last
        // import is gone.
        store.run("DELETE FROM presentation_import WHERE status IN ('failed', 'cancelled') AND updated_at < ?", long)
        store.run(
          `DELETE FROM presentation_template WHERE version IS NULL
            AND NOT EXISTS (SELECT 1 FROM presentation_import WHERE template = presentation_template.id)`,
        )
        // Failed and cancelled imports that are still kept count as left too, since they can be
        // retried. Their templates are thus not finished.
        const rows = store.all<{ id: string; left: number }>(
          `SELECT id, EXISTS (SELECT 1 FROM presentation_import
              WHERE template = presentation_template.id AND status <> 'succeeded') AS left
            FROM presentation_template`,
        )
        return rows.map(({ id, left }) => ({ id, isFinished: left === 0 }))
      }),
  }
  return templates
}
