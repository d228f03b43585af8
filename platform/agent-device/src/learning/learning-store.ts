import { randomUUID } from 'node:crypto'
import { ExperienceKind as Kind, LearningGraphNodeState as State } from '@quillstead/agent-protocol/evolution_services'
import { v5 } from 'uuid'
import type { ContentStore } from '../content/content-store.ts'
import { IS_KNOWN, IS_SWITCHED_OFF, IS_WAITING, UseOutcome } from '../ledger/experience-rows.ts'
import type { Ledger } from '../ledger/ledger.ts'
import { SHOWN_RUNS } from '../ledger/shown-runs.ts'
import type { ExperienceRow } from '../ledger/tables/learning.ts'

/** An experience in words. */
export interface ClaimDocument {
  claim: string
  /** What it is good for; empty for a fact. */
  outcome: string
  /** When it holds. */
  conditions: { key: string; value: string }[]
}

export interface Experience extends ExperienceRow {
  words: ClaimDocument
}

export interface NewExperience extends ClaimDocument {
  kind: Kind
  /** The runs that it comes from. */
  runs: readonly string[]
}

/**
 * What the agent has learned. Experiences wait until the user agrees. Whatever was stopped, or whose messages were taken
 * back, isn't found any more.
 */
export interface LearningStore {
  propose(dreamId: string, experiences: readonly NewExperience[]): void
  /** The same key again makes the fact's next version. */
  remember(fact: { key: string; content: string; runId: string }): void
  /** Those that the user hasn't decided about, newest first. */
  waiting(limit: number): Experience[]
  /** What models may hear of, newest first. */
  known(limit: number): Experience[]
  /** As far as models may still hear of it. */
  toldTo(runId: string): Experience[]
  /**
   * The same of the facts that a conversation holds: it was told them, or the agent has remembered them there. Only what
   * still counts there does so, and not what was said about a message that is answered anew.
   */
  factsHeardIn(conversationId: string, answeredMessage?: string): Experience[]
  /** Only these can be switched on again. Their version grows each time. */
  instincts(withSwitchedOff: boolean, limit: number): Experience[]
  find(id: string): ExperienceRow | undefined
  decide(id: string, state: State): ExperienceRow
  /** The runs that it comes from, as far as their messages still stand. */
  evidence(experience: ExperienceRow): string[]
  /** The ids of what it has found, whatever has become of that. */
  ofDream(dreamId: string): string[]
  figures(growthSince: number): { waiting: number; published: number }
}

