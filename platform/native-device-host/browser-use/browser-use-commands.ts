/*
 * Connects the browser commands to the controller. Each command has an entry in `answers` that
 * reads its input with the request readers and calls one controller method. `register` wraps that
 * entry in a handler, which takes the payload apart and passes on both its `request` and the
 * payload itself. No state is kept here between commands.
 */
import type { AnswerOf, CommandHandler, CommandRegistrar, Given, PayloadOf } from '@quillstead/types/desktop-commands'
import type { BrowserPruningPolicy } from '@quillstead/types/device-surfaces'
import { membersOrNone, type Untested } from '@quillstead/types/json-object'
import { BROWSER_USE_COMMANDS } from '../command-names.ts'
import {
  idOf,
  optionalText,
  readActionRequest,
  readNavigationRequest,
  readObserveRequest,
  readPanelRequest,
  readSessionRequest,
  type Fields,
} from './browser-requests.ts'
import type { BrowserUseController } from './browser-use-controller.ts'

export interface BrowserUseCommandDependencies {
  browserUse: BrowserUseController
}

type BrowserUseCommand = (typeof BROWSER_USE_COMMANDS)[number]

export function registerBrowserUseCommands(registry: CommandRegistrar, deps: BrowserUseCommandDependencies): void {
  const { browserUse } = deps
  // Takes any object with the id, so it serves both for `request` and for a whole payload.
  const session = (request: { readonly browserSessionId?: unknown }) => idOf(request, 'browserSessionId')

  // Mapped over the command names: a name added to the list without an answer here does not
  // compile.
  const answers: { [Name in BrowserUseCommand]: Answer<Name> } = {
    browser_use_get_status: () => browserUse.status(),
    browser_use_list_sessions: async () => ({ sessions: (await browserUse.status()).sessions }),
    browser_use_create_session: (request) => browserUse.createSession(readSessionRequest(request)),
    // The id stands in the payload itself here, not in `request`; the same goes for the policy of
    // `browser_use_prune_sessions`.
    browser_use_close_session: (_request, payload) => browserUse.closeSession(session(payload)),
    browser_use_restore_session: (request) => browserUse.restoreSession(session(request)),
    browser_use_suspend_session: (request) => browserUse.suspendSession(session(request)),
    browser_use_touch_session: (request) => browserUse.touchSession(session(request)),
    browser_use_prune_sessions: (_request, { policy }) => browserUse.prune(readPolicy(membersOrNone(policy))),
    browser_use_clear_data: () => browserUse.clearData(),

    browser_use_create_tab: (request) => browserUse.createTab(readNavigationRequest(request)),
    browser_use_activate_tab: (request) => browserUse.activateTab(session(request), idOf(request, 'tabId')),
    // Without a fallback address the controller gets '', not undefined.
    browser_use_close_tab: (request) =>
      browserUse.closeTab(session(request), idOf(request, 'tabId'), optionalText(request, 'fallbackUrl') ?? ''),
    browser_use_navigate: (request) => browserUse.navigate(readNavigationRequest(request)),
    browser_use_go_back: (request) => browserUse.go(session(request), -1),
    browser_use_go_forward: (request) => browserUse.go(session(request), 1),
    browser_use_stop_loading: (request) => browserUse.stopLoading(session(request)),

    browser_use_attach_panel: (request) => browserUse.attachPanel(readPanelRequest(request)),
    browser_use_update_panel_bounds: (request) => browserUse.updatePanel(readPanelRequest(request)),
    // The session id may be missing here, so it is read with `optionalText`; `session` would
    // throw.
    browser_use_detach_panel: (request) =>
      browserUse.detachPanel(pageIdOf(request), optionalText(request, 'browserSessionId')),
    // Detaches by page id alone. The block body drops the result, so the command answers with
    // nothing.
    async browser_use_cleanup_surfaces(request) {
      await browserUse.detachPanel(pageIdOf(request))
    },

    browser_use_observe_embedded: (request) => browserUse.observe(readObserveRequest(request)),
    browser_use_action_embedded: (request) => browserUse.act(readActionRequest(request)),
  }
  // Generic in the name, so that an answer and its handler are tied to the same command's payload
  // type.
  function register<Name extends BrowserUseCommand>(name: Name, answer: Answer<Name>): void {
    // Being async, it turns what a reader throws into a rejected promise, so the caller sees one
    // kind of failure.
    const handler = async (payload: object) => {
      const fields = membersOrNone(payload)
      return answer(membersOrNone(fields.request), fields)
    }
    registry.register(name, handler as CommandHandler<Name>)
  }
  for (const name of BROWSER_USE_COMMANDS) register(name, answers[name])
}

type Answer<Name extends BrowserUseCommand> = (
  request: Untested<RequestIn<PayloadOf<Name>[0]>>,
  payload: Untested<PayloadOf<Name>[0]>,
) => Given<AnswerOf<Name>>

/**
 * A payload type without `request` gives plain `Fields`, whose members have to be checked before
 * use.
 */
type RequestIn<Payload> = Payload extends { request: infer Request } ? Request : Fields

/**
 * Anything but a number counts as no page id, and no error is raised as `idOf` would.
 */
function pageIdOf({ hostWebContentsId }: Fields): number | undefined {
  return typeof hostWebContentsId === 'number' ? hostWebContentsId : undefined
}

/**
 * Copies the three known limits and leaves out those that are negative, NaN or no number, so one
 * bad limit doesn't spoil the others. Zero is a limit too: `{ maxWarmSessions: 0, warmTtlMs: -1 }`
 * becomes `{ maxWarmSessions: 0 }`.
 */
function readPolicy(policy: Fields): BrowserPruningPolicy {
  const limits: BrowserPruningPolicy = {}
  for (const name of ['maxWarmSessions', 'warmTtlMs', 'suspendedTtlMs'] as const) {
    const limit = policy[name]
    if (typeof limit === 'number' && limit >= 0) limits[name] = limit
  }
  return limits
}
