/*
 * Checks how skills and plug-ins are offered, chosen, stored for each conversation and dropped
 * once they are gone. Most tests go through openSelection, which starts the selection in its own
 * scope with sources that a test can replace one by one, and waits until the first lists are in.
 * Choices are made by option id, while what is requested and stored are skill references, so the
 * tests go back and forth between the two. The selection and the tests share localStorage, which
 * lets a test plant earlier choices or see that none remain.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import type { ComposerPlugin, SelectableRuntimeSkill, SkillSources } from './skill-options.ts'
import { useConversationRuntimeSkillSelection } from './use-runtime-skill-selection.ts'

// Choices outlive a selection in storage, so they would leak from one test into the next. Warnings
// are silenced for the output.
beforeEach(() => {
  localStorage.clear()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})

/**
 * The id and the reference are kept distinct, id-rhyme and rhyme@1, so that a mix-up of the two
 * shows.
 */
function skill(name: string, origin: SelectableRuntimeSkill['origin'] = 'installed'): SelectableRuntimeSkill {
  return { id: `id-${name}`, name, skillRef: `${name}@1`, title: name, description: '', whenToUse: '', origin }
}

function plugin(name: string, change: Partial<ComposerPlugin> = {}): ComposerPlugin {
  return {
    id: `plugin:${name}`,
    name,
    enabled: true,
    missingEnvironment: [],
    displayName: name,
    description: '',
    skills: [],
    activationContributions: [{ kind: 'runtime_skills', placements: ['conversation_composer'] }],
    ...change,
  }
}

/**
 * The middle one is never offered below, although it is installed: it is not visible to the user.
 */
const skills = [skill('presentation-authoring', 'builtin'), skill('vision-analysis'), skill('rhyme')]
const bookSkills = [skill('read-books', 'plugin'), skill('close-books', 'plugin')]
const ledger = plugin('ledger', { skills: ['read-books', 'close-books'] })

/**
 * An empty conversation id stands for a conversation that doesn't exist yet.
 */
async function openSelection(listed: Partial<SkillSources> = {}, conversationId = '') {
  const place = ref(conversationId)
  const errorMessage = ref('')
  const selection = effectScope().run(() =>
    useConversationRuntimeSkillSelection({
      conversationId: () => place.value,
      storage: localStorage,
      errorMessage,
      // The ability counts as selected from outside, which is why its plug-in has the tick in the
      // first test.
      selectedCapabilityIds: () => ['browser'],
      sources: {
        listPlugins: async () => [ledger],
        listSkills: async () => [...skills, ...bookSkills],
        follow: () => () => {},
        ...listed,
      },
    }),
  )!
  // The timer fires after the promises of the lists have settled, so a test starts with a loaded
  // catalog.
  await new Promise((resolve) => setTimeout(resolve))
  const offered = () => selection.skillOptions.value.map(({ id, selected }) => (selected ? `${id} ✓` : id))
  return { ...selection, place, errorMessage, offered }
}

test('offers whole plug-ins, then what can be asked for alone', async () => {
  // Two contributions for the same ability, but just the one placed in the composer becomes an
  // option. Otherwise it would be offered twice.
  const browser = plugin('browser', {
    activationContributions: [
      { kind: 'product_capability', capabilityId: 'browser', placements: ['conversation_composer'] },
      { kind: 'product_capability', capabilityId: 'browser', placements: ['conversation_quick_access'] },
    ],
  })
  // Each fails for one reason: switched off, still lacking a setting, or naming a skill that isn't
  // in the list.
  const others = [
    plugin('off', { ...ledger, name: 'off', enabled: false }),
    plugin('keyless', { ...ledger, name: 'keyless', missingEnvironment: ['KEY'] }),
    plugin('half', { skills: ['read-books', 'gone'] }),
  ]
  const selection = await openSelection({ listPlugins: async () => [ledger, browser, ...others] })
  expect(selection.offered()).toEqual([
    'plugin-activation:ledger:runtime-skills',
    'plugin-activation:browser:product-capability:browser ✓',
    'id-presentation-authoring',
    'id-rhyme',
  ])
  expect(selection.skillOptions.value[2]?.aliases).toContain('ppt')
  // The caller gets the capability id back.
  expect(selection.select('plugin-activation:browser:product-capability:browser')).toEqual({
    kind: 'product_capability',
    capabilityId: 'browser',
  })
})

