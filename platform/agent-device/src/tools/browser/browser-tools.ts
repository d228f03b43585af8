import { withoutQuotationMarks } from '@quillstead/types/visible-text'
import { readFile, stat } from 'node:fs/promises'
import {
  BROWSER_ACTIONS,
  type BrowserActionResult,
  type BrowserObservation,
  browserUseScopeId,
} from '@quillstead/types/device-surfaces'
import { ownMember } from '@quillstead/types/json-object'
import { isSiteAddress } from '@quillstead/types/site-rules'
import { type Static, Type } from '@sinclair/typebox'
import type { Application } from '../../application/application.ts'
import type { RunJournal } from '../../ledger/run-journal.ts'
import type { FollowedConversations } from '../../projection/followed-conversations.ts'
import type { Leave } from '../../tool-contract/leave.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import { defineTool, type ToolCall, type ToolRound, type ToolSource } from '../../tool-contract/tool.ts'
import { type Place, placeToRead, type Workplace } from '../../tool-contract/workplace.ts'
import { leaveToOpen, leaveToUpload, leaveToWriteTo } from '../web/site-leave.ts'
import { siteOf } from '../web/site-names.ts'

export interface BrowserToolsDependencies {
  application: Application
  journal: Pick<RunJournal, 'keep' | 'kept'>
  followed: Pick<FollowedConversations, 'has'>
}

