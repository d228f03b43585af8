/*
 * Drives the sharing state against a sample device that records the actions it is asked for and
 * can have its replies changed by tamper. The tests follow a workspace from preparing to
 * confirming, a step that outlasts its request, and the difference between a lost connection and a
 * refusal. Timers are faked, so the repeated looks at the status happen only when a test moves the
 * clock.
 */
import { effectScope } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { SAMPLE_WORKSPACE, SampleSharingDevice } from './sharing-device.fixture.ts'
import { useProjectSharing } from './use-project-sharing.ts'

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockReturnValue()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

function open(phase?: number) {
  const device = new SampleSharingDevice({ 'plan.md': 'plan' }, phase)
  const scope = effectScope()
  // onScopeDispose needs an active scope, and stopping that scope is how a test ends the watching.
  const sharing = scope.run(() => useProjectSharing(SAMPLE_WORKSPACE, device))!
  return { device, sharing, close: () => scope.stop() }
}

const failure = (code: string) => Object.assign(new Error(code), { code })

test('a workspace is shared step by step, and a changed choice has to be read again', async () => {
  const { device, sharing } = open()
  await sharing.refresh()
  await sharing.prepare('Open studios')
  await vi.waitFor(() => expect(sharing.conversations.choices.value).toHaveLength(2))
  expect(sharing.conversations.hasMore.value).toBe(false)
  sharing.chosen.value = [sharing.conversations.choices.value[0]!.id]
  // The blank line is dropped and the other is cut down to "drafts", which joins the two paths
  // that the sample device leaves out by itself.
  sharing.excludedPaths.value = ['', ' ./drafts/ ']
  await sharing.makeList()
  expect(sharing.review.value?.excludedPaths).toEqual(['.env', 'node_modules', 'drafts'])
  sharing.excludedPaths.value = []
  sharing.leaveOut('plan.md')
  sharing.shareToo('.env')
  expect(sharing.isListOutdated.value).toBe(true)
  await sharing.makeList()
  expect(sharing.review.value?.excludedPaths).toEqual(['node_modules', 'plan.md'])
  await sharing.confirm()
  expect([sharing.status.value?.phase, sharing.error.value]).toEqual(['active', ''])
  // Status requests are left out of the comparison, because refresh sends them around every step.
  expect(device.asked.filter((action) => action !== 'status')).toEqual(['prepare', 'review', 'review', 'confirm'])
})

test('while the device is still at work, its message stays and the state is looked at again', async () => {
  const { device, sharing, close } = open(2)
  await sharing.refresh()
  device.tamper = (reply, { case: kind }) => {
    if (kind === 'review') throw failure('DEADLINE_EXCEEDED')
    // The status stays in phase 2 without a digest, so nothing yet shows that the step has ended.
    return { ...reply, status: { ...reply.status, phase: 2, reviewDigest: undefined } }
  }
  await sharing.makeList()
  // Looks fall at 2000 and 4000 ms. They ask for the status only, so the review is still requested
  // once.
  await vi.advanceTimersByTimeAsync(5000)
  expect(sharing.error.value).toContain('设备仍可能在处理')
  expect(device.asked.filter((action) => action === 'review')).toHaveLength(1)

  device.tamper = (reply) => reply
  // The clock reaches 7000 ms, which takes in the look at 6000 ms.
  await vi.advanceTimersByTimeAsync(2000)
  expect([sharing.status.value?.phase, sharing.error.value]).toEqual(['reviewed', ''])
  expect(sharing.review.value?.files).toHaveLength(1)
  close()
  const asked = device.asked.length
  // A minute is longer than the longest pause between two looks, so a timer left behind would show
  // up here.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(device.asked).toHaveLength(asked)
})

test.each(['ECONNRESET', 'UNAVAILABLE'])('%s keeps what is on the screen, a refusal takes it away', async (code) => {
  const { device, sharing } = open(3)
  await sharing.refresh()
  // The first status that comes with a list also fills in the choice.
  expect(sharing.chosen.value).toHaveLength(2)
  device.tamper = () => {
    throw failure(code)
  }
  await sharing.refresh()
  expect(sharing.review.value).toBeDefined()
  expect(sharing.notice.value).not.toBe('')
  device.tamper = () => {
    throw failure('AUTHENTICATION_REJECTED')
  }
  await sharing.refresh()
  expect([sharing.status.value, sharing.review.value, sharing.chosen.value]).toEqual([undefined, undefined, []])
})
