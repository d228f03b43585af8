/*
 * Joins the device's list of terminals, the shared stores and one emulator for each terminal into
 * the reactive state of a panel. Polling drives the refresh, which runs one cycle at a time: it
 * lists the sessions when due, lets Vue render their hosts, attaches emulators and then reads
 * output. Adding and closing force a cycle of their own, so that the list catches up with the
 * change. Starting loads first and polls afterwards; the end of the Vue scope stops polling and
 * detaches the emulators.
 */
import { computed, nextTick, onScopeDispose, reactive, readonly, ref, shallowRef, watch } from 'vue'
import { codeOf, messageOf } from '../../shell/diagnostics/thrown-values.ts'
import { isWriting } from '../../shell/kit/text-field.ts'
import { useAuthStore } from '../../shell/session/auth-store.ts'
import { openExternalUrl } from '../../shell/support/external-link.ts'
import { deviceFailureText } from '../../shell/text/device-failures.ts'
import { translate } from '../../shell/text/translate.ts'
import { resolveSurfaceWorkspace } from '../../workspace-files/surface-workspace.ts'
import type { SurfaceInstance } from '../surfaces/surface-types.ts'
import { attachTerminal, type AttachedTerminal } from './attached-terminal.ts'
import type { TerminalSessionTarget } from './terminal-client.ts'
import { createTerminalEmulator } from './terminal-emulator.ts'
import { createTerminalPolling } from './terminal-polling.ts'
import { createTerminalPublication, type ShownTerminal } from './terminal-publication.ts'
import { terminalStoresOf } from './terminal-stores.ts'
import { sanitizeTerminalTitle, terminalTitle } from './terminal-titles.ts'
import type { TerminalSession } from './terminal-values.ts'
import { isWaitingForCliAgent } from './cli-agent-activation.ts'
import { countTypedInput } from './typed-input.ts'

export interface TerminalTab {
  readonly sessionId: string
  readonly title: string
  readonly cwd: string
  readonly isLive: boolean
  readonly hasUnreadOutput: boolean
}

/** The list, and what happens in tabs that aren't shown, are asked for with every eighth poll. */
const CYCLES = 8

/**
 * The terminals of a conversation, as a panel shows them. They live in the device, so a panel that goes leaves them
 * alone.
 */