const Act = Type.Object({
  action: Type.Union(BROWSER_ACTIONS.map((name) => Type.Literal(name))),
  ref: Type.Optional(Type.String({ description: 'Of an element, such as e7' })),
  text: Type.Optional(Type.String({ description: 'To type or select' })),
  keys: Type.Optional(Type.String({ description: 'Such as Control+a' })),
  files: Type.Optional(Type.Array(Type.String(), { description: 'Of the workspace, to upload' })),
  url: Type.Optional(Type.String({ description: 'Or an HTML file of the workspace, to see what you have made' })),
  deltaY: Type.Optional(Type.Number({ description: 'A screen: 1 or -1' })),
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
  /** By conversation: where the agent is, and what its latest look has called the elements, so that questions can say it. */
  const seen = new Map<string, SeenPage>()

  function noteSeen({ conversationId }: ToolCall, page: SeenPage): void {
    seen.delete(conversationId)
    seen.set(conversationId, page)
    if (seen.size > MAX_SEEN) seen.delete(seen.keys().next().value!)
  }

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

  /** The application shows it with everything that lies beside it. */
  async function siteUrlOf({ real }: Place, { folder }: Workplace, call: ToolCall): Promise<string> {
    const payload = { path: real, workspace_path: folder, asSite: true }
    const answer = await application.call<{ previewUrl?: string }>('workspace_create_local_preview_url', payload, call)
    if (!answer.previewUrl) throw new ToolFailure('This page can’t be shown in the browser')
    return answer.previewUrl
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
        noteSeen(call, page)
        return page
      },
      tell: ({ title, url, output, truncated }) =>
        [`${title} (${url})`, output, ...(truncated ? ['[The page goes on]'] : [])].join('\n'),
      pictures: async ({ screenshotPath: path }) =>
        path ? [{ mediaType: 'image/jpeg', bytes: await readFile(path) }] : [],
    })

  const actToolFor = ({ conversationId, canSee }: ToolRound) =>
    defineTool({
      key: ACT_KEY,
      name: 'browser_act',
      description: 'Acts in that browser. Read it again for new refs.',
      parameters: canSee ? ActSeeing : Act,
      leave: (args, workplace) => leaveTo(aimed(args, seen.get(conversationId)), seen.get(conversationId), workplace),
      async run(asked, workplace, call) {
        const page = seen.get(conversationId)
        const args = aimed(asked, page)
        const files = (await filesOf(args, workplace)).map(({ real }) => real)
        // The page may have led elsewhere since the user was asked.
        const site = isTelling(args) && page ? (siteOf(addressOf(args, page)) ?? '') : undefined
        const made = await madePage(args, workplace)
        const url = made ? await siteUrlOf(made, workplace, call) : args.url
        const staysOnSite = args.action === 'navigate' && siteOf(args.url ?? '') !== null
        const request = { ...args, url, ...(files.length > 0 && { files }), site, ...(staysOnSite && { staysOnSite }) }
        const act = (one: object) => ask<BrowserActionResult>('browser_use_action_embedded', one, call)
        let result = await act(request)
        for (let step = 0; step < MAX_STEPS && result.ledTo && (await call.mayBeLedTo(result.ledTo)); step += 1) {
          result = await act({ ...request, url: result.ledTo })
        }
        noteSeen(call, { output: '', sites: {}, ...page, url: result.url })
        return result
      },
      tell: ({ title, url, output, ledTo }) =>
        [
          `Done. Now at ${title} (${url})`,
          output,
          ...(ledTo ? [`It leads to another site: ${ledTo}. Open that if you need it.`] : []),
        ]
          .filter((line) => line !== '')
          .join('\n'),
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
/** From one site to the next. */
const MAX_STEPS = 5

/** The user may be signed in there, and others read the answer. */
const LEAVE_TO_TELL: Leave = {
  reach: 'browser',
  title: 'Let the agent read your browser for this chat?',
  question: 'readBrowser',
  description: 'What it reads there may go into its answer',
  effect: 'Reads the page in the browser',
}

type ActArguments = Static<typeof Act> & { point?: { x: number; y: number } }
type SeenPage = Pick<BrowserObservation, 'url' | 'output' | 'sites' | 'controls'>

/** Whoever points at a link or a button means just that. The point itself could tell the page something. */
function aimed<Arguments extends ActArguments>(args: Arguments, page: SeenPage | undefined): Arguments {
  const { point, ref } = args
  if (!point || ref !== undefined) return args
  const around = Object.entries(page?.controls ?? {}).filter(
    ([, { x, y, width, height }]) => point.x >= x && point.x <= x + width && point.y >= y && point.y <= y + height,
  )
  const [smallest] = around.toSorted(([, one], [, other]) => one.width * one.height - other.width * other.height)
  return smallest ? { ...args, ref: smallest[0], point: undefined } : args
}

async function leaveTo(args: ActArguments, page: SeenPage | undefined, workplace: Workplace): Promise<Leave | null> {
  const { action, url = '', ref, text, keys, point } = args
  // What the agent has made reaches nobody.
  if (await madePage(args, workplace)) return null
  if (action === 'navigate' && isSiteAddress(url)) {
    // Any other name would go to the name servers, with whatever is written in it.
    if (URL.parse(url)!.host === URL.parse(page?.url ?? '')?.host) return null
    throw new ToolFailure('Open this page by the name of its file in the workspace')
  }
  if (action !== 'navigate' && page && isSiteAddress(addressOf(args, page))) return null
  if (action === 'navigate' && url !== 'about:blank') {
    if (siteOf(url) === null) throw new ToolFailure('Give the whole address, with https://')
    return leaveToOpen(url)
  }
  if (action === 'upload') {
    const names = (await filesOf(args, workplace)).map(({ shown }) => shown)
    return leaveToUpload(addressOf(args, page), names)
  }
  const element = page?.output
    .split('\n')
    .find((line) => line.includes(`[${ref}]`))
    ?.replace(`[${ref}] `, '')
  const place = point && `${point.x}, ${point.y}`
  const what = [action, element?.trim() ?? ref ?? place, text && JSON.stringify(text), keys, url]
  const description = what.filter(Boolean).join(' ')
  const [, name = element?.trim()] = /"(.*)"/.exec(element ?? '') ?? []
  const control = name && withoutQuotationMarks(name)
  const parts = { does: action, ...(control && { control }), ...(text && { text }), ...(keys && { keys }) }
  if (isTelling(args)) return { ...leaveToWriteTo(addressOf(args, page), description), action: parts }
  return {
    reach: 'browser',
    title: 'Do this in the browser?',
    question: 'actInBrowser',
    description,
    action: parts,
    effect: `Acts on ${page?.url ?? 'the page'}`,
    lasting: { needs: [[ACT_KEY]], gives: [ACT_KEY], told: { for: 'browser', names: [] } },
  }
}

/** Whether the page gets to know something that it could not know before. Keys such as Enter tell nothing. */
function isTelling({ action, keys = '', point }: ActArguments): boolean {
  if (action === 'navigate' || action === 'back' || action === 'forward') return false
  return (
    point !== undefined || action === 'type' || action === 'upload' || (action === 'press' && !SILENT_KEYS.test(keys))
  )
}

/** Whoever learns of it: pages show frames of other sites. */
function addressOf({ ref = '' }: ActArguments, page: SeenPage | undefined): string {
  if (!page) throw new ToolFailure('Read the page first')
  return ownMember(page.sites, ref) ?? page.url
}

/** The HTML file that is to be opened in place of an address. */
async function madePage({ action, url = '' }: ActArguments, workplace: Workplace): Promise<Place | null> {
  if (action !== 'navigate' || siteOf(url) !== null || !/\.html?$/i.test(url) || workplace.folder === null) return null
  const place = await placeToRead(url, workplace, false)
  if (!place.isInside) throw new ToolFailure('Only pages of the workspace can be opened that way')
  if (!(await stat(place.real).catch(() => null))?.isFile()) throw new ToolFailure(`There is no file ${place.shown}`)
  return place
}

async function filesOf({ action, files = [] }: ActArguments, workplace: Workplace): Promise<Place[]> {
  if (action !== 'upload') return []
  if (files.length === 0) throw new ToolFailure('Name the files to upload')
  const places = await Promise.all(files.map((file) => placeToRead(file, workplace, false)))
  for (const { real, shown } of places) {
    const found = await stat(real).catch(() => null)
    if (!found?.isFile()) throw new ToolFailure(`There is no file ${shown}`)
  }
  return places
}

export const ACT_KEY = 'device.browser.act@1'
const SILENT_KEYS =
  /^(Shift\+)?(Enter|Tab|Escape|Backspace|Delete|Space|Home|End|PageUp|PageDown|Arrow(Up|Down|Left|Right))$/i
