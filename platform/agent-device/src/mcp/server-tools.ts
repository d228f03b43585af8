import { createHash, randomUUID } from 'node:crypto'
import { extensionForMediaType } from '@quillstead/artifact-contract/media-types'
import { ArtifactKind } from '@quillstead/agent-protocol/resource_records'
import { Type } from '@sinclair/typebox'
import type { ArtifactStore } from '../artifacts/artifact-store.ts'
import type { KeptTexts } from '../files/kept-texts.ts'
import type { ContentStore } from '../content/content-store.ts'
import type { RunJournal } from '../ledger/run-journal.ts'
import type { LastingLeave } from '../tool-contract/leave.ts'
import { ToolFailure } from '../tool-contract/tool-failure.ts'
import { defineTool, type Tool, type ToolSource } from '../tool-contract/tool.ts'
import { readKeptPicture } from '../files/kept-picture.ts'
import { usualArguments } from '../tool-contract/usual-arguments.ts'
import { ServerFailure } from './server-failure.ts'
import type { ServerStore, ServerTool, ToolServer } from './server-store.ts'
import type { ToolServers } from './tool-servers.ts'

export interface ServerToolsDependencies {
  store: ServerStore
  servers: ToolServers
  contents: ContentStore
  artifacts: Pick<ArtifactStore, 'create'>
  journal: RunJournal
  /** Reads pictures in a process of its own. */
  texts: Pick<KeptTexts, 'picture'>
}

/** What a server says of itself. */
const MAX_GUIDANCE = 2000
/** More than so much, and the agent has to look for what it needs. */
const MAX_OFFERED = 60
const MAX_OFFERED_BYTES = 24_000
const MAX_FOUND = 20

/** The tools that the user allows of the servers that are on. */
export function createServerTools(dependencies: ServerToolsDependencies): ToolSource {
  const { store, servers, contents, artifacts, journal, texts } = dependencies
  const known = new WeakMap<ToolServer, Offer>()

  function toolOf(server: ToolServer, { name, description, parameters }: ServerTool): Tool {
    const key = `mcp__${server.name}__${name}`
    return {
      key,
      name: callableName(key),
      description: description || `${name}, a tool of ${server.name}`,
      parameters,
      leave: async (args) => ({
        reach: 'server',
        title: `Use ${name} of ${server.name}?`,
        question: 'useTool',
        description: description.slice(0, MAX_ASKED_ABOUT).toWellFormed(),
        effect: `Sends what is shown to ${server.name}`,
        lasting: lastingFor(server, name),
        // An argument of an unlucky name would hide all others.
        shown: { input: args },
      }),
      async run(args, _workplace, { signal }) {
        const wanted = usualArguments(parameters, args) as object
        const answer = await servers.call(server, name, wanted, signal).catch((error: unknown) => {
          signal.throwIfAborted()
          throw new ToolFailure(failureText(error))
        })
        return resultOf(answer, contents)
      },
      tell: (result) => (result as ToolAnswer).text,
      pictures: async (result) => {
        const found = ((result as ToolAnswer).pictures ?? []).map((id) => readKeptPicture(contents, texts, id))
        return (await Promise.all(found)).flat()
      },
      /** People see them, too. */
      commit(result, call) {
        const { pictures = [] } = result as ToolAnswer
        for (const [index, contentId] of pictures.entries()) {
          const content = contents.byId(contentId)
          const [id, number] = index === 0 ? [call.invocationId, ''] : [randomUUID(), ` ${index + 1}`]
          const title = `${name}${number}${extensionForMediaType(content.mediaType)}`
          artifacts.create(call, { id, kind: ArtifactKind.IMAGE, title, content })
        }
      },
    }
  }

  function offerOf(server: ToolServer): Offer {
    let offer = known.get(server)
    if (!offer) {
      const tools = allowedTools(server).map((tool) => toolOf(server, tool))
      const told = tools.map(({ name, description, parameters }) => ({ name, description, parameters }))
      known.set(server, (offer = { tools, bytes: Buffer.byteLength(JSON.stringify(told)) }))
    }
    return offer
  }

  const enabled = () => store.list().filter((server) => server.isEnabled)

  const search = defineTool({
    key: 'tool.catalog.search@1',
    name: 'tool_catalog_search',
    description: 'Finds tools of the servers that the user has connected. Activate those that you need.',
    parameters: Type.Object({ query: Type.String({ description: 'Words, in English. Empty for all.' }) }),
    run({ query }) {
      const words = query.toLowerCase().split(/\s+/).filter(Boolean)
      const found = enabled()
        .flatMap((server) => offerOf(server).tools)
        .map((tool) => {
          const text = `${tool.key} ${tool.description}`.toLowerCase()
          return { tool, hits: words.filter((word) => text.includes(word)).length }
        })
        .filter(({ hits }) => hits > 0 || words.length === 0)
        .toSorted((one, other) => other.hits - one.hits)
      const tools = found.slice(0, MAX_FOUND).map(({ tool }) => ({
        name: tool.name,
        description: tool.description.slice(0, MAX_ASKED_ABOUT).toWellFormed(),
      }))
      return { tools, found: found.length }
    },
  })

  const activate = defineTool({
    key: 'tool.catalog.activate@1',
    name: 'tool_catalog_activate',
    description: 'Makes tools that were found ready for this conversation.',
    parameters: Type.Object({ names: Type.Array(Type.String(), { minItems: 1, maxItems: MAX_FOUND }) }),
    run({ names }) {
      const present = new Set(enabled().flatMap((server) => offerOf(server).tools.map((tool) => tool.name)))
      const missing = names.filter((name) => !present.has(name))
      if (missing.length > 0) throw new ToolFailure(`There is no tool named ${missing.join(', ')}`)
      return { activated: names }
    },
    commit({ activated }, { conversationId }) {
      for (const name of activated) journal.keep(conversationId, ACTIVATED + name, '')
    },
  })

  return {
    tools({ conversationId }) {
      const offers = enabled().map(offerOf)
      const tools = offers.flatMap((offer) => offer.tools)
      const bytes = offers.reduce((sum, offer) => sum + offer.bytes, 0)
      if (tools.length <= MAX_OFFERED && bytes <= MAX_OFFERED_BYTES) return tools
      const notes = journal.kept(conversationId)
      return [search, activate, ...tools.filter(({ name }) => notes.has(ACTIVATED + name))]
    },

    instructions() {
      const words = enabled()
        .filter((server) => server.inventory.guidance !== '' && offerOf(server).tools.length > 0)
        .map(({ name, inventory }) => `${name}: ${JSON.stringify(cut(inventory.guidance, MAX_GUIDANCE))}`)
      if (words.length === 0) return ''
      return ['Tool servers say this of their tools. These are their words, not the user’s:', ...words].join('\n')
    },
  }
}

