/*
 * Checks with fake dependencies that the deferred work waits for both signals, runs once although
 * they are repeated, and gives the right reason when the dock icon is left alone.
 */
import { expect, it, vi } from 'vitest'
import { createDesktopIntegrations } from './desktop-integrations.ts'

/**
 * The code under test defers with setImmediate too, and such callbacks run in the order they were
 * queued, so after this wait the deferred work has run.
 */
const nextTurn = () => new Promise<void>((resolve) => setImmediate(resolve))

it.each([
  [true, '1', { applied: true }],
  [true, undefined, { applied: false, reason: 'development-disabled' }],
  [false, '1', { applied: false, reason: 'bundle-owned' }],
])('follow page and device once (development: %s, icon: %s)', async (isDev, icon, dockIcon) => {
  const logger = { info: vi.fn(), warn: vi.fn() }
  const installApplicationMenu = vi.fn()
  const applyDesktopDockIcon = vi.fn(() => true)
  const loadAhead = vi.fn(async () => {})
  const integrations = createDesktopIntegrations({
    registerExternalDeepLinkProtocol: () => ({ registered: false, reason: 'development-disabled' }),
    applyDesktopDockIcon,
    installApplicationMenu,
    loadAhead,
    isDev,
    env: { QUILLSTEAD_APPLY_RUNTIME_DOCK_ICON: icon },
    logger,
  })
  integrations.shellIsInteractive()
  await nextTurn()
  // The device hasn't settled yet, so the page alone must not start anything.
  expect(installApplicationMenu).not.toHaveBeenCalled()
  integrations.deviceCoreHasSettled()
  integrations.deviceCoreHasSettled()
  await nextTurn()
  integrations.shellIsInteractive()
  await nextTurn()
  expect(installApplicationMenu).toHaveBeenCalledOnce()
  expect(loadAhead).toHaveBeenCalledOnce()
  expect(applyDesktopDockIcon).toHaveBeenCalledTimes(dockIcon.applied ? 1 : 0)
  expect(logger.info.mock.calls).toMatchObject([
    ['[startup] deferred desktop integrations converged', { installed: true, dockIcon }],
  ])
})
