/*
 * Keeps the records of connected tool servers in the table `tool_server`, and their
 * configurations, which may hold keys, apart in the secrets under the server's `instanceId`.
 * Reading joins both into one list that stays in memory until the next write. Writes to the table
 * go through `write`, which drops that list and wakes whoever waits in `nextChange`. A user's
 * changes must name the revision they were based on, while `observe` notes what a connection has
 * found out without touching that revision.
 */
import { randomUUID } from 'node:crypto'
import type { McpAuthorizationKind, McpOrigin } from '@quillstead/agent-protocol/local_runtime'
import { DeviceFailure } from '../failure.ts'
import type { Store } from '../storage/store.ts'
import type { ServerSecrets } from '../vault/server-secrets.ts'

/** A tool server that the user has connected. */
export interface ToolServer {
  name: string
  /** In 32 hexadecimal digits: new for each creation, also under the same name. */
  instanceId: string
  authorizationKind: McpAuthorizationKind
  origin: McpOrigin
  owner: { type: string; id: string; version: string }
  isEnabled: boolean
  /** Null while all are allowed, also those that it will have some day. */
  allowedTools: readonly string[] | null
  /** Counts the user's changes, from 1. */
  revision: number
  /**
   * Starts at 1 with credentials and at 0 without, then grows with each change that brings
   * credentials, even the same ones.
   */
  credentialRevision: number
  /** Counts whatever changes. It never goes back. */
  snapshotRevision: number
  /** 0 until its tools were listed. */
  inventoryRevision: number
  inventory: Inventory
  /**
   * Null until `observe` has brought a time; later calls without one keep the last.
   */
  triedAt: number | null
  connectedAt: number | null
  /** Null when it can't be opened any more. */
  configuration: ServerConfiguration | null
}

/** How a server is reached. All of it may hold keys. */
export interface ServerConfiguration {
  transport: { command: string; args: readonly string[] } | { url: string }
  environment: Readonly<Record<string, string>>
  /** Empty for none. */
  token: string
}

/** What a server has said of itself. */
export interface Inventory {
  tools: readonly ServerTool[]
  /** How its tools are to be used. */
  guidance: string
  /**
   * 0 also when the server doesn't offer prompts or listing them has failed, so it proves nothing
   * about the server.
   */
  promptCount: number
  resourceCount: number
}

export interface ServerTool {
  name: string
  description: string
  /** A JSON schema for an object. */
  parameters: object
  /** Whether it says that it changes nothing. */
  isReadOnly: boolean
}

/**
 * `operationId` makes a repetition harmless. `expectedInventoryRevision` counts only while all
 * tools are allowed, as the new list is then made from the inventory.
 */
export interface ToolAccessChange {
  instanceId: string
  operationId: string
  expectedRevision: number
  expectedInventoryRevision: number
  changes: readonly { toolName: string; enabled: boolean }[]
}

export type NewServer = Pick<
  ToolServer,
  'name' | 'authorizationKind' | 'origin' | 'owner' | 'isEnabled' | 'allowedTools'
> & { configuration: ServerConfiguration }

/**
 * A field left out stays as it is. For `allowedTools`, null is a value of its own and allows all.
 */
export type UserChange = Partial<Pick<ToolServer, 'isEnabled' | 'allowedTools'>> & {
  /** In place of the present ones. */
  credentials?: Pick<ServerConfiguration, 'environment' | 'token'>
}

export interface ServerStore {
  /** By name. */
  list(): readonly ToolServer[]
  find(name: string): ToolServer | undefined
  require(name: string): ToolServer
  create(server: NewServer): ToolServer
  change(name: string, expectedRevision: number, change: UserChange): ToolServer
  /** Answers the revision that the change has led to. */
  changeAccess(name: string, change: ToolAccessChange): number
  /** Notes how a server is: whatever comes with it, and that something may look different now. */
  observe(instanceId: string, facts?: { inventory?: Inventory; triedAt?: number; connectedAt?: number }): void
  remove(name: string, expectedRevision: number): void
  /** Resolves when any server has changed, or nobody wants to know any more. */
  nextChange(signal: AbortSignal): Promise<void>
}

/**
 * Read in place of a NULL inventory. A server that really has nothing looks the same, so only
 * `inventoryRevision` tells the two apart.
 */
const NOTHING_SAID: Inventory = { tools: [], guidance: '', promptCount: 0, resourceCount: 0 }