test('what was chosen for a new conversation goes along into it, and into no other', async () => {
  const selection = await openSelection()
  expect(selection.select('plugin-activation:ledger:runtime-skills')).toEqual({ kind: 'runtime_skills' })
  selection.select('id-rhyme')
  // Choosing it again answers undefined and leaves it chosen, as the list below shows.
  expect(selection.select('id-rhyme')).toBeUndefined()
  expect(selection.selectedSkills.value.map(({ label, source }) => [label, source])).toEqual([
    ['ledger', 'plugin'],
    ['rhyme', 'runtime'],
  ])
  // Another conversation starts without the choices made for the new one, and they are still there
  // on the way back.
  selection.place.value = 'older'
  expect(selection.requestedSkillRefs.value).toEqual([])
  selection.place.value = ''
  // Called while the new conversation is still in place, so that its choices are carried to roof
  // before the id changes.
  selection.bindConversation('roof')
  selection.place.value = 'roof'
  // The plug-in was chosen first, so its references lead, in sorted order.
  expect(selection.requestedSkillRefs.value).toEqual(['close-books@1', 'read-books@1', 'rhyme@1'])
  // Removing the plug-in takes out both of its references and leaves the skill chosen separately.
  selection.remove('plugin-activation:ledger:runtime-skills')
  expect(selection.requestedSkillRefs.value).toEqual(['rhyme@1'])
  selection.clear()
  // Clearing leaves no entry behind, not even one with an empty list.
  expect(localStorage).toHaveLength(0)
})

test('what has gone is dropped, but not while nobody can say so', async () => {
  const chosen = ['gone@1', 'read-books@1', 'rhyme@1']
  const store = () => localStorage.setItem('quillstead.conversation-skills:roof', JSON.stringify(chosen))
  store()
  const away = () => Promise.reject(new Error('Away'))
  // Without the list of skills, nothing can be judged to be gone. All three stay, and the error is
  // shown.
  const failed = await openSelection({ listSkills: away }, 'roof')
  expect([failed.errorMessage.value, failed.requestedSkillRefs.value]).toEqual(['Away', chosen])
  // The skills are known here, so gone@1 is dropped. Whether the plug-in of read-books@1 still
  // exists can't be told, so that one stays.
  const withoutPlugins = await openSelection({ listPlugins: away }, 'roof')
  expect(withoutPlugins.requestedSkillRefs.value).toEqual(['read-books@1', 'rhyme@1'])
  // Stored afresh, so that the next selection starts from all three again.
  store()
  // An empty list is an answer, unlike a failure: no plug-in offers read-books@1 any more, and it
  // is dropped.
  const without = await openSelection({ listPlugins: async () => [] }, 'roof')
  expect(without.requestedSkillRefs.value).toEqual(['rhyme@1'])
})

test('a skill that is installed meanwhile is offered', async () => {
  let tell = () => {}
  const known = [...skills]
  // Copies the array at each call, so the new skill comes in through a second listing and not
  // through a shared reference.
  const listSkills = async () => [...known]
  const listPlugins = vi.fn(async () => [])
  const follow = (listener: () => void) => {
    tell = listener
    return () => {}
  }
  const selection = await openSelection({ listSkills, listPlugins, follow })
  known.push(skill('minutes'))
  tell()
  await vi.waitFor(() => expect(selection.offered()).toContain('id-minutes'))
  // News about skills doesn't make the plug-ins load again.
  expect(listPlugins).toHaveBeenCalledOnce()
})

test('a message asks for 32 skills at most', async () => {
  // These fill 31 of the 32 places.
  const many = Array.from({ length: 31 }, (_, index) => skill(`s${index}`))
  const selection = await openSelection({ listSkills: async () => [...many, ...skills, ...bookSkills] })
  for (const { id } of many) selection.select(id)
  // Its two skills would make 33. It is refused as a whole, with neither of them added, which is
  // why one place is still free for the next.
  expect(selection.select('plugin-activation:ledger:runtime-skills')).toBeUndefined()
  expect(selection.select('id-rhyme')).toEqual({ kind: 'runtime_skill' })
  // With 32 chosen, even a single skill is refused.
  expect(selection.select('id-presentation-authoring')).toBeUndefined()
})
