/*
 * Offers the rest of the program its functions for recording events. They all end in
 * `trackClientEvent`, which asks the user's settings, builds the event, puts it into the queue and
 * tells the sender how urgent it is. Spans and acknowledgements only hold a start time and
 * properties until their outcome is known. The one queue, service client and sender at the end of
 * the module are shared by all callers. `initializeTelemetry` ties them to the page, and the
 * sender waits until the user is signed in.
 */
import { getLogger } from '../diagnostics/logger.ts'
import { loadExperienceSettings } from '../state/experience-settings.ts'
import { ClientAnalyticsApi } from './client-analytics-api.ts'
import { TelemetryQueue } from './queue.ts'
import type { TelemetryProperties } from './redaction.ts'
import { TelemetrySender } from './sender.ts'
import { readTelemetryContext } from './telemetry-context.ts'
import {
  createTelemetryEvent,
  describeTelemetryError,
  type TelemetryEventName,
  type TelemetryOptions,
} from './telemetry-event.ts'

export type { TelemetryEventName, TelemetryOptions, TelemetryProperties }

/**
 * Records that something happened, if the user allows it. Never throws. Properties hold counts, kinds and codes, never
 * what the user wrote or where it lies.
 */
export function trackClientEvent(
  name: TelemetryEventName,
  properties: TelemetryProperties = {},
  options: TelemetryOptions = {},
): void {
  try {
    // Read for each event, so a changed setting counts from the next one on.
    if (!loadExperienceSettings().privacy.usageAnalytics) return
    const event = createTelemetryEvent(name, properties, options)
    if (!event) return
    queue.add(event)
    // The dot matters: "client.surface.failed" is urgent, "client.auth.login_failed" waits with
    // the others.
    if (event.event_name.includes('.failed') || event.event_name === 'client.error.unhandled') sender.flushSoon()
    else sender.flushLater()
  } catch (error) {
    // Wrong names and sample rates end here, since `createTelemetryEvent` throws for them.
    getLogger('Telemetry').warn('An event was not recorded', error)
  }
}

export function trackClientFailure(
  name: TelemetryEventName,
  error: unknown,
  properties?: TelemetryProperties,
  options?: TelemetryOptions,
): void {
  // The options may replace the code and class found in the error, but `success` stands last and
  // stays false.
  trackClientEvent(name, properties, { ...describeTelemetryError(error), ...options, success: false })
}

export interface TelemetrySpan {
  success(properties?: TelemetryProperties, options?: TelemetryOptions): void
  failure(error: unknown, properties?: TelemetryProperties, options?: TelemetryOptions): void
}

/** Measures until it is told how it went. */
export function startTelemetrySpan(
  name: TelemetryEventName,
  properties: TelemetryProperties = {},
  options: TelemetryOptions = {},
): TelemetrySpan {
  // This clock only moves forward, so a change of the system's time doesn't spoil the duration.
  const startedAt = performance.now()
  // Called when the outcome is told, not at the start, for the duration is taken here. The later
  // options come last and may replace it.
  const measured = (more?: TelemetryOptions) => ({
    ...options,
    durationMs: Math.round(performance.now() - startedAt),
    ...more,
  })
  return {
    // Properties given with the outcome replace those of the same name from the start.
    success: (more, moreOptions) =>
      trackClientEvent(name, { ...properties, ...more }, { success: true, ...measured(moreOptions) }),
    failure: (error, more, moreOptions) =>
      trackClientFailure(name, error, { ...properties, ...more }, measured(moreOptions)),
  }
}

export function startRouteLoadSpan(screen: string, layout: string): TelemetrySpan {
  return startTelemetrySpan('client.route.load', { screen, layout })
}

/**
 * The session goes into the options and so into the event's own `session_id`, not among its
 * properties.
 */
export function startConversationOpenSpan(sessionId: string, source: string): TelemetrySpan {
  return startTelemetrySpan('client.conversation.open', { source }, { sessionId })
}

export function trackCommandSubmitted(
  kind: string,
  properties?: TelemetryProperties,
  options?: TelemetryOptions,
): void {
  trackClientEvent('client.command.submitted', { command_kind: kind, ...properties }, options)
}

export interface CommandAcknowledgement {
  acknowledged(properties?: TelemetryProperties): void
  failed(error: unknown, properties?: TelemetryProperties): void
  cancelled(properties?: TelemetryProperties): void
}

/**
 * Only the acknowledgement is measured. Failed and cancelled commands are recorded under names of
 * their own and without a duration.
 */
export function startCommandAcknowledgement(kind: string, options: TelemetryOptions = {}): CommandAcknowledgement {
  const command = { command_kind: kind }
  const span = startTelemetrySpan('client.command.acknowledged', command, options)
  return {
    acknowledged: (properties) => span.success(properties),
    failed: (error, properties) =>
      trackClientFailure('client.command.failed', error, { ...command, ...properties }, options),
    // The outcome has to be given, for the name's last word, "cancelled", is in neither list of
    // outcomes.
    cancelled: (properties) =>
      trackClientEvent(
        'client.command.cancelled',
        { ...command, ...properties },
        {
          ...options,
          success: false,
          errorCode: 'command_cancelled',
        },
      ),
  }
}

export function trackSurfaceOpened(surface: string, options?: TelemetryOptions): void {
  trackClientEvent('client.surface.opened', { surface }, options)
}

export function trackSurfaceFailed(surface: string, error: unknown, options?: TelemetryOptions): void {
  trackClientFailure('client.surface.failed', error, { surface }, options)
}

export function trackSurfaceRecovered(surface: string, options?: TelemetryOptions): void {
  trackClientEvent('client.surface.recovered', { surface }, options)
}

/** Begins to send what waits, now and for as long as the page lives. Only the first call counts. */
export function initializeTelemetry(): void {
  // The flag keeps a second call from adding the listeners again. Where there is no window,
  // nothing is started.
  if (isInitialized || typeof window === 'undefined') return
  isInitialized = true
  // Events that an earlier page left in storage are sent even if this page records none.
  sender.flushLater()
  // Doesn't wait for the timer, which may still have up to a minute to go.
  window.addEventListener('online', () => void sender.flush())
  window.addEventListener('pagehide', () => queue.store())
  trackClientEvent('client.app.started', { launch_reason: 'app_boot', cold_start: true })
}

/** Events leave only while this answers true. */
export function configureTelemetryAuthentication(isAuthenticated: () => boolean): void {
  sender.configureAuthentication(isAuthenticated)
}

/**
 * Has to be called after signing in: events recorded before set no timer, so they would wait for
 * the next one.
 */
export function notifyTelemetryAuthenticated(): void {
  sender.flushSoon()
}

/**
 * Resolves as well when nothing was sent, be it that the queue is empty, nobody is signed in,
 * another flush is running or the service failed.
 */
export function flushTelemetry(): Promise<void> {
  return sender.flush()
}

/** Forgets all that has not been sent. */
export function clearTelemetryQueue(): void {
  queue.clear()
  sender.reset()
}

let isInitialized = false
const queue = new TelemetryQueue()
const analytics = new ClientAnalyticsApi()
const sender = new TelemetrySender({
  queue,
  // The sender takes this function out of the object and calls it bare; the arrow keeps
  // `analytics` as the receiver.
  reportBatch: (batch) => analytics.reportBatch(batch),
  readContext: readTelemetryContext,
})
