import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPError } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { RequestOptions } from '@modelcontextprotocol/sdk/shared/protocol.js'
import {
  ErrorCode,
  McpError,
  ResultSchema,
  ToolListChangedNotificationSchema,
} from '@modelcontextprotocol/sdk/types.js'
import { type Static, Type } from '@sinclair/typebox'
import { Value } from '@sinclair/typebox/value'
import { isOnThisComputer } from './addresses.ts'
import { createHttpTransport } from './http-transport.ts'
import { ServerFailure, type ServerFailureCode } from './server-failure.ts'
import type { Inventory, ServerConfiguration, ServerTool } from './server-store.ts'
import { createProgramTransport } from './stdio-transport.ts'

export interface ConnectionOptions {
  configuration: ServerConfiguration
  searchPath: string
  /** Ends the attempt. */
  signal: AbortSignal
  /** Called once, unless it was this side that has ended it. */
  onLost(failure: ServerFailure): void
  onOtherTools(): void
}

/** A server that has answered. What fails is a `ServerFailure`, or what the server itself says against a call. */
export interface ServerConnection {
  /** Asks for all that the server has. */
  look(signal: AbortSignal): Promise<Inventory>
  /** As the server answers it, unchecked. */
  call(tool: string, args: object, signal: AbortSignal): Promise<Record<string, unknown>>
  close(): Promise<void>
}

/** A first start may have to fetch the program. */
const START_MS = 2 * 60 * 1000
const LOOK_MS = 30_000
const SILENCE_MS = 5 * 60 * 1000
const MAX_CALL_MS = 30 * 60 * 1000
const MAX_TOOLS = 5000
const MAX_PAGES = 200

export async function connectServer(options: ConnectionOptions): Promise<ServerConnection> {
  const { configuration, searchPath, signal, onLost, onOtherTools } = options
  const { transport: way, environment, token } = configuration
  const program = 'command' in way ? createProgramTransport({ ...way, environment, searchPath }) : null
  const transport = program ?? createHttpTransport((way as { url: string }).url, token, breakOff)
  const client = new Client({ name: 'quillstead', version: '1' })
  let isOpen = false
  let httpEnd: ServerFailureCode = 'connection_lost'

  function breakOff(): void {
    httpEnd = 'answer_too_large'
    void transport.close()
  }

  const endOf = () => program?.failure() ?? new ServerFailure(httpEnd)

  /** What the transport knows tells more than the request that has failed with it. */
  function failureOf(error: unknown): unknown {
    if (error instanceof ServerFailure) return error
    if (error instanceof McpError && error.code === Number(ErrorCode.ConnectionClosed)) {
      return endOf()
    }
    if (error instanceof McpError && error.code === Number(ErrorCode.RequestTimeout)) {
      return new ServerFailure('server_silent')
    }
    return 'url' in way ? (httpFailure(error, way.url) ?? error) : error
  }

  async function ask(
    method: string,
    params: object,
    limits: RequestOptions & { signal: AbortSignal },
  ): Promise<Record<string, unknown>> {
    try {
      return await client.request({ method, params: { ...params } }, ResultSchema, limits)
    } catch (error) {
      // It carries the code of a time-out.
      limits.signal.throwIfAborted()
      throw failureOf(error)
    }
  }

  /** Of all pages together. */
  async function listAll(method: string, field: string, until: AbortSignal): Promise<unknown[]> {
    const found: unknown[] = []
    let cursor: unknown
    for (let page = 0; page < MAX_PAGES && found.length < MAX_TOOLS; page += 1) {
      const params = typeof cursor === 'string' ? { cursor } : {}
      const answer = await ask(method, params, { signal: until, timeout: LOOK_MS })
      const items = answer[field]
      if (Array.isArray(items)) found.push(...(items as unknown[]))
      if (typeof answer.nextCursor !== 'string' || answer.nextCursor === cursor) break
      cursor = answer.nextCursor
    }
    return found.slice(0, MAX_TOOLS)
  }

  /** What isn't needed for the tools may fail. */
  async function count(method: string, field: string, until: AbortSignal): Promise<number> {
    try {
      return (await listAll(method, field, until)).length
    } catch {
      until.throwIfAborted()
      return 0
    }
  }

  try {
    await client.connect(transport as Parameters<Client['connect']>[0], { signal, timeout: START_MS })
  } catch (error) {
    await transport.close()
    signal.throwIfAborted()
    const failure = failureOf(error)
    throw failure instanceof ServerFailure ? failure : new ServerFailure('not_a_tool_server')
  }
  isOpen = true
  client.onclose = () => {
    if (isOpen) onLost(endOf())
    isOpen = false
  }
  client.setNotificationHandler(ToolListChangedNotificationSchema, onOtherTools)

  return {
    async look(until) {
      const abilities = client.getServerCapabilities() ?? {}
      const tools = abilities.tools ? await listAll('tools/list', 'tools', until) : []
      const byName = new Map(tools.flatMap(toolOf).map((tool) => [tool.name, tool]))
      return {
        tools: [...byName.values()],
        guidance: client.getInstructions()?.trim() ?? '',
        promptCount: abilities.prompts ? await count('prompts/list', 'prompts', until) : 0,
        resourceCount: abilities.resources ? await count('resources/list', 'resources', until) : 0,
      }
    },

    call: (name, args, until) =>
      ask(
        'tools/call',
        { name, arguments: args },
        {
          signal: until,
          timeout: SILENCE_MS,
          maxTotalTimeout: MAX_CALL_MS,
          resetTimeoutOnProgress: true,
          onprogress: () => {},
        },
      ),

    async close() {
      isOpen = false
      await client.close()
    },
  }
}