export function createLearningStore({ store, now }: Ledger, contents: ContentStore): LearningStore {
  /** Contents never change. */
  const claims = new Map<string, ClaimDocument>()

  function withWords(row: ExperienceRow): Experience {
    let words = claims.get(row.claim)
    if (!words) {
      words = JSON.parse(Buffer.from(contents.load(contents.byId(row.claim))).toString()) as ClaimDocument
      claims.set(row.claim, words)
      if (claims.size > MAX_REMEMBERED) claims.delete(claims.keys().next().value!)
    }
    return { ...row, words }
  }

  const select = (condition: string, ...values: (string | number)[]): Experience[] =>
    store
      .all<ExperienceRow>(`SELECT * FROM experience WHERE ${condition} ORDER BY number DESC LIMIT ?`, ...values)
      .map(withWords)

  function insert(row: Partial<ExperienceRow> & { kind: Kind; state: State }, words: ClaimDocument, runs: Runs): void {
    const { dream = null, kind, state, fact_key = null, version = 1 } = row
    const isKnown = state === State.ACTIVE
    const id = randomUUID()
    store.run(
      `INSERT INTO experience (id, dream, kind, state, fact_key, version, claim, created_at, learned_at, changed_at, uses,
        successes, failures) VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?8, 0, 0, 0)`,
      id,
      dream,
      kind,
      state,
      fact_key,
      version,
      contents.store(JSON.stringify(words), 'application/json').contentId!.value,
      now(),
      isKnown ? now() : null,
    )
    const { number } = learning.find(id)!
    for (const run of new Set(runs)) {
      store.run('INSERT INTO experience_evidence (experience, run) VALUES (?, ?)', number, run)
    }
  }

  const learning: LearningStore = {
    propose: (dream, experiences) =>
      store.transaction(() => {
        for (const { kind, runs, claim, outcome, conditions } of experiences) {
          insert({ dream, kind, state: State.CANDIDATE }, { claim, outcome, conditions }, runs)
        }
      }),

    remember: ({ key, content, runId }) =>
      store.transaction(() => {
        const before = store.first<ExperienceRow>(
          'SELECT * FROM experience WHERE fact_key = ? ORDER BY version DESC LIMIT 1',
          key,
        )
        if (before?.state === State.ACTIVE) {
          store.run('UPDATE experience SET state = ?, changed_at = ? WHERE id = ?', State.SUPERSEDED, now(), before.id)
        }
        const version = (before?.version ?? 0) + 1
        const words = { claim: content, outcome: '', conditions: [] }
        insert({ kind: Kind.SEMANTIC, state: State.ACTIVE, fact_key: key, version }, words, [runId])
      }),

    waiting: (limit) => select(IS_WAITING, limit),
    known: (limit) => select(IS_KNOWN, limit),
    toldTo: (runId) =>
      select(
        `number IN (SELECT experience FROM experience_use WHERE run = ? AND outcome IS NOT ${UseOutcome.LOOKED_UP})
          AND ${IS_KNOWN}`,
        runId,
        MAX_TOLD,
      ),
    factsHeardIn: (conversationId, answeredMessage = '') =>
      select(
        `fact_key IS NOT NULL AND ${IS_KNOWN} AND number IN (
          WITH heard AS (SELECT id FROM (${SHOWN_RUNS}) WHERE message <> ?2)
          SELECT experience FROM heard JOIN experience_use ON run = heard.id WHERE outcome IS NULL
          UNION SELECT experience FROM heard JOIN experience_evidence ON run = heard.id)`,
        conversationId,
        answeredMessage,
        MAX_TOLD,
      ),
    instincts: (withSwitchedOff, limit) =>
      select(`kind = ${Kind.INSTINCT} AND (${IS_KNOWN}${withSwitchedOff ? ` OR ${IS_SWITCHED_OFF}` : ''})`, limit),

    find: (id) => store.first<ExperienceRow>('SELECT * FROM experience WHERE id = ?', id),

    decide(id, state) {
      store.run(
        `UPDATE experience SET state = ?1, changed_at = ?2,
          version = version + (kind = ${Kind.INSTINCT} AND learned_at IS NOT NULL),
          learned_at = coalesce(learned_at, iif(?1 = ${State.ACTIVE}, ?2, NULL)) WHERE id = ?3`,
        state,
        now(),
        id,
      )
      return learning.find(id)!
    },

    evidence: ({ number }) =>
      store
        .all<{ run: string }>(
          `SELECT run FROM experience_evidence JOIN run ON run.id = run
            WHERE experience = ? AND retracted_seq IS NULL ORDER BY ended_revision`,
          number,
        )
        .map(({ run }) => run),

    ofDream: (dreamId) =>
      store
        .all<{ id: string }>('SELECT id FROM experience WHERE dream = ? ORDER BY number', dreamId)
        .map(({ id }) => id),

    figures(growthSince) {
      const count = (condition: string, ...values: number[]): number =>
        store.first<{ count: number }>(`SELECT count(*) AS count FROM experience WHERE ${condition}`, ...values)!.count
      return { waiting: count(IS_WAITING), published: count(`${IS_KNOWN} AND learned_at >= ?`, growthSince) }
    },
  }
  return learning
}

type Runs = readonly string[]

const MAX_REMEMBERED = 2000
/** More than anybody is ever told. */
const MAX_TOLD = 1000

/** All versions of a fact are one memory. Other experiences have one version each. */
export function memoryIdOf({ id, fact_key }: Pick<ExperienceRow, 'id' | 'fact_key'>): string {
  return relatedId(fact_key ?? id, 'memory')
}

/** For what the protocol names apart, though it comes and goes with the experience. */
export function relatedId(id: string, what: 'memory' | 'evaluation' | 'approval' | 'promotion'): string {
  return v5(`${what} ${id}`, NAMESPACE)
}

const NAMESPACE = 'c9c1cf6a-9a4c-4f3d-a0f5-3f6f3c1d8f0e'
