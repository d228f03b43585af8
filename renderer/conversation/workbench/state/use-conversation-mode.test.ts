import { beforeEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import { useConversationMode } from './use-conversation-mode.ts'

const CAPABLE = { active: true, capabilities: ['goal.manage', 'task.discover'] }

beforeEach(() => localStorage.clear())

function openModes(pauseGoal = async () => {}) {
  const conversationId = ref('')
  const participant = ref<typeof CAPABLE | undefined>(CAPABLE)
  const isAtWork = ref(false)
  const modes = effectScope().run(() =>
    useConversationMode({
      conversationId: () => conversationId.value,
      participant: () => participant.value,
      isAtWork: () => isAtWork.value,
      storage: localStorage,
      pauseGoal,
    }),
  )!
  const shown = () => modes.activeMode.value && [modes.activeMode.value.id, modes.activeMode.value.phase]
  return { ...modes, conversationId, participant, isAtWork, shown }
}

test('a mode goes along into the conversation that it was chosen for, and into no other', async () => {
  const modes = openModes()
  await modes.activate('goal')
  modes.conversationId.value = 'older'
  expect(modes.shown()).toBeUndefined()
  modes.conversationId.value = ''
  await modes.activate('goal')
  modes.bindConversation('roof')
  modes.conversationId.value = 'roof'
  expect(modes.shown()).toEqual(['goal', 'selected'])

  // The answer comes when the user looks elsewhere already.
  modes.conversationId.value = 'older'
  modes.acknowledgeSubmit('goal', 'roof')
  expect(modes.shown()).toBeUndefined()
  modes.conversationId.value = 'roof'
  expect(modes.shown()).toEqual(['goal', 'active'])
  modes.complete('goal')
  expect(openModes().availableModeIds.value).toEqual(['goal', 'task_discovery'])
  expect(localStorage.getItem('quillstead.conversation-modes')).toBe('{}')
})

test('whoever leaves goal mode has the agent rest from the goal first', async () => {
  const pauseGoal = vi.fn<() => Promise<void>>().mockRejectedValueOnce(new Error('Away')).mockResolvedValue()
  const modes = openModes(pauseGoal)
  await modes.activate('goal')
  await expect(modes.activate('task_discovery')).rejects.toThrow('Away')
  expect(modes.shown()).toEqual(['goal', 'selected'])
  await modes.activate('task_discovery')
  expect(modes.shown()).toEqual(['task_discovery', 'selected'])
  expect(pauseGoal).toHaveBeenCalledTimes(2)
})

test('offers what the agent can do, and while it works no other mode', async () => {
  const modes = openModes()
  await modes.activate('task_discovery')
  modes.isAtWork.value = true
  expect(modes.availableModeIds.value).toEqual(['task_discovery'])
  // While another conversation opens nobody is known, which says nothing about the mode.
  modes.participant.value = undefined
  await nextTick()
  expect(modes.shown()).toEqual(['task_discovery', 'selected'])
  modes.participant.value = { ...CAPABLE, capabilities: [] }
  await nextTick()
  expect(modes.shown()).toBeUndefined()
})

test('offers no goals that nobody could pause', () => {
  const scope = effectScope()
  const { availableModeIds } = scope.run(() =>
    useConversationMode({
      conversationId: () => '',
      participant: () => CAPABLE,
      isAtWork: () => false,
      storage: localStorage,
    }),
  )!
  expect(availableModeIds.value).toEqual(['task_discovery'])
})
