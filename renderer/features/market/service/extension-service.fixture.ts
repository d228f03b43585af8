/*
 * Gives tests sample catalogue records and an in-memory service to run the market client against.
 * The client is built by the ordinary factory; only what lies beneath it is played, JSON requests
 * by `answer` and protobuf requests by `transport`. Both log the request, wait for `before` and
 * then read the shared `service` object, so a test can change its fields between two requests.
 * Installing replaces an entry in `service.entries`, while finished imports are kept apart in a
 * set from which the skill inventory is made.
 */
import { create, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { SkillInventorySchema } from '@quillstead/agent-protocol/local_runtime'
import { ClientSurface } from '@quillstead/agent-protocol/snapshot'
import { ApiError } from '../../../shell/http/api-error.ts'
import { createExtensionMarketHttpClient, type ExtensionMarketClient } from './extension-market-client.ts'
import type { ExtensionAuthorizationFlow, ExtensionConnection } from './extension-connection.ts'
import type { ExtensionCatalogueEntry, ExtensionCategory } from './extension-records.ts'
import type { ProtobufMarketTransport } from './protobuf-transport.ts'
import {
  SkillImportDisposition,
  SkillImportOperationReplySchema,
  SkillImportOperationSchema,
  SkillImportStatus,
} from './protocol.ts'

/** Numbered identifiers: what is the same has the same number. */
export const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`

/**
 * Changes to `release` and `installation` are laid over the defaults field by field, the others
 * replace whole fields. With `{ installation: { installed: true } }` the revision stays 0 and
 * `release_id` null. Entry 1 gets release `id(1001)`, so entry and release ids stay apart while
 * the numbers are below 1000.
 */
export function sampleEntry(number: number, changes: SampleChanges = {}): ExtensionCatalogueEntry {
  const { release, installation, ...rest } = changes
  return {
    id: id(number),
    slug: `application-${number}`,
    kind: 'plugin',
    name: `Application ${number}`,
    description: 'Does what it says.',
    publisher: 'Almgren',
    icon_url: '',
    product: 'quillstead',
    surfaces: ['desktop', 'web'],
    available: true,
    release: {
      id: id(number + 1000),
      version: '1.0',
      source_digest: 'a'.repeat(64),
      component_id: null,
      native_execution_profile: null,
      skill_version_id: null,
      market_skill_id: null,
      ...release,
    },
    installation: { installed: false, revision: 0, runtime_revision: 0, release_id: null, ...installation },
    ...rest,
  }
}

interface SampleChanges extends Partial<Omit<ExtensionCatalogueEntry, 'release' | 'installation'>> {
  release?: Partial<ExtensionCatalogueEntry['release']>
  installation?: Partial<ExtensionCatalogueEntry['installation']>
}

/**
 * `kind` stands after the changes, so it stays 'skill' whatever they say, whereas changes to the
 * release win over the ids made here. Skill 1 has release `id(1001)`, market skill `id(2001)` and
 * version `id(3001)`.
 */
export const sampleSkill = (number: number, changes: SampleChanges = {}) =>
  sampleEntry(number, {
    ...changes,
    kind: 'skill',
    release: { market_skill_id: id(number + 2000), skill_version_id: id(number + 3000), ...changes.release },
  })

export const sampleConnection = (changes: Partial<ExtensionConnection> = {}): ExtensionConnection => ({
  method: 'oauth',
  required: true,
  configured: true,
  can_authorize: true,
  provider: 'almgren',
  features: [],
  tools: [],
  website: null,
  resource_scope: null,
  authorization_fields: [],
  connection: null,
  ...changes,
})

export interface ScriptedService {
  readonly client: ExtensionMarketClient
  /** Method and path of each request, without its query. */
  readonly requests: string[]
  /**
   * An installation puts a new array here, so read it from the service again instead of holding on
   * to an earlier one.
   */
  entries: ExtensionCatalogueEntry[]
  categories: ExtensionCategory[]
  /**
   * One connection answers for whichever entry is asked about.
   */
  connection: ExtensionConnection
  /** Undefined until somebody begins to sign in. */
  flow: ExtensionAuthorizationFlow | undefined
  /** What the next request for material ends with. */
  importStatus: SkillImportStatus
  /** Runs before each answer, and may refuse or delay it. */
  before(request: string): unknown
}

/** Plays the service behind the market, and keeps in mind what was installed. */
export function scriptExtensionService(entries: ExtensionCatalogueEntry[] = []): ScriptedService {
  // Holds entry ids, not skill ids. An id gets in by a POST made while `importStatus` is
  // COMPLETED, and stays in even if that status changes later.
  const imported = new Set<string>()

  async function answer(method: string, path: string, body?: unknown): Promise<unknown> {
    // The base is there because `URL` refuses a bare path; only path and query are used.
    const { pathname, searchParams: query } = new URL(path, 'https://service.test')
    const request = `${method} ${pathname}`
    // Logged before `before` runs, so a request that it refuses still shows up in the list.
    service.requests.push(request)
    await service.before(request)
    const fields = body as { installed: boolean; release_id: string; command_id: string; product: string }
    // The leading slash gives an empty first part, so the fourth part is the entry:
    // '/a/b/ID/connection' yields ID and ['connection'], and '/a/b' yields no entry, which asks
    // for the catalogue.
    const [, , , entryId, ...action] = pathname.split('/')
    if (!entryId) return reply(list(query))
    // Here the word stands where an entry id would, followed by the flow's own id:
    // '/a/b/authorizations/F/cancel' makes `action` ['F', 'cancel']. F isn't compared, as there is
    // one flow at most.
    if (entryId === 'authorizations') {
      if (action[1] === 'cancel') service.flow = { ...service.flow!, status: 'cancelled' }
      return reply(service.flow)
    }
    const entry = service.entries.find((one) => one.id === entryId)
    if (!entry) throw new ApiError('No such application', 404)
    switch (action.join('/')) {
      case '':
        return reply(entry)
      case 'connection':
        return reply(service.connection)
      case 'installation':
        install(entry, fields.installed, fields.release_id)
        return reply({ command_id: fields.command_id, entry_id: entryId, product: fields.product })
      case 'authorizations':
        // A flow that exists is kept whatever its status, a cancelled one too. Set `flow` to
        // undefined to have a fresh one begun.
        service.flow ??= { id: id(1), status: 'pending', error_code: null, expires_at: '2030-01-01T00:00:00Z' }
        return reply(service.flow)
      case 'native-material':
        return reply({
          entry_id: entryId,
          release_id: query.get('release_id'),
          installation_revision: Number(query.get('installation_revision')),
          component_id: entry.release.component_id,
          platform: query.get('platform'),
          arch: query.get('arch'),
          version: entry.release.version,
          artifact_contract: 'quillstead.component.v1',
          archive_sha256: 'b'.repeat(64),
        })
      default:
        return reply(null)
    }
  }

  function list(query: URLSearchParams) {
    // The keyword must be in the query, even if empty, while a missing category or
    // `installed_only` lets everything through.
    const found = service.entries.filter(
      ({ name, category_slug, installation }) =>
        name.toLowerCase().includes(query.get('keyword')!.toLowerCase()) &&
        (!query.has('category_slug') || category_slug === query.get('category_slug')) &&
        (query.get('installed_only') !== 'true' || installation.installed),
    )
    // A missing offset counts as 0. The total is taken before the page is cut: with 120 matches,
    // offset 100 gives 20 items and a total of 120.
    const offset = Number(query.get('offset'))
    return { items: found.slice(offset, offset + 50), total: found.length, categories: service.categories }
  }

  function install(entry: ExtensionCatalogueEntry, installed: boolean, releaseId: string) {
    // The revision rises when something is removed as well as when it is installed. Entry and
    // array are built anew, so those the test passed in stay as they were.
    const revision = entry.installation.revision + 1
    const installation = { installed, revision, runtime_revision: revision, release_id: releaseId }
    service.entries = service.entries.map((one) => (one === entry ? { ...entry, installation } : one))
  }

  const transport: ProtobufMarketTransport = {
    async request(path, { method }) {
      const { pathname } = new URL(path, 'https://service.test')
      service.requests.push(`${method} ${pathname}`)
      await service.before(`${method} ${pathname}`)
      if (pathname === '/v1/chat/skills') return inventory()
      const entry = service.entries.find((one) => one.id === pathname.split('/')[3])!
      // A POST gets an operation back whatever its status. A GET finds one only for an entry whose
      // import was finished, and otherwise gets undefined, as the real transport gives for a 404.
      if (method === 'POST' && service.importStatus === SkillImportStatus.COMPLETED) imported.add(entry.id)
      return method === 'POST' || imported.has(entry.id) ? operation(entry) : undefined
    },
  }

  function inventory() {
    // Looks up the current entries, so later changes to a release show here. All skills share the
    // same two account ids; tell them apart by their marketplace source.
    const skills = service.entries
      .filter((entry) => imported.has(entry.id))
      .map(({ release }) => ({
        skillId: id(1),
        skillVersionId: id(2),
        marketplaceSource: { marketSkillId: release.market_skill_id!, marketVersionId: release.skill_version_id! },
        saved: true,
        installed: true,
        enabled: true,
      }))
    return toBinary(SkillInventorySchema, create(SkillInventorySchema, { skills }))
  }

  // An import that isn't finished must lose the receipt that `importReply` puts in by default,
  // hence the explicit undefined.
  const operation = ({ product, release, installation }: ExtensionCatalogueEntry) =>
    importReply({
      accountInstallation: { product, revision: BigInt(installation.revision) },
      marketSkillId: release.market_skill_id!,
      marketVersionId: release.skill_version_id!,
      ...(service.importStatus !== SkillImportStatus.COMPLETED && { receipt: undefined }),
      status: service.importStatus,
    })

  const service: ScriptedService = {
    client: createExtensionMarketHttpClient(
      {
        get: (path) => answer('GET', path),
        post: (path, body) => answer('POST', path, body),
        put: (path, body) => answer('PUT', path, body),
      },
      { product: 'quillstead', surface: 'desktop' },
      () => crypto.randomUUID(),
      undefined,
      transport,
    ),
    requests: [],
    entries,
    categories: [],
    connection: sampleConnection(),
    flow: undefined,
    importStatus: SkillImportStatus.COMPLETED,
    before: () => undefined,
  }
  return service
}

/** A finished import, but for the changes. */
export function importReply(changes: MessageInitShape<typeof SkillImportOperationSchema> = {}): Uint8Array {
  // The changes are spread last and only at the top level: a receipt given there replaces the
  // whole default one.
  const operation = create(SkillImportOperationSchema, {
    commandId: { value: id(1) },
    surface: ClientSurface.DESKTOP,
    disposition: SkillImportDisposition.INSTALL,
    requestDigest: { value: new Uint8Array(32) },
    acceptedAtUnixMs: 1000n,
    completedAtUnixMs: 2000n,
    status: SkillImportStatus.COMPLETED,
    receipt: { skillId: { value: id(2) }, skillVersionId: { value: id(3) }, pointerVersion: 1n, createdVersion: true },
    marketSkillId: id(4),
    marketVersionId: id(5),
    marketPublisherId: id(6),
    ...changes,
  } as MessageInitShape<typeof SkillImportOperationSchema>)
  return toBinary(SkillImportOperationReplySchema, create(SkillImportOperationReplySchema, { operation }))
}

/**
 * Cloned so that the client's copy and the service's state can't change each other.
 */
const reply = (data: unknown) => ({ status: 200, data: structuredClone(data) })
