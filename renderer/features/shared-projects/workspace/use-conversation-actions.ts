import type { ProductProjection } from '@quillstead/types/projection'
import type { ProjectedRun } from '@quillstead/types/run-records'
import { computed, ref } from 'vue'
import { type MessageKey, translate } from '../../../shell/text/translate.ts'
import type { ProjectMembership } from '../hosted/cloud/collaboration-service-client.ts'
import { FAILURE, SharedProjectError } from '../hosted/shared-errors.ts'
import { type RetrySource, retryRun, type SharedCommand, stopRun } from './shared-commands.ts'
import type { SharedCommands } from './use-shared-commands.ts'

interface Options {
  snapshot: () => ProductProjection
  membership: () => Pick<ProjectMembership, 'role' | 'principalId'>
  commands: Pick<SharedCommands, 'send'>
}

/** What was to be ended has ended by itself, or by somebody else, while it was still on the screen. */
const COMES_TOO_LATE: Partial<Record<SharedCommand['kind'], MessageKey>> = {
  cancel_run: 'sharedProject.taskHasEnded',
  respond_interaction: 'sharedProject.questionIsSettled',
  cancel_interaction: 'sharedProject.questionIsSettled',
}

/** What a member can do at the moment in the conversation on the screen. */
export function useConversationActions({ snapshot, membership, commands }: Options) {
  const isSending = ref(false)
  const error = ref('')
  const notice = ref('')

  /** Work is steered by whoever has begun it, and by the owner. */
  function maySteer(activityId: string | undefined): boolean {
    const { role, principalId } = membership()
    const activity = snapshot().activities.find(({ activity_id }) => activity_id === activityId)
    return role === 'owner' || activity?.requested_by_participant_id === principalId
  }

  const question = computed(() => snapshot().pending_interactions[0])
  const mayAnswer = computed(() => {
    const run = snapshot().runs.find(({ run_id }) => run_id === question.value?.run_id)
    return maySteer(run?.activity_id)
  })
  const ownWork = computed(() =>
    snapshot().active_runs.filter((run) => !run.parent_run_id && maySteer(run.activity_id)),
  )
  const stoppable = computed(() => ownWork.value.find(({ status }) => status !== 'cancelling'))
  const isStopping = computed(() => !stoppable.value && ownWork.value.length > 0)
  const failed = computed(() => failedWork(snapshot()))

  /** Whether nothing more is to be done about it here. What is open stands in the list of open commands. */
  async function send(command: SharedCommand): Promise<boolean> {
    if (isSending.value) return false
    isSending.value = true
    error.value = ''
    notice.value = ''
    try {
      const outcome = await commands.send(command)
      if (outcome === 'refused') error.value = translate('sharedProject.commandRefused')
      return outcome !== 'refused'
    } catch (failure) {
      const isLate = failure instanceof SharedProjectError && failure.code === FAILURE.changed
      const lateText = isLate && COMES_TOO_LATE[command.kind]
      if (lateText) {
        notice.value = translate(lateText)
        return true
      }
      error.value = (failure instanceof Error && failure.message) || translate('sharedProject.operationFailed')
      return false
    } finally {
      isSending.value = false
    }
  }

  return {
    isSending,
    error,
    notice,
    question,
    mayAnswer,
    stoppable,
    isStopping,
    failed,
    send,
    stop: () => stoppable.value && send(stopRun(snapshot(), stoppable.value.run_id)),
    retry: () => failed.value && send(retryRun(snapshot(), failed.value)),
  }
}

/** The last work, when it has come to nothing and can be begun again. */
function failedWork({ messages, runs, active_runs }: ProductProjection): RetrySource | undefined {
  const run = runs.findLast(({ parent_run_id }) => !parent_run_id)
  if (!run || active_runs.length > 0 || !['failed', 'interrupted'].includes(run.status)) return undefined
  const messageId = run.retry_source_message_id ?? questionOf(run, messages)
  return messageId ? { runId: run.run_id, messageId, attempt: run.attempt_number ?? 1 } : undefined
}

function questionOf({ run_id }: ProjectedRun, messages: ProductProjection['messages']): string | undefined {
  return messages.find(({ role, source_run_id }) => role === 'user' && source_run_id === run_id)?.message_id
}