/** Null for what the server has said itself. */
function httpFailure(error: unknown, url: string): ServerFailure | null {
  if (error instanceof StreamableHTTPError) {
    const status = error.code ?? 0
    if (status === 401 || status === 403) return new ServerFailure('sign_in_required')
    if (status >= 300 && status < 400) return new ServerFailure('server_moved')
    // A server that was started anew doesn't know its former visitors.
    return new ServerFailure(status >= 500 ? 'server_unreachable' : 'not_a_tool_server')
  }
  // The library passes on what has gone wrong beneath it: the network's failures come as this one.
  if (!(error instanceof TypeError)) return null
  if (error.cause instanceof ServerFailure) return error.cause
  return new ServerFailure(isOnThisComputer(url) ? 'external_runtime_unavailable' : 'server_unreachable')
}

const ListedTool = Type.Object({
  name: Type.String({ minLength: 1, maxLength: 256 }),
  inputSchema: Type.Object({ type: Type.Literal('object') }),
})

/** Each by itself: one with nonsense in it costs the others nothing. */
function toolOf(listed: unknown): ServerTool[] {
  if (!Value.Check(ListedTool, listed) || listed.name.trim() !== listed.name) return []
  const { name, description, inputSchema, annotations, execution } = listed as Static<typeof ListedTool> &
    Record<'description' | 'annotations' | 'execution', unknown>
  if (fieldOf(execution, 'taskSupport') === 'required') return []
  return [
    {
      name,
      description: typeof description === 'string' ? description.trim() : '',
      parameters: parametersOf(inputSchema),
      isReadOnly: fieldOf(annotations, 'readOnlyHint') === true,
    },
  ]
}

/** Only what every provider knows: they refuse a whole request for one odd schema. */
function parametersOf(schema: object): object {
  const properties = objectsIn(fieldOf(schema, 'properties'))
  const required = fieldOf(schema, 'required')
  // Older schemas call them otherwise, and refer to them by that name.
  const definitions = ['$defs', 'definitions']
    .map((name) => [name, objectsIn(fieldOf(schema, name))] as const)
    .filter(([, found]) => Object.keys(found).length > 0)
  return {
    type: 'object',
    properties,
    ...(Array.isArray(required) && {
      required: [...new Set<unknown>(required)].filter((name) => typeof name === 'string' && name in properties),
    }),
    ...Object.fromEntries(definitions),
  }
}

function objectsIn(value: unknown): Record<string, object> {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return {}
  const isObject = (field: [string, unknown]): field is [string, object] =>
    typeof field[1] === 'object' && field[1] !== null && !Array.isArray(field[1])
  return Object.fromEntries(Object.entries(value).filter(isObject))
}

function fieldOf(value: unknown, name: string): unknown {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>)[name] : undefined
}
