/*
 * Mounts the card with hand-made summaries and checks its texts, its classes and the events it
 * emits. The first test uses a summary with everything filled in; the others start from the empty
 * one and set only what their case needs. Expected texts are mostly message keys, so the wording
 * of a translation doesn't matter here.
 */
import { mount } from '@vue/test-utils'
import { expect, onTestFinished, test } from 'vitest'
import { createEmptyGrowthHomeSummary, type GrowthHomeSummary } from './growth-home-summary.ts'
import GrowthHomeSection from './GrowthHomeSection.vue'

const PULSE = 'desktop.vnext.conversation.landing.pulse'
/** Of a day in March 2026. */
const noon = (day: number) => new Date(2026, 2, day, 12).toISOString()

/**
 * The three days add up to helpedTasks, 0 + 1 + 4 = 5, and 5 against the previous 4 is what calls
 * for the upward comparison.
 */
const grown: GrowthHomeSummary = {
  learnedThisWeek: 1,
  pending: 2,
  helpedTasks: 5,
  helpedPrevious7Days: 4,
  helpedTrend: [0, 1, 4].map((successfulUses, day) => {
    // Windows run from noon to noon on the local clock, which keeps each weekday the same in
    // whatever time zone the test runs.
    return { windowStartedAt: noon(9 + day), windowEndedAt: noon(10 + day), successfulUses }
  }),
  helpedTrendAvailable: true,
  recentDreamFindings: 4,
  recentDreamTasks: 11,
  recentDreamAt: noon(9),
  recentLearning: 'Invoices come with the VAT line',
}

function show(props: { summary: GrowthHomeSummary; loading?: boolean; error?: boolean }) {
  const section = mount(GrowthHomeSection, { props })
  // Registered here so that a failing assertion can't leave the card mounted.
  onTestFinished(() => section.unmount())
  return section
}

test('each part of the card leads to where it is told in full', async () => {
  const section = show({ summary: grown })
  for (const button of section.findAll('button')) await button.trigger('click')
  // The clicks follow the order of the buttons in the page, so this pins their order as well as
  // their destinations.
  expect(section.emitted('open')).toEqual([['overview'], ['overview'], ['dreams'], ['pending'], ['overview']])
  // A day is titled by the end of its window: the one from 9 to 10 March 2026 ends on a Tuesday,
  // hence T, W, T.
  expect(section.findAll('.growth-pulse__day').map((day) => day.attributes('title'))).toEqual([
    'T · 0',
    'W · 1',
    'T · 4',
  ])
  for (const text of ['Mar 9', `${PULSE}.comparison.up`, `${PULSE}.reviewNow`, grown.recentLearning]) {
    expect(section.text()).toContain(text)
  }
})

test('of an agent that hasn’t been of help lately nothing is told', () => {
  const helpedTrend = grown.helpedTrend.map((day) => ({ ...day, successfulUses: 0 }))
  const learned = { learnedThisWeek: 1, recentLearning: 'Invoices', recentDreamAt: noon(9) }
  // Something learned, even with a dream's date, must not bring up the card while the other counts
  // are zero.
  for (const known of [{}, learned]) {
    const summary = { ...createEmptyGrowthHomeSummary(), ...known, helpedTrend, helpedTrendAvailable: true }
    expect(show({ summary }).find('*').exists()).toBe(false)
  }
})

test('a quiet week after one with help has true zeros, and nothing waits', () => {
  const helpedTrend = grown.helpedTrend.map((day) => ({ ...day, successfulUses: 0 }))
  // The single use in the previous week is the only count above zero, so hasGrown holds while this
  // week compares as 0 against 1.
  const quiet = {
    ...createEmptyGrowthHomeSummary(),
    helpedPrevious7Days: 1,
    helpedTrend,
    helpedTrendAvailable: true,
  }
  const text = show({ summary: quiet }).text()
  for (const part of ['0 ', `${PULSE}.comparison.down`, `${PULSE}.noDream`, `${PULSE}.allCaughtUp`]) {
    expect(text).toContain(part)
  }
  expect(text).not.toContain(`${PULSE}.trendSyncing`)
})

test('without activity the card has seven empty days', () => {
  // The finding makes hasGrown true, while the trend stays empty and unavailable.
  const section = show({ summary: { ...createEmptyGrowthHomeSummary(), recentDreamFindings: 1 } })
  expect(section.findAll('.growth-pulse__chart-empty .growth-pulse__day')).toHaveLength(7)
  expect(section.text()).toContain(`${PULSE}.currentDataAvailable`)
})

test('what couldn’t be loaded claims nothing, and can be asked for again', async () => {
  const section = show({ summary: createEmptyGrowthHomeSummary(), error: true })
  expect(section.get('.growth-pulse').classes()).toContain('is-muted')
  // The zeros of the empty summary stand for unknown values here, so not even the digit may
  // appear.
  expect(section.get('.growth-pulse').text()).not.toMatch(/0|noDream|allCaughtUp|currentDataAvailable/)
  await section.get('[role="alert"] button').trigger('click')
  expect(section.emitted('retry')).toHaveLength(1)
})
