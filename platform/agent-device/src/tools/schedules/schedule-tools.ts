/*
 * Gives the agent tools to list, create, change and control tasks that run at set times. For those
 * that alter something, leave builds the question from the full definition, and run then acts on
 * the store. Creation and change build their definition in both steps through the same helper, so
 * what is asked and what is done come from the same arguments. Answers go through one job helper,
 * which adds the latest occurrence.
 */
import { create } from '@bufbuild/protobuf'
import {
  AutomationApprovalPolicy,
  AutomationConcurrencyPolicy,
  type AutomationGoalDefinition,
  AutomationGoalDefinitionSchema,
  AutomationGoalStatus,
  AutomationLatenessPolicy,
  AutomationPriority,
  AutomationSessionTarget,
} from '@quillstead/agent-protocol/local_runtime'
import { type Static, Type } from '@sinclair/typebox'
import { usableDefinition } from '../../automations/automation-definition.ts'
import type { AutomationStore } from '../../automations/automation-store.ts'
import { definitionOf, type Occurrences } from '../../automations/occurrences.ts'
import { systemZone, type Time, timingOf } from '../../automations/schedule-times.ts'
import type { AutomationRow } from '../../ledger/tables/automations.ts'
import type { Leave } from '../../tool-contract/leave.ts'
import { defineTool, type ToolSource } from '../../tool-contract/tool.ts'
import type { Workplace } from '../../tool-contract/workplace.ts'
import { askedSchedule, jobOf, objectiveOf, scheduleText } from './schedule-jobs.ts'

/**
 * All three are optional to the schema because an update may leave the time alone; the schema
 * itself doesn't stop a call from giving none or several.
 */
const TIME = {
  at: Type.Optional(Type.String({ description: 'Once: date and time of the user, as in 2026-03-01T08:00' })),
  every_minutes: Type.Optional(Type.Integer({ minimum: 1 })),
  cron: Type.Optional(
    Type.String({ description: 'Minute, hour, day, month and weekday in the time of the user: 0 8 * * 1-5' }),
  ),
}
const Name = Type.String({ minLength: 1, maxLength: 200 })
const Instruction = Type.String({
  minLength: 1,
  description: 'What you shall do each time. You will know nothing of this conversation then, so put all into it.',
})
const Id = Type.String({ description: 'From schedules_list' })

/**
 * Lets people say what the agent shall do by itself later on. The question shows all of it each time: a page that the
 * agent reads must not plant a task.
 */
export function createScheduleTools(automations: AutomationStore, occurrences: Occurrences): ToolSource {
  const job = (automation: AutomationRow) => jobOf(automation, occurrences.latest(automation.id))

  /** What an automation becomes with these changes. */
  function changed(id: string, { name, instruction, ...time }: Static<typeof Changes>): AutomationGoalDefinition {
    const definition = definitionOf(automations.require(id))
    // Callers must take the id out first, since whatever is left over counts as a time. {
    // every_minutes: 90 } has one key and replaces the timing; a new name alone leaves none and
    // keeps the schedule.
    const isMoved = Object.keys(time).length > 0
    // Later spreads win over the stored definition, and a false condition spreads nothing, so
    // omitted fields keep their values. The merged whole is checked again, even if only the name
    // changed.
    return usableDefinition(
      {
        ...definition,
        ...(name !== undefined && { name }),
        ...(instruction !== undefined && { objective: Buffer.from(instruction) }),
        ...(isMoved && timingOf(time, definition.timezone)),
      },
      Date.now(),
    )
  }

  const listTool = defineTool({
    key: 'schedules.list@1',
    name: 'schedules_list',
    description: 'Lists the tasks that you do for the user by yourself at set times.',
    parameters: Type.Object({}),
    run: () => ({ jobs: automations.all().map(job) }),
  })

  const createScheduleTool = defineTool({
    key: 'schedules.create@1',
    name: 'schedules_create',
    description:
      'Sets up a task that you will do by yourself, once or again and again, each time in a new conversation. ' +
      'Give one of at, every_minutes and cron.',
    parameters: Type.Object({ name: Name, instruction: Instruction, ...TIME }),
    // Building the definition here makes unusable arguments fail before anybody is asked. The run
    // builds it anew with the clock of that moment, as time may have passed before the answer.
    leave: (args, workplace) => leaveFor(SET_UP, newDefinition(args, workplace)),
    run: (args, workplace) => ({ job: job(automations.create(newDefinition(args, workplace), true)) }),
  })

  const Changes = Type.Object({ name: Type.Optional(Name), instruction: Type.Optional(Instruction), ...TIME })
  const updateTool = defineTool({
    key: 'schedules.update@1',
    name: 'schedules_update',
    description: 'Changes a task that you do at set times. What you leave out stays as it is.',
    parameters: Type.Object({ id: Id, ...Changes.properties }),
    // The question shows the task as it would be after the change, not as it is now.
    leave: ({ id, ...changes }) => leaveFor(CHANGE, changed(id, changes)),
    run({ id, ...changes }) {
      // Read before the replacement, because the decision below depends on whether the task was
      // completed until now.
      const { status } = automations.require(id)
      const automation = automations.replace(id, changed(id, changes))
      // One that is over gets another time to run then.
      return { job: job(status === AutomationGoalStatus.COMPLETED ? automations.setActive(id, true) : automation) }
    },
  })

  const controlTool = defineTool({
    key: 'schedules.control@1',
    name: 'schedules_control',
    description: 'Pauses, resumes or deletes a task that you do at set times, or runs it once now.',
    parameters: Type.Object({
      id: Id,
      action: Type.Union(['pause', 'resume', 'run', 'delete'].map((word) => Type.Literal(word))),
    }),
    // The cast holds because the schema admits just the four words that are keys of CONTROLS;
    // mapping over strings loses their literal types.
    leave: ({ id, action }) => leaveFor(CONTROLS[action as Control], definitionOf(automations.require(id))),
    run({ id, action }) {
      const before = automations.require(id)
      if (action === 'delete') {
        // Described before removal, while the row and its latest occurrence can still be looked
        // up. The answer then overrides what no longer holds: it is disabled and has no next run.
        const last = job(before)
        automations.remove(id)
        return { job: { ...last, enabled: false, next_run: undefined } }
      }
      // Running now leaves the active state to the store and doesn't set it here. Delete has
      // already returned, so the other branch sees resume, which gives true, or pause, which gives
      // false.
      if (action === 'run') automations.runNow(id)
      else automations.setActive(id, action === 'resume')
      // Read again, since the row fetched above predates the action.
      return { job: job(automations.require(id)) }
    },
  })

  return {
    tools({ isSubAgent, isUnattended, isNarrow }) {
      if (isSubAgent || isUnattended) return []
      const first = [listTool, createScheduleTool]
      // Changing and controlling need the id of an existing task, so a narrow round gets them only
      // once there is one. Other rounds have all four from the start.
      return isNarrow && automations.all().length === 0 ? first : [...first, updateTool, controlTool]
    },
  }
}

