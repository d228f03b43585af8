/*
 * Drives the public functions of the telemetry with a fake clock and a fake service, and looks at
 * the requests that were made. What was recorded is read back through a new `TelemetryQueue`,
 * which loads what the module's own queue has put into local storage. That queue and its sender
 * are shared by all tests here, so each test starts with a signed-in user and ends by emptying
 * them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { installApi, reply, type SeenRequest } from '../http/http.fixture.ts'
import { createDefaultExperienceSettings, saveExperienceSettings } from '../state/experience-settings.ts'
import type { TelemetryBatch } from './client-analytics-api.ts'
import { TelemetryQueue } from './queue.ts'
import {
  clearTelemetryQueue,
  configureTelemetryAuthentication,
  notifyTelemetryAuthenticated,
  startCommandAcknowledgement,
  trackClientEvent,
  trackClientFailure,
  trackSurfaceFailed,
} from './telemetry.ts'

const batchesOf = (seen: SeenRequest[]) => seen.map(({ init }) => JSON.parse(String(init.body)) as TelemetryBatch)
const record = (count: number) => {
  for (let index = 0; index < count; index++) trackClientEvent('client.surface.opened', { index })
}

beforeEach(() => {
  // Must come first: `configureTelemetryAuthentication` already sets a timer, which has to be a
  // fake one.
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
  localStorage.clear()
  configureTelemetryAuthentication(() => true)
})

afterEach(() => {
  // Also sets the count of failures back, without which the next test would begin with a longer
  // pause. It runs before the real clock returns, so that the fake timer is the one cleared.
  clearTelemetryQueue()
  vi.useRealTimers()
})

test('events leave in batches once the user is signed in, and what comes meanwhile isn’t lost', async () => {
  let isAuthenticated = false
  configureTelemetryAuthentication(() => isAuthenticated)
  // Records one more event during the first request only, then turns into a function that does
  // nothing.
  let meanwhile = () => trackClientEvent('client.surface.recovered')
  const seen = installApi(() => {
    meanwhile()
    meanwhile = () => {}
    return reply({ data: {} })
  })
  record(120)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(seen).toHaveLength(0)

  isAuthenticated = true
  notifyTelemetryAuthenticated()
  // Three batches 50 ms apart need 150 ms.
  await vi.advanceTimersByTimeAsync(200)
  const batches = batchesOf(seen)
  // The 120 events fill two batches of 50; the last takes the other 20 and the one recorded
  // meanwhile.
  expect(batches.map(({ events }) => events.length)).toEqual([50, 50, 21])
  expect(new Set(batches.flatMap(({ events }) => events.map((event) => event.event_id))).size).toBe(121)
  expect(new TelemetryQueue().isEmpty).toBe(true)
})

test('a service in trouble is asked ever more rarely', async () => {
  const seen = installApi(() => reply({}, 503))
  const at: number[] = []
  record(1)
  const start = Date.now()
  for (let second = 0; second < 200; second++) {
    await vi.advanceTimersByTimeAsync(1000)
    while (at.length < seen.length) at.push((Date.now() - start) / 1000)
  }
  // The pauses are 8, 16, 32, 60 and 60 seconds, the last two held by the cap.
  expect(at).toEqual([8, 24, 56, 116, 176])
  // A failure event goes out after 50 ms in spite of the long pause. It is the second in its
  // batch, for the event that was never accepted still stands before it.
  trackSurfaceFailed('browser', new TypeError('x'))
  await vi.advanceTimersByTimeAsync(50)
  expect(seen).toHaveLength(6)
  expect(batchesOf(seen).at(-1)?.events[1]).toMatchObject({
    success: false,
    error_code: 'type_error',
    error_class: 'TypeError',
  })
})

test('nothing is recorded against the user’s will or under a wrong name', () => {
  const settings = createDefaultExperienceSettings()
  settings.privacy.usageAnalytics = false
  saveExperienceSettings(settings)
  record(1)
  // Recording is allowed again, so the next three events fail by their name or rate alone.
  saveExperienceSettings(createDefaultExperienceSettings())
  trackClientEvent('client.Auth.login' as 'client.auth.login')
  trackClientEvent('client.auth' as 'client.auth.login')
  trackClientEvent('client.auth.login', {}, { sampleRate: 0 })
  expect(new TelemetryQueue().isEmpty).toBe(true)
})

test('the name of an event tells how it went', () => {
  trackClientEvent('client.auth.login_succeeded')
  trackClientEvent('client.auth.login_failed')
  // A thrown string isn't an `Error`, so its code is "unknown_error" and not one made from the
  // name.
  trackClientFailure('client.auth.login_failed', 'x')
  startCommandAcknowledgement('send').cancelled()
  const { events } = new TelemetryQueue().nextBatch()
  expect(events.map(({ success, error_code }) => [success, error_code])).toEqual([
    [true, undefined],
    [false, 'auth_login_failed_failed'],
    [false, 'unknown_error'],
    [false, 'command_cancelled'],
  ])
})

test('the queue keeps to its limits, also what an earlier page left', () => {
  const event = { event_id: 'a', event_name: 'client.a.b', occurred_at: new Date().toISOString() }
  // Eight days old, which is too old to be kept.
  const old = { ...event, occurred_at: new Date(Date.now() - 8 * 24 * 3600 * 1000).toISOString() }
  const big = { ...event, properties: 'x'.repeat(200 * 1024) }
  const store = (value: unknown) => localStorage.setItem('quillstead.telemetry.queue.v1', JSON.stringify(value))
  // Only the last entry survives: the others are too old, without a readable time, or no event at
  // all.
  store([old, { ...event, occurred_at: 'soon' }, 7, event])
  expect(new TelemetryQueue().nextBatch().events).toEqual([event])
  // Stored events may be a bare list, as above, or stand in an object with a schema.
  store({ schema: 'quillstead.telemetry.queue.v2', events: [event, big, big, big] })
  const queue = new TelemetryQueue()
  expect(queue.nextBatch().events).toHaveLength(1)
  queue.remove(queue.nextBatch())
  expect(queue.isEmpty).toBe(true)
  // This is valid JSON, but neither a list nor such an object.
  store('broken')
  expect(new TelemetryQueue().isEmpty).toBe(true)
})