export function createServerStore(store: Store, secrets: ServerSecrets): ServerStore {
  let servers: readonly ToolServer[] | null = null
  // Stands for the next write only: `write` resolves it and puts a new one in its place.
  let changed = Promise.withResolvers<void>()
  // Null is remembered too, for a secret that can't be had; only a missing entry leads to the
  // secrets.
  const configurations = new Map<string, ServerConfiguration | null>()

  function configurationOf(instanceId: string): ServerConfiguration | null {
    let configuration = configurations.get(instanceId)
    if (configuration === undefined) {
      const text = secrets.get(instanceId)
      configuration = text === null ? null : (JSON.parse(text) as ServerConfiguration)
      configurations.set(instanceId, configuration)
    }
    return configuration
  }

  // The secret goes first: if storing it throws, memory still holds the former configuration.
  function configure(instanceId: string, configuration: ServerConfiguration): void {
    secrets.put(instanceId, JSON.stringify(configuration))
    configurations.set(instanceId, configuration)
  }

  // Until the next write, callers share the same array and the same objects, so they must not
  // alter them.
  function list(): readonly ToolServer[] {
    servers ??= store
      .all<ServerRow>('SELECT * FROM tool_server ORDER BY name')
      .map((row) => serverOf(row, configurationOf(row.instance)))
    return servers
  }

  // The `finally` also runs when the transaction throws. The list is then read again from what the
  // table really holds, and waiters wake although nothing has changed, so they have to compare for
  // themselves.
  function write<Result>(action: () => Result): Result {
    try {
      return store.transaction(action)
    } finally {
      servers = null
      changed.resolve()
      changed = Promise.withResolvers()
    }
  }

  const find = (name: string) => list().find((server) => server.name === name)

  function require(name: string): ToolServer {
    const server = find(name)
    if (!server) throw new DeviceFailure('RESOURCE_NOT_FOUND', 'This connection has been removed')
    return server
  }

  // Keeps one user's change from overwriting another's. If two pages have read revision 3, the
  // first change leads to 4, and the second, still naming 3, is refused.
  function requireRevision(name: string, revision: number): ToolServer {
    const server = require(name)
    if (server.revision === revision) return server
    throw new DeviceFailure('RUNTIME_CONFLICT', 'This connection has been changed meanwhile')
  }

  return {
    list,
    find,
    require,

    create({ name, authorizationKind, origin, owner, isEnabled, allowedTools, configuration }) {
      const instanceId = randomUUID().replaceAll('-', '')
      // First the secret: one without a server is removed at some time, but a server without its secret is of no use.
      configure(instanceId, configuration)
      // The values go by position, in the order of the fields of `ServerRow`, so a new column
      // needs its place here as well. Revision and snapshot start at 1, the inventory's revision
      // at 0. A null `allowedTools` stays NULL and allows all, whereas an empty list is stored as
      // `[]` and allows none.
      write(() =>
        store.run(
          `INSERT INTO tool_server VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, 1, ?, 1, 0, NULL, NULL, NULL)`,
          name,
          instanceId,
          authorizationKind,
          origin,
          owner.type,
          owner.id,
          owner.version,
          Number(isEnabled),
          allowedTools && JSON.stringify(allowedTools),
          Number(hasCredentials(configuration)),
        ),
      )
      return require(name)
    },

    change(name, expectedRevision, { isEnabled, allowedTools, credentials }) {
      const server = requireRevision(name, expectedRevision)
      // Environment and token are replaced together and the transport stays. That takes the
      // present configuration, so an unreadable one ends the change before anything is written.
      if (credentials) {
        if (!server.configuration) throw new DeviceFailure('RUNTIME_PRECONDITION_FAILED', UNREADABLE)
        configure(server.instanceId, { ...server.configuration, ...credentials })
      }
      // No `??` here: null means that all are allowed and must not fall back to the present list.
      const allowed = allowedTools === undefined ? server.allowedTools : allowedTools
      write(() =>
        store.run(
          `UPDATE tool_server SET enabled = ?, allowed_tools = ?, revision = revision + 1,
            credential_revision = credential_revision + ?, snapshot_revision = snapshot_revision + 1 WHERE name = ?`,
          Number(isEnabled ?? server.isEnabled),
          allowed && JSON.stringify(allowed),
          Number(credentials !== undefined),
          name,
        ),
      )
      return require(name)
    },

    changeAccess(name, { instanceId, operationId, expectedRevision, expectedInventoryRevision, changes }) {
      if (require(name).instanceId !== instanceId) {
        throw new DeviceFailure('RESOURCE_NOT_FOUND', 'This connection has been replaced')
      }
      // Asked before the revision is compared, since a repeated request still names the old one.
      // An operation that led from 4 to 5 answers 5 again instead of a conflict.
      const answered = store.first<{ revision: number }>(
        'SELECT applied_revision AS revision FROM tool_server_change WHERE instance = ? AND operation = ?',
        instanceId,
        operationId,
      )
      if (answered) return answered.revision
      const { allowedTools, inventory, inventoryRevision, revision } = requireRevision(name, expectedRevision)
      if (!allowedTools && inventoryRevision !== expectedInventoryRevision) {
        throw new DeviceFailure('RUNTIME_CONFLICT', 'The server has other tools by now')
      }
      // Null turns into a fixed list here. With the tools a, b and c all allowed, switching off b
      // stores `["a","c"]`, and a tool that the server adds later is not allowed by itself.
      // Changes apply in their order, so the last one for a tool counts.
      const allowed = new Set(allowedTools ?? inventory.tools.map((tool) => tool.name))
      for (const { toolName, enabled } of changes) {
        if (enabled) allowed.add(toolName)
        else allowed.delete(toolName)
      }
      // One transaction for both: a change without its note would be refused when repeated, and a
      // note without its change would report something that never happened. `revision + 1` is what
      // the UPDATE arrives at, as the revision has just been compared.
      write(() => {
        store.run(
          `UPDATE tool_server SET allowed_tools = ?, revision = revision + 1, snapshot_revision = snapshot_revision + 1
            WHERE name = ?`,
          JSON.stringify([...allowed].toSorted()),
          name,
        )
        store.run('INSERT INTO tool_server_change VALUES (?, ?, ?)', operationId, instanceId, revision + 1)
      })
      return revision + 1
    },

    observe(instanceId, { inventory, triedAt, connectedAt } = {}) {
      // The server may have been removed while its connection was still at work; then there is
      // nothing to note.
      const server = list().find((candidate) => candidate.instanceId === instanceId)
      if (!server) return
      const text = JSON.stringify(inventory ?? server.inventory)
      // The first listing counts as other even if it is empty, because its text would equal that
      // of `NOTHING_SAID`. The texts are compared as they are, so the same tools in another order
      // are other tools too. An unchanged inventory without `triedAt` writes nothing and wakes
      // nobody.
      const isOther = inventory && (server.inventoryRevision === 0 || text !== JSON.stringify(server.inventory))
      // A server may announce other tools all day long.
      if (inventory && !isOther && triedAt === undefined) return
      write(() =>
        store.run(
          `UPDATE tool_server SET snapshot_revision = snapshot_revision + 1, inventory = ?,
            inventory_revision = inventory_revision + ?, tried_at = ?, connected_at = ? WHERE instance = ?`,
          text,
          Number(isOther ?? false),
          triedAt ?? server.triedAt,
          connectedAt ?? server.connectedAt,
          instanceId,
        ),
      )
    },

    remove(name, expectedRevision) {
      const { instanceId } = requireRevision(name, expectedRevision)
      write(() => store.run('DELETE FROM tool_server WHERE name = ?', name))
      configurations.delete(instanceId)
      // Names those that are left, not the one that went, so that secrets whose server was never
      // inserted can go as well. The list must be read after the DELETE.
      secrets.keepOnly(list().map((server) => server.instanceId))
    },

    // An abort resolves it too, so the caller has to look at the signal afterwards. Writes made
    // before the call don't count: whoever reads first and waits later must do both without a
    // pause between.
    nextChange(signal) {
      if (signal.aborted) return Promise.resolve()
      const { promise, resolve } = Promise.withResolvers<void>()
      // Whichever comes first, change or abort, ends the wait; a second run does no harm, as a
      // promise resolves only once.
      const end = () => {
        signal.removeEventListener('abort', end)
        resolve()
      }
      signal.addEventListener('abort', end)
      void changed.promise.then(end)
      return promise
    },
  }
}

