/*
 * Finds stored automation definitions that can't be decoded or no longer keep the rules, and
 * replaces them with the best that can be saved. Such an automation is paused without a next run,
 * so `claimDue` passes it by. Definitions copied into occurrences are looked at afterwards, and
 * dropped if they can't be decoded.
 */
import { create, fromBinary, toBinary } from '@bufbuild/protobuf'
import {
  type AutomationGoalDefinition,
  AutomationApprovalPolicy,
  AutomationConcurrencyPolicy,
  AutomationGoalDefinitionSchema,
  AutomationGoalStatus,
  AutomationLatenessPolicy,
  AutomationOccurrenceStatus,
  AutomationPriority,
  AutomationSessionTarget,
} from '@quillstead/agent-protocol/local_runtime'
import { LOST_WORDS } from '../content/content-store.ts'
import type { Ledger } from '../ledger/ledger.ts'
import { IS_OPEN, takeBackOccurrences } from '../ledger/occurrence-rows.ts'
import type { AutomationRow, OccurrenceRow } from '../ledger/tables/automations.ts'
import { usableDefinition } from './automation-definition.ts'

/**
 * One that a disk has torn rests until the user has looked at it: nobody knows any more when it is due, and pages would
 * refuse all others with it.
 */
export function pauseTornAutomations({ store, now }: Ledger): void {
  for (const { id, definition, created_at } of store.all<AutomationRow>('SELECT * FROM automation')) {
    const stored = decoded(definition)
    // Bytes may decode well and still hold values that the rules refuse, so both checks are
    // needed.
    if (stored && isUsable(stored, now())) continue
    // Its occurrences are dealt with before the definition changes, so that none goes on with what
    // has been mended.
    takeBackOccurrences(store, id, now())
    store.run(
      'UPDATE automation SET revision = revision + 1, status = ?, definition = ?, next_run_at = NULL WHERE id = ?',
      AutomationGoalStatus.PAUSED,
      toBinary(AutomationGoalDefinitionSchema, mended(stored, created_at, now())),
      id,
    )
  }
  // What an attempt has sent, which another one would repeat.
  const begun = `SELECT * FROM occurrence WHERE ${IS_OPEN} AND status <> ${AutomationOccurrenceStatus.RUNNING}
    AND definition IS NOT NULL`
  for (const { number, definition } of store.all<OccurrenceRow>(begun)) {
    // Without its own copy the occurrence takes the automation's definition at the next claim,
    // which by now can be read.
    if (!decoded(definition!)) store.run('UPDATE occurrence SET definition = NULL WHERE number = ?', number)
  }
}

function decoded(definition: Uint8Array): AutomationGoalDefinition | undefined {
  try {
    return fromBinary(AutomationGoalDefinitionSchema, definition)
  } catch {
    return undefined
  }
}

function isUsable(definition: AutomationGoalDefinition, now: number): boolean {
  try {
    usableDefinition(definition, now)
    return true
  } catch {
    return false
  }
}

/** With all fields that still keep the rules. */
function mended(torn: AutomationGoalDefinition | undefined, createdAt: number, now: number): AutomationGoalDefinition {
  // The starting point has to keep the rules by itself: `mended` tests fields on top of it, and a
  // fault here would make good ones look bad.
  const blank = create(AutomationGoalDefinitionSchema, {
    name: LOST_WORDS,
    objective: Buffer.from(LOST_WORDS),
    priority: AutomationPriority.NORMAL,
    schedule: { schedule: { case: 'onceAtUnixMs', value: BigInt(createdAt) } },
    execution: {
      requestedModelClass: 'chat.balanced',
      sessionTarget: AutomationSessionTarget.ISOLATED,
      approvalPolicy: AutomationApprovalPolicy.SUPERVISED,
    },
    concurrencyPolicy: AutomationConcurrencyPolicy.SKIP,
    latenessPolicy: AutomationLatenessPolicy.SKIP,
    retry: { maxAttempts: 1, baseBackoffMillis: 1000n, factor: 1, maxBackoffMillis: 1000n },
    timezone: 'UTC',
  })
  // Fields are tried one at a time on top of what has been kept so far. If the name is fine and
  // the timezone is broken, the name is kept and the timezone stays UTC. With nothing decoded the
  // blank comes back unchanged. A field that is valid only together with a later one is lost, as
  // the order is that of the object's entries.
  return Object.entries(torn ?? {}).reduce((definition, [field, value]) => {
    const fuller = { ...definition, [field]: value as unknown }
    return isUsable(fuller, now) ? fuller : definition
  }, blank)
}