export function useTerminals(
  instance: () => SurfaceInstance,
  { hostOf, leave }: { hostOf(sessionId: string): HTMLElement | undefined; leave(): void },
) {
  // Both ids are read once and stay fixed, whereas input and updatedAt are asked for anew through
  // instance().
  const { id: surfaceInstanceId, conversationId } = instance()
  const stores = terminalStoresOf(useAuthStore().user?.id ?? '')
  const { client, lifecycle } = stores
  const surfaceId = crypto.randomUUID()
  const publication = createTerminalPublication({ conversationId, surfaceInstanceId })

  // Shallow, so a change shows only when the whole list is replaced.
  const sessions = shallowRef<readonly TerminalSession[]>([])
  const activeId = ref('')
  const isLoading = ref(true)
  const isCreating = ref(false)
  const failure = shallowRef<unknown>()
  const isRequestMissing = ref(false)
  const hasSeenSession = ref(false)
  const unread = reactive(new Set<string>())
  const ownTitles = reactive(new Map<string, string>())
  const typedCounts = reactive(new Map<string, number>())

  const attached = new Map<string, AttachedTerminal>()
  /** Opened by this panel and not attached yet. */
  const opened = new Set<string>()
  // Asked again after waiting, because answers of the device can arrive when the panel is gone.
  let isDisposed = false

  // The first list with a terminal in it ends the waiting for good, even if the list is empty
  // later.
  const isWaitingForAgent = computed(() => !hasSeenSession.value && isWaitingForCliAgent(instance().input))
  const tabs = computed<TerminalTab[]>(() =>
    sessions.value.map((session, index) => ({
      sessionId: session.sessionId,
      title: terminalTitle(session, index, ownTitles.get(session.sessionId)),
      cwd: session.cwd,
      isLive: isLive(session),
      hasUnreadOutput: unread.has(session.sessionId),
    })),
  )
  const error = computed(() => {
    if (failure.value !== undefined) return terminalErrorText(failure.value)
    return isRequestMissing.value ? translate('desktop.vnext.surface.terminal.sessionUnavailable') : ''
  })

  const shown = computed<ShownTerminal | undefined>(() => {
    const session = sessionOf(activeId.value)
    const tab = tabs.value.find(({ sessionId }) => sessionId === activeId.value)
    if (!session || !tab) return undefined
    const { sessionId: terminalSessionId, cwd, state } = session
    // Typing is counted here at once, while the device's flag is only as new as the last list.
    // Either one is enough.
    const hasUnsubmittedInput = session.hasUnsubmittedInput || (typedCounts.get(terminalSessionId) ?? 0) > 0
    return { terminalSessionId, title: tab.title, cwd, state, hasUnsubmittedInput }
  })

  const sessionOf = (sessionId: string) => sessions.value.find((session) => session.sessionId === sessionId)
  const fail = (reason: unknown) => void (failure.value = reason)

  let resolving: Promise<TerminalSessionTarget> | undefined
  function targetOf(): Promise<TerminalSessionTarget> {
    // Concurrent callers share one resolution, and a successful one is kept as long as the panel
    // lives. A failed one is dropped, so that the next call tries again.
    resolving ??= resolveSurfaceWorkspace('Terminal', instance().input).then(
      ({ runtimeScopeId, path }) => ({ conversationId, runtimeWorkspaceId: runtimeScopeId, workspacePath: path }),
      (reason: unknown) => {
        resolving = undefined
        throw reason
      },
    )
    return resolving
  }

  async function load(): Promise<void> {
    isLoading.value = true
    failure.value = undefined
    try {
      const listed = await client.listTerminalSessions(await targetOf())
      // Opens a first terminal by itself only if the device lists none, no agent is awaited and
      // the user hasn't closed one in this conversation.
      if (listed.length === 0 && !isWaitingForAgent.value && !lifecycle.hasDismissed(conversationId)) await open()
      await refresh(true)
      if (!isWriting()) attached.get(activeId.value)?.emulator.focus()
    } catch (reason) {
      fail(reason)
    } finally {
      isLoading.value = false
    }
  }

  async function open(): Promise<string> {
    // A new terminal starts with the size of the shown one, if that is attached.
    const size = attached.get(activeId.value)?.emulator.size()
    const { sessionId } = await client.openTerminalSession(await targetOf(), size)
    // Must be noted before the next refresh, which attaches the terminal and asks whether it is
    // new.
    opened.add(sessionId)
    return sessionId
  }

  /** Never rejects. */
  async function add(): Promise<void> {
    if (isCreating.value) return
    isCreating.value = true
    failure.value = undefined
    try {
      const sessionId = await open()
      // Has to come before the selection, which ignores ids that aren't in the list.
      await refresh(true)
      await select(sessionId)
    } catch (reason) {
      fail(reason)
    } finally {
      isCreating.value = false
    }
  }

  /** While the device hasn't answered a selection, what it calls selected is old. */
  let selecting = 0
  // Counts the selections that have ended, failed ones included. One that began and ended during a
  // list request would go unnoticed with the counter above alone.
  let selections = 0

  /** Answers whether the device has accepted it. Never rejects. */
  async function select(sessionId: string, focus = true): Promise<boolean> {
    if (!sessionOf(sessionId)) return false
    activeId.value = sessionId
    selecting += 1
    try {
      const selected = client.selectTerminalSession(await targetOf(), sessionId)
      // The tab must be rendered before its emulator can take the focus. The device's answer is
      // awaited only afterwards, so the focus doesn't wait for it.
      await nextTick()
      if (focus) attached.get(sessionId)?.emulator.focus()
      await selected
      return true
    } catch (reason) {
      fail(reason)
      return false
    } finally {
      selecting -= 1
      selections += 1
    }
  }

  /** Never rejects. */
  async function close(sessionId: string): Promise<void> {
    if (!lifecycle.beginClose(conversationId, sessionId)) return
    failure.value = undefined
    detach(sessionId)
    typedCounts.delete(sessionId)
    // Filters the present list again, so the tab goes before the device has answered.
    show(sessions.value)
    try {
      await client.closeTerminalSession(await targetOf(), sessionId)
      // Only after success, so a terminal that couldn't be closed keeps its output.
      stores.output.forget(conversationId, sessionId)
    } catch (reason) {
      // With the mark gone, the refresh below shows the terminal again and attaches a new
      // emulator.
      lifecycle.closeFailed(conversationId, sessionId)
      fail(reason)
    }
    await refresh(true).catch(ignoredUntilNextPoll)
  }

  let cycle = 0
  let refreshing: Promise<void> | undefined

  /** One at a time. Whoever has changed the list needs one that begins afterwards. */
  async function refresh(isForced: boolean): Promise<void> {
    // A loop, because several forced callers may wait for the same cycle: the first to wake starts
    // its own, and the next has to wait for that one. A plain poll just joins what is running.
    while (refreshing) {
      const running = refreshing
      if (!isForced) return running
      await running.catch(ignoredUntilNextPoll)
    }
    if (isDisposed) return
    refreshing = runCycle(isForced).finally(() => (refreshing = undefined))
    return refreshing
  }

  async function runCycle(isForced: boolean): Promise<void> {
    // Without force, cycles 0 and 8 list the sessions, 1 and 9 read all terminals, and the rest
    // read only the shown one. The count moves on after the list has succeeded, so a failed list
    // is tried again with the next poll.
    if (isForced || cycle % CYCLES === 0) await sync()
    const readsAll = cycle % CYCLES === 1 || isForced
    cycle += 1
    const read = sessions.value.filter(({ sessionId }) => readsAll || sessionId === activeId.value)
    await Promise.all(read.map(({ sessionId }) => readOutput(sessionId)))
  }

  async function sync(): Promise<void> {
    // If this is 3 and a selection ends before the list arrives, the count is 4 and the list's
    // selected flag is ignored. Otherwise the panel could jump back to the former tab.
    const before = selections
    const target = await targetOf()
    const listed = await client.listTerminalSessions(target)
    if (isDisposed) return
    if (listed.length > 0) hasSeenSession.value = true
    show(listed, selecting === 0 && selections === before)
    // The hosts of new sessions exist only after Vue has rendered the list, and attaching needs
    // them.
    await nextTick()
    attachAll(target)
    await followRequest()
    publish()
  }

  // Picks the active terminal too: the device's choice if it is followed, else the present one if
  // still visible, else the last. With A, B and C listed, closing the active B shows C.
  function show(listed: readonly TerminalSession[], followsDevice = false): void {
    const visible = lifecycle.visible(conversationId, listed)
    const selected = followsDevice ? visible.find((session) => session.selected) : undefined
    const previous = visible.find(({ sessionId }) => sessionId === activeId.value)
    sessions.value = visible
    activeId.value = (selected ?? previous ?? visible.at(-1))?.sessionId ?? ''
  }

  async function readOutput(sessionId: string): Promise<void> {
    const terminal = attached.get(sessionId)
    if (!terminal) return
    const isActive = () => sessionId === activeId.value
    try {
      const { output, hasOutput, hasMore } = await terminal.read()
      // Only the shown terminal may set this, since it makes the next poll follow without delay.
      if (isActive()) polling.hasMore = hasMore
      if (hasOutput) polling.printed()
      // The terminal may have been detached while it was read, and must not be marked as unread
      // then.
      if (hasOutput && !isActive() && attached.has(sessionId)) unread.add(sessionId)
      const { state, exitCode } = output
      const known = sessionOf(sessionId)
      // Leaves the list alone if nothing has changed, so that what depends on it isn't computed
      // anew with each read.
      if (!known || (known.state === state && known.exitCode === exitCode)) return
      const changed = { ...known, state, ...(exitCode !== undefined && { exitCode }) }
      sessions.value = sessions.value.map((session) => (session === known ? changed : session))
    } catch (reason) {
      // Otherwise a failing read would be repeated without any pause.
      if (isActive()) polling.hasMore = false
      // One that is being closed may be gone already.
      if (attached.get(sessionId) === terminal) throw reason
    }
  }

  function attachAll(target: TerminalSessionTarget): void {
    if (isDisposed) return
    // detach removes entries from the map being walked, which the iterator of a Map allows.
    for (const sessionId of attached.keys()) if (!sessionOf(sessionId)) detach(sessionId)
    for (const session of sessions.value) {
      // A session without a host is left out for now and tried again after the next list.
      const host = hostOf(session.sessionId)
      if (host && !attached.has(session.sessionId)) attached.set(session.sessionId, attach(session, host, target))
    }
  }

  function attach(session: TerminalSession, host: HTMLElement, target: TerminalSessionTarget): AttachedTerminal {
    const { sessionId } = session
    // Deleting answers whether the id was there, so isNew holds only for the first attachment of a
    // terminal opened by this panel.
    return attachTerminal({
      session,
      isNew: opened.delete(sessionId),
      target,
      surfaceId,
      stores,
      // Looks the session up each time, because the one passed in keeps the state it had when
      // attached.
      isLive: () => isLive(sessionOf(sessionId)),
      onTyped(data) {
        polling.typed()
        // Other data counts as activity for polling, but not as typed characters.
        if (typeof data === 'string') {
          typedCounts.set(sessionId, countTypedInput(typedCounts.get(sessionId) ?? 0, data))
        }
      },
      onError: fail,
      onTitle: (title) => void ownTitles.set(sessionId, sanitizeTerminalTitle(title)),
      onLink: (url) => void openExternalUrl(url).catch(fail),
      onLeave: leave,
      createEmulator: (size, events) => createTerminalEmulator(host, size, events),
    })
  }

  // Does nothing for an id that isn't attached. The typed count stays, and close deletes it
  // separately.
  function detach(sessionId: string): void {
    attached.get(sessionId)?.dispose()
    attached.delete(sessionId)
    unread.delete(sessionId)
    ownTitles.delete(sessionId)
  }

  let followed = ''

  /** Shows the terminal that the panel was opened for, once for each time. */
  async function followRequest(): Promise<void> {
    const { input, updatedAt } = instance()
    const sessionId = input.resourceId?.trim()
    // With updatedAt in the key, a second request for the same terminal is followed again.
    const key = `${sessionId}:${updatedAt}`
    if (!sessionId || key === followed) return
    isRequestMissing.value = !sessionOf(sessionId)
    // Remembered only once the device has accepted, so each later list tries again until then.
    if (!isRequestMissing.value && (await select(sessionId, false))) followed = key
  }

  function publish(): void {
    if (shown.value && !isDisposed) publication.show(shown.value)
    else publication.clear()
  }

  const polling = createTerminalPolling(async (isEcho) => {
    // An echo needs only the shown terminal, without a list or a cycle. The catch matters: polling
    // schedules its next round only when this promise resolves, so one rejection would end it.
    await (isEcho ? readOutput(activeId.value) : refresh(false)).catch(ignoredUntilNextPoll)
  })
  // The emulators hold computed colours, so they have to be told when the page's theme changes.
  const themes = new MutationObserver(() => {
    for (const { emulator } of attached.values()) emulator.followTheme()
  })
  themes.observe(document.documentElement, { attributeFilter: ['data-theme'] })

  watch(activeId, (sessionId) => unread.delete(sessionId))
  watch(shown, publish)
  watch([() => instance().input.resourceId, () => instance().updatedAt], ([resourceId]) => {
    // Forced, because a running cycle may already have looked at the former request.
    if (resourceId) refresh(true).catch(fail)
  })
  onScopeDispose(() => {
    // Set first, so that a cycle still under way attaches nothing more and can't publish the
    // terminal again.
    isDisposed = true
    publication.clear()
    polling.dispose()
    themes.disconnect()
    for (const sessionId of attached.keys()) detach(sessionId)
  })

  return {
    tabs,
    activeId: readonly(activeId),
    isLoading: readonly(isLoading),
    isCreating: readonly(isCreating),
    isWaitingForAgent,
    error,
    /** When the panel stands. */
    async start() {
      // Loading catches its own failures, so polling starts in any case and can recover later.
      await load()
      polling.start()
    },
    load,
    add,
    select,
    close,
  }
}

function isLive(session: TerminalSession | undefined): boolean {
  return session?.state === 'starting' || session?.state === 'running'
}

function terminalErrorText(reason: unknown): string {
  if (codeOf(reason) === 'WORKSPACE_UNAVAILABLE') {
    return translate('desktop.vnext.surface.terminal.workspaceUnavailable')
  }
  // Where there is no text for the failure, the raw reason is shown, so the error is never blank
  // for lack of a translation.
  return deviceFailureText(messageOf(reason)) || String(reason)
}

/** It fails again then, if it still does. */
function ignoredUntilNextPoll(): void {}