/**
 * The same sentence stands in `server-failure.ts` for `configuration_unreadable`; change both
 * together.
 */
const UNREADABLE = 'The connection’s settings can’t be opened any more. Remove the connection and add it again.'

export function hasCredentials({ environment, token }: ServerConfiguration): boolean {
  return token !== '' || Object.keys(environment).length > 0
}

function serverOf(row: ServerRow, configuration: ServerConfiguration | null): ToolServer {
  return {
    name: row.name,
    instanceId: row.instance,
    authorizationKind: row.authorization_kind,
    origin: row.origin,
    owner: { type: row.owner_type, id: row.owner_id, version: row.owner_version },
    isEnabled: row.enabled === 1,
    allowedTools: row.allowed_tools === null ? null : (JSON.parse(row.allowed_tools) as string[]),
    revision: row.revision,
    credentialRevision: row.credential_revision,
    snapshotRevision: row.snapshot_revision,
    inventoryRevision: row.inventory_revision,
    inventory: row.inventory === null ? NOTHING_SAID : (JSON.parse(row.inventory) as Inventory),
    triedAt: row.tried_at,
    connectedAt: row.connected_at,
    configuration,
  }
}

/**
 * A row as the table gives it: 1 for enabled, and lists and inventory as JSON text.
 */
interface ServerRow {
  name: string
  instance: string
  authorization_kind: number
  origin: number
  owner_type: string
  owner_id: string
  owner_version: string
  enabled: number
  allowed_tools: string | null
  revision: number
  credential_revision: number
  snapshot_revision: number
  inventory_revision: number
  inventory: string | null
  tried_at: number | null
  connected_at: number | null
}
