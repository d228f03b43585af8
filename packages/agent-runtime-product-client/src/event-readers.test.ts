/*
 * Checks the readers of ledger events against messages put into protobuf's JSON form, in which
 * enumerations are names rather than numbers. Activity kinds and wait reasons are compared with
 * what activityKind and waitReason give for the same enum values, so the two ways of reading
 * cannot drift apart unnoticed. The rest covers how waits replace one another and how task targets
 * are unwrapped and refused.
 */
import { toJson, create } from '@bufbuild/protobuf'
import { ActivityKind, ActivityStartedSchema } from '@quillstead/agent-protocol/conversation_records'
import { RunWaitingSchema, RunWaitReason } from '@quillstead/agent-protocol/run_records'
import type { JsonObject } from '@quillstead/types/json-object'
import { describe, expect, it, test } from 'vitest'
import { activityKind, waitReason } from './activity-run-graph.ts'
import { activityKindFromEvent, projectTaskTargetFromEvent, runWaitFromEvent } from './event-readers.ts'
import { id, uuid } from './messages.fixture.ts'

/** As ledger records carry it. */
const waiting = (message: object) =>
  toJson(RunWaitingSchema, create(RunWaitingSchema, message), { useProtoFieldName: true }) as JsonObject

describe('events name', () => {
  // A numeric TypeScript enum also maps numbers back to names, so its values hold both; only the
  // numbers are kept.
  const valuesOf = (enumeration: object) => Object.values(enumeration).filter((value) => typeof value === 'number')

  test('the same kinds of activities as projections', () => {
    for (const kind of valuesOf(ActivityKind).filter(Boolean)) {
      // The proto field name option is not needed here, as "kind" is spelled the same in both
      // forms.
      const data = toJson(ActivityStartedSchema, create(ActivityStartedSchema, { kind })) as JsonObject
      expect(activityKindFromEvent(data)).toBe(activityKind(kind))
    }
    // The number 3 is refused because the reader matches the endings of names.
    for (const kind of [undefined, 'ACTIVITY_KIND_UNSPECIFIED', 3]) {
      expect(() => activityKindFromEvent({ kind })).toThrow('ActivityStarted record has an unknown Activity kind')
    }
  })

  test('the same reasons for waits', () => {
    // Zero is unspecified and has its own case below. RECOVERY_REQUIRED is left out because it
    // cannot be read without an error code, which these messages lack.
    const reasons = valuesOf(RunWaitReason).filter((reason) => reason && reason !== RunWaitReason.RECOVERY_REQUIRED)
    for (const reason of reasons) {
      expect(runWaitFromEvent(waiting({ waitReason: reason })).wait_reason).toBe(waitReason(reason))
    }
    // 'approval' is already the product word and lacks the ending _APPROVAL, so it is not taken
    // for a name.
    for (const wait_reason of [undefined, 'RUN_WAIT_REASON_UNSPECIFIED', 'approval']) {
      expect(() => runWaitFromEvent({ wait_reason })).toThrow('RunWaiting record has an unknown wait reason')
    }
  })
})

describe('a wait', () => {
  it('takes the place of the one before', () => {
    const data = waiting({ waitReason: RunWaitReason.APPROVAL, waitInteractionId: id(1) })
    const before = { wait_invocation_id: uuid(2), recovery_error_code: 'cursor_compacted' }
    // The reader returns all members, some as undefined, so the spread clears the old invocation
    // and error code. toEqual ignores those undefined members.
    expect({ ...before, ...runWaitFromEvent(data) }).toEqual({ wait_reason: 'approval', wait_interaction_id: uuid(1) })
    // Spaces around an identifier are trimmed.
    expect(runWaitFromEvent({ ...data, wait_interaction_id: ` ${uuid(1)} ` }).wait_interaction_id).toBe(uuid(1))
  })

  it('for a recovery says what is needed', () => {
    const recovery = { waitReason: RunWaitReason.RECOVERY_REQUIRED }
    expect(runWaitFromEvent(waiting({ ...recovery, recoveryErrorCode: 45 }))).toMatchObject({
      recovery_error_code: 'credential_refresh_required',
    })
    // Without a code, a recovery could not say what is needed, so it is refused.
    expect(() => runWaitFromEvent(waiting(recovery))).toThrow('Repair wait has no closed Runtime error code')
  })
})

it('reads the target of a task, whose identifiers are records', () => {
  const target = {
    project_id: uuid(1),
    work_item_id: uuid(2),
    project_revision: '4',
    work_item_revision: '5',
    controller_conversation_id: uuid(6),
    controller_fencing_token: '8',
  }
  // Two of the identifiers are wrapped here; the plain form two lines down must give the same
  // target.
  const event = { ...target, project_id: { value: uuid(1) }, controller_conversation_id: { value: uuid(6) } }
  expect(projectTaskTargetFromEvent(event)).toStrictEqual(target)
  expect(projectTaskTargetFromEvent(target)).toStrictEqual(target)
  expect(projectTaskTargetFromEvent(undefined)).toBeUndefined()
  // Only undefined means that there is no target; null is an error.
  expect(() => projectTaskTargetFromEvent(null)).toThrow('Invalid task event target')
  // An extra field is refused, even an empty one.
  expect(() => projectTaskTargetFromEvent({ ...event, title: '' })).toThrow('Invalid project task target fields')
  expect(() => projectTaskTargetFromEvent({})).toThrow('Invalid project task identity')
})
