import { lookup } from 'node:dns/promises'
import { readFile } from 'node:fs/promises'
import { isIP } from 'node:net'
import {
  type BrowserAction,
  type BrowserActionResult,
  type BrowserObservation,
  browserUseScopeId,
} from '@quillstead/types/device-surfaces'
import { type Static, Type } from '@sinclair/typebox'
import type { Application } from '../../application/application.ts'
import type { RunJournal } from '../../ledger/run-journal.ts'
import type { FollowedConversations } from '../../projection/followed-conversations.ts'
import { defineTool, type ToolCall, type ToolRound, type ToolSource } from '../tool.ts'
import type { Leave } from '../workplace.ts'
import { isPublicAddress } from '../web/download.ts'

export interface BrowserToolsDependencies {
  application: Application
  journal: Pick<RunJournal, 'keep' | 'kept'>
  followed: Pick<FollowedConversations, 'has'>
}

const ACTIONS = ['navigate', 'back', 'forward', 'click', 'type', 'press', 'select', 'scroll'] satisfies BrowserAction[]

const Act = Type.Object({
  action: Type.Union(ACTIONS.map((name) => Type.Literal(name))),
  ref: Type.Optional(Type.String({ description: 'Of an element, such as e7' })),
  text: Type.Optional(Type.String({ description: 'To type or select' })),
  keys: Type.Optional(Type.String({ description: 'Such as Control+a' })),
  url: Type.Optional(Type.String()),
  deltaY: Type.Optional(Type.Number()),
})

const ActSeeing = Type.Object({
  ...Act.properties,
  point: Type.Optional(
    Type.Object({ x: Type.Number(), y: Type.Number() }, { description: 'In the screenshot, instead of a ref' }),
  ),
})
const ObserveSeeing = Type.Object({ screenshot: Type.Optional(Type.Boolean()) })

/**
 * The browser that a conversation's user and its agent share. The user sees it when the agent begins to use it, if they
 * look at the conversation.
 */
export function createBrowserTools({ application, journal, followed }: BrowserToolsDependencies): ToolSource {
  /** By conversation: what the latest look has called its elements, so that a question can say what it is about. */
  const seen = new Map<string, BrowserObservation>()

  /** Only the first step of a run brings the browser up: the user may close it again. */
  async function sessionOf({ conversationId, runId, toolCallId, signal }: ToolCall): Promise<string> {
    const known = journal.kept(runId).get(SESSION)
    if (known) return known
    const shown = followed.has(conversationId) ? await show() : null
    const session = shown?.browserSessionId ?? browserUseScopeId(conversationId)
    journal.keep(runId, SESSION, session)
    return session

    function show() {
      const request = { conversationId, runId, toolCallId }
      const command = 'agent_runtime_product_surface_ensure_browser'
      return application.call<{ browserSessionId: string }>(command, request, { runId, signal }).catch(() => {
        signal.throwIfAborted()
        // No page has answered: then nobody sees what it does.
        return null
      })
    }
  }

  async function ask<Reply>(command: string, request: object, call: ToolCall): Promise<Reply> {
    const browserSessionId = await sessionOf(call)
    return application.call(command, { request: { ...request, browserSessionId, runId: call.runId } }, call)
  }

  const observeToolFor = ({ canSee, isForMessenger }: ToolRound) =>
    defineTool({
      key: 'device.browser.observe@1',
      name: 'browser_observe',
      description: 'Reads the page in the browser that you share with the user',
      parameters: canSee ? ObserveSeeing : Type.Object({}),
      leave: () => (isForMessenger ? LEAVE_TO_TELL : null),
      async run(request, _workplace, call) {
        const page = await ask<BrowserObservation>('browser_use_observe_embedded', request, call)
        seen.delete(call.conversationId)
        seen.set(call.conversationId, page)
        if (seen.size > MAX_SEEN) seen.delete(seen.keys().next().value!)
        return page
      },
      tell: ({ title, url, output, truncated }) =>
        [`${title} (${url})`, output, ...(truncated ? ['[The page goes on]'] : [])].join('\n'),
      pictures: async ({ screenshotPath: path }) =>
        path ? [{ mediaType: 'image/jpeg', bytes: await readFile(path) }] : [],
    })

  const actToolFor = ({ conversationId, canSee }: ToolRound) =>
    defineTool({
      key: 'device.browser.act@1',
      name: 'browser_act',
      description: 'Acts in that browser. Read it again for new refs.',
      parameters: canSee ? ActSeeing : Act,
      leave: (args) => leaveTo(args, seen.get(conversationId)),
      run: (args, _workplace, call) => ask<BrowserActionResult>('browser_use_action_embedded', args, call),
      tell: ({ title, url, output }) => [`Done. Now at ${title} (${url})`, output].join('\n').trim(),
    })

  return {
    tools(round) {
      // There is one tab in view, and sub-agents work side by side.
      if (round.isSubAgent || !application.offers('browser_use')) return []
      return [observeToolFor(round), actToolFor(round)]
    },
  }
}

const SESSION = 'browser-session'
const MAX_SEEN = 20

/** The user may be signed in there, and others read the answer. */
const LEAVE_TO_TELL: Leave = {
  reach: 'browser',
  title: 'Let the agent read your browser for this chat?',
  description: 'What it reads there may go into its answer',
  effect: 'Reads the page in the browser',
  isLasting: false,
}

async function leaveTo(args: Static<typeof Act>, page: BrowserObservation | undefined): Promise<Leave> {
  const { action, url = '', ref, text, keys } = args
  if (action === 'navigate') {
    const host = await localHostOf(url)
    const question = { title: 'Open this page in the browser?', description: url, effect: `Opens ${url}` }
    if (host === null) return { ...question, reach: 'browser', isLasting: true }
    return { ...question, reach: 'outside', isLasting: true, lastsFor: `browser:${host}` }
  }
  const element = page?.output
    .split('\n')
    .find((line) => line.includes(`[${ref}]`))
    ?.replace(`[${ref}] `, '')
  const what = [action, element?.trim() ?? ref, text && JSON.stringify(text), keys]
  return {
    reach: 'browser',
    title: 'Do this in the browser?',
    description: what.filter(Boolean).join(' '),
    effect: `Acts on ${page?.url ?? 'the page'}`,
    isLasting: true,
  }
}

/** Null for what lies on the open internet. What can't be found can't be reached either. */
async function localHostOf(url: string): Promise<string | null> {
  const { hostname = '', host = '' } = URL.parse(url) ?? {}
  const name = hostname.replace(/^\[|\]$/g, '')
  const addresses = isIP(name)
    ? [name]
    : (await lookup(name, { all: true }).catch(() => [])).map((found) => found.address)
  return addresses.every(isPublicAddress) ? null : host
}