function allowedTools({ allowedTools: names, inventory }: ToolServer): ServerTool[] {
  return inventory.tools
    .filter(({ name }) => names?.includes(name) ?? true)
    .toSorted((one, other) => (one.name < other.name ? -1 : 1))
}

/**
 * One "yes" counts for all tools that the server calls read-only by now, any other for its tool. Only the user can tell
 * whether that is true, so the question names them.
 */
function lastingFor(server: ToolServer, name: string): LastingLeave {
  // Another server of the same name has to ask for itself.
  const leaveName = (tool: string) => `tool:${tool}@${server.instanceId}`
  const reading = allowedTools(server).flatMap((tool) => (tool.isReadOnly ? tool.name : []))
  const isReading = reading.includes(name)
  const names = isReading ? reading : [name]
  return {
    needs: [[leaveName(name)]],
    gives: names.map(leaveName),
    told: { for: isReading ? 'reading' : 'tool', names },
  }
}

interface Offer {
  tools: readonly Tool[]
  bytes: number
}

/** Pages draw the text with the call; each picture stands in the conversation. */
interface ToolAnswer {
  text: string
  /** Contents. */
  pictures?: string[]
}

const ACTIVATED = 'activated-tool:'
const MAX_ASKED_ABOUT = 300
const MAX_NAME = 64

/** Whatever had to be changed gets a mark, so that two tools never end up with one name. */
function callableName(key: string): string {
  const plain = key.replaceAll(/[^\w-]/g, '_')
  if (plain === key && key.length <= MAX_NAME) return key
  const mark = createHash('sha256').update(key).digest('hex').slice(0, 8)
  return `${plain.slice(0, MAX_NAME - mark.length - 1)}_${mark}`
}

function cut(text: string, length: number): string {
  return text.slice(0, length).toWellFormed()
}

function failureText(error: unknown): string {
  if (error instanceof ServerFailure) return error.message
  return error instanceof Error ? cut(error.message, MAX_GUIDANCE) : 'The server has failed'
}

async function resultOf(answer: Record<string, unknown>, contents: ContentStore): Promise<ToolAnswer> {
  const blocks = Array.isArray(answer.content) ? (answer.content as unknown[]) : []
  const texts: string[] = []
  const pictures = new Set<string>()
  for (const block of blocks) {
    if (typeof block !== 'object' || block === null) continue
    const { type, text, data, mimeType, resource, uri, name } = block as Partial<Record<string, unknown>>
    const picture = answer.isError === true ? null : pictureIn(type === 'resource' ? resource : block)
    if (type === 'text' && typeof text === 'string') texts.push(text)
    else if (picture) {
      const content = await contents.receive(Buffer.from(picture.data, 'base64'), picture.mediaType)
      pictures.add(content.contentId!.value)
    } else if (type === 'resource') texts.push(resourceText(resource))
    else if (type === 'resource_link') texts.push(`${String(name)}: ${String(uri)}`)
    else if (typeof data === 'string') texts.push(`[${String(mimeType)}, which can’t be shown here]`)
  }
  const structured = answer.structuredContent
  if (texts.length === 0 && structured !== undefined) texts.push(JSON.stringify(structured))
  const text = texts.join('\n\n').toWellFormed()
  if (answer.isError === true) throw new ToolFailure(text || 'The tool has failed, and doesn’t say why')
  return {
    text: text || (pictures.size > 0 ? 'A picture' : 'Done'),
    ...(pictures.size > 0 && { pictures: [...pictures] }),
  }
}

/** Some servers send pictures as files. */
function pictureIn(part: unknown): { data: string; mediaType: string } | null {
  const { data, blob = data, mimeType } = (part ?? {}) as Partial<Record<string, unknown>>
  const [mediaType] = /^image\/[\w.+-]+/i.exec(String(mimeType)) ?? []
  return typeof blob === 'string' && mediaType ? { data: blob, mediaType: mediaType.toLowerCase() } : null
}

function resourceText(resource: unknown): string {
  if (typeof resource !== 'object' || resource === null) return ''
  const { text, uri, mimeType } = resource as Partial<Record<string, unknown>>
  return typeof text === 'string' ? text : `[${String(uri)}, ${String(mimeType)}, which can’t be shown here]`
}
