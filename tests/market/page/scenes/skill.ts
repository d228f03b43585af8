/*
 * Mounts SkillScene in the given state, on the public tab for two of the states, and then has an
 * entry opened.
 */
import { h } from 'vue'
import type { Scene } from '../scene.ts'
import SkillScene from '../SkillScene.vue'

/** One skill with its files. */
export default {
  states: ['usual', 'published', 'long', 'opening', 'broken', 'account', 'service'],
  open: (state) => () =>
    h(SkillScene, { state, tab: state === 'published' || state === 'service' ? 'public' : 'mine' }),
  presses: () => ['.application-entry__open'],
} satisfies Scene