type Control = 'pause' | 'resume' | 'run' | 'delete'

type Question = Pick<Leave, 'title' | 'question' | 'effect'>

const SET_UP: Question = { title: 'Set up this task?', question: 'setUpTask', effect: 'Runs by itself' }
const CHANGE: Question = { title: 'Change this task?', question: 'changeTask', effect: 'Runs by itself' }
const CONTROLS: Readonly<Record<Control, Question>> = {
  pause: { title: 'Pause this task?', question: 'pauseTask', effect: 'Doesn’t run until it is resumed' },
  resume: { title: 'Resume this task?', question: 'resumeTask', effect: 'Runs by itself' },
  run: { title: 'Run this task now?', question: 'runTask', effect: 'Runs once' },
  delete: { title: 'Delete this task?', question: 'deleteTask', effect: 'Never runs again' },
}

/**
 * Tells the task twice: as text for reading and as data for pages. The text for a daily task
 * begins “News”, then “cron 0 8 * * *”, then an empty line and the whole instruction. The
 * definition must have a schedule, or the structured form throws.
 */
function leaveFor(question: Question, definition: AutomationGoalDefinition): Leave {
  const description = `${definition.name}\n${scheduleText(definition)}\n\n${objectiveOf(definition)}`
  const task = { name: definition.name, instruction: objectiveOf(definition), schedule: askedSchedule(definition) }
  return { reach: 'outside', ...question, description, document: () => ({ task }) }
}

/**
 * Whatever isn't the name or the instruction is gathered as the time, so a further argument to the
 * creation tool would end up there unless it is taken out here.
 */
function newDefinition(
  { name, instruction, ...time }: { name: string; instruction: string } & Time,
  { workspaceId, folder }: Workplace,
): AutomationGoalDefinition {
  // A new task takes the system's time zone, whereas a change keeps the one stored with it. The
  // timing is spread last, so its fields win over those above. The lateness window of 86,400,000
  // milliseconds is 24 hours, and a workplace without a folder leaves workdir unset.
  const definition = create(AutomationGoalDefinitionSchema, {
    name,
    objective: Buffer.from(instruction),
    priority: AutomationPriority.NORMAL,
    execution: {
      requestedModelClass: 'chat.balanced',
      workspaceId,
      workdir: folder ?? undefined,
      sessionTarget: AutomationSessionTarget.ISOLATED,
      approvalPolicy: AutomationApprovalPolicy.SUPERVISED,
    },
    concurrencyPolicy: AutomationConcurrencyPolicy.SKIP,
    latenessPolicy: AutomationLatenessPolicy.CATCH_UP,
    latenessWindowMillis: 86_400_000n,
    retry: { maxAttempts: 3, baseBackoffMillis: 1000n, factor: 2, maxBackoffMillis: 60_000n },
    ...timingOf(time, systemZone()),
  })
  return usableDefinition(definition, Date.now())
}
