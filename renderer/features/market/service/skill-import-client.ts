/*
 * Speaks to the cloud service about skill imports and checks what it answers. Commands go out as
 * JSON by `post`, questions by `get`, and the replies come back as protobuf bytes. Ids are checked
 * before a request is made, and the decoders are told which command, skill and surface the reply
 * should be about. `recover` and `readInstalled` find an import or an installed skill by its
 * market ids when no command id is at hand.
 */
import { decodeReply } from '@quillstead/agent-protocol/codec'
import { SkillInventorySchema } from '@quillstead/agent-protocol/local_runtime'
import { invalid } from '@quillstead/agent-runtime-product-client/scalars'
import { requireCanonicalUuid } from '../base/checks.ts'
import type { ExtensionMarketSurface } from './extension-records.ts'
import type { ProtobufMarketTransport } from './protobuf-transport.ts'
import { SkillImportOperationPageSchema } from './protocol.ts'
import {
  canonical,
  decodeSkillImportOperation,
  decodeSkillImportReply,
  type MarketSkillRef,
  MAX_REPLY_BYTES,
  type SkillImportOperation,
} from './skill-import-operation.ts'

/**
 * Has the cloud service bring published skills into the skills of the account. A request is known by its command id, so
 * that asking again after a failure imports nothing twice.
 */
export interface SkillImportClient {
  import(
    request: MarketSkillRef & { readonly commandId: string; readonly disposition: 'install' },
    signal: AbortSignal,
  ): Promise<SkillImportOperation>
  /** Undefined when the service never got the command. */
  observe(commandId: string, signal: AbortSignal): Promise<SkillImportOperation | undefined>
  /**
   * Unlike `observe`, it fails if there is no reply, because a POST has to be answered.
   */
  resume(commandId: string, signal: AbortSignal): Promise<SkillImportOperation>
  /** The latest import of this version, for those who have lost its command id. */
  recover(skill: MarketSkillRef, signal: AbortSignal): Promise<SkillImportOperation | undefined>
  /**
   * Undefined means that the inventory was read in full and doesn't have this version installed.
   */
  readInstalled(skill: MarketSkillRef, signal: AbortSignal): Promise<InstalledMarketSkill | undefined>
  /**
   * Take one id for each import and keep it for further attempts; a new id is a new command.
   */
  newCommandId(): string
}

/** The account's copy of a published skill. */
export interface InstalledMarketSkill {
  readonly skillId: string
  readonly skillVersionId: string
  /** It is switched on. */
  readonly available: boolean
}

const IMPORTS = '/v1/chat/skills/market/imports'
/**
 * With one operation to a page, this is also the number of requests that a single recovery may
 * make.
 */
const MAX_PAGES = 25
const MAX_CURSOR_LENGTH = 192
/**
 * Sent as the limit and then held against the reply, where reaching it exactly means that skills
 * may be missing.
 */
const MAX_SKILLS = 200
/**
 * Passed to the transport explicitly, as its usual 64 KiB is meant for smaller replies.
 */
const MAX_INVENTORY_BYTES = 2 * 1024 * 1024

export function createSkillImportClient(
  transport: ProtobufMarketTransport,
  surface: ExtensionMarketSurface,
  newCommandId: () => string,
): SkillImportClient {
  // Hands on undefined for a 404, and each caller decides whether that is an answer or a failure.
  const get = (path: string, signal: AbortSignal, maxBytes?: number) =>
    transport.request(path, { method: 'GET', signal, maxBytes })

  async function post(path: string, body: object, signal: AbortSignal): Promise<Uint8Array> {
    const reply = await transport.request(path, { method: 'POST', signal, body: JSON.stringify(body) })
    return reply ?? invalid('skill import response')
  }

  return {
    async import({ marketSkillId, marketVersionId, commandId, disposition }, signal) {
      // The type allows nothing else, but a caller can get round types at run time.
      if (disposition !== 'install') invalid('skill import disposition')
      const body = {
        market_skill_id: requireCanonicalUuid(marketSkillId),
        market_version_id: requireCanonicalUuid(marketVersionId),
        client_command_id: requireCanonicalUuid(commandId),
        surface,
      }
      const expected = { commandId, marketSkillId, marketVersionId, surface }
      return decodeSkillImportReply(await post(IMPORTS, body, signal), expected)
    },

    async observe(commandId, signal) {
      // The id becomes part of the path, so it has to be canonical before the address is put
      // together.
      const reply = await get(`${IMPORTS}/${requireCanonicalUuid(commandId)}?surface=${surface}`, signal)
      // No skill ids are expected here, since the caller knows only the command.
      return reply && decodeSkillImportReply(reply, { commandId, surface })
    },

    async resume(commandId, signal) {
      const reply = await post(`${IMPORTS}/${requireCanonicalUuid(commandId)}/resume`, { surface }, signal)
      return decodeSkillImportReply(reply, { commandId, surface })
    },

    async recover({ marketSkillId, marketVersionId }, signal) {
      const query = new URLSearchParams({
        market_skill_id: requireCanonicalUuid(marketSkillId),
        market_version_id: requireCanonicalUuid(marketVersionId),
        surface,
        limit: '1',
      })
      const seen = new Set<string>()
      for (let page = 0; page < MAX_PAGES; page++) {
        // Here a 404 is a failure. That there is no such import is said by an empty page without a
        // cursor.
        const reply = (await get(`${IMPORTS}?${query}`, signal)) ?? invalid('skill import response')
        if (reply.length > MAX_REPLY_BYTES) invalid('skill import page size')
        const { operations, nextCursor } = decodeReply(SkillImportOperationPageSchema, reply)
        if (operations.length > 1) invalid('skill import page limit')
        const [operation] = operations
        // The first operation met ends the search, and later pages aren't asked for.
        if (operation) return decodeSkillImportOperation(operation, { marketSkillId, marketVersionId, surface })
        if (!nextCursor) return undefined
        // A cursor seen before would lead round in a circle, so it is refused at once instead of
        // using up the remaining pages.
        if (nextCursor.length > MAX_CURSOR_LENGTH || seen.has(nextCursor)) invalid('skill recovery cursor')
        seen.add(nextCursor)
        // `set` replaces the former cursor, so the query carries one at a time while the other
        // fields stay.
        query.set('cursor', nextCursor)
      }
      // Pages were left unread, so undefined would wrongly say that there is no import.
      return invalid('skill recovery page bound')
    },

    async readInstalled({ marketSkillId, marketVersionId }, signal) {
      requireCanonicalUuid(marketSkillId)
      requireCanonicalUuid(marketVersionId)
      const path = `/v1/chat/skills?surface=${surface}&limit=${MAX_SKILLS}`
      const reply = (await get(path, signal, MAX_INVENTORY_BYTES)) ?? invalid('skill import response')
      // Checks the bytes received once more, whatever the transport made of the limit it was
      // given.
      if (reply.length > MAX_INVENTORY_BYTES) invalid('skill inventory size')
      const { skills } = decodeReply(SkillInventorySchema, reply)
      if (skills.length > MAX_SKILLS) invalid('skill inventory limit')
      // Skill and version must both match: another version of the same skill doesn't count, nor
      // does one that is saved but not installed.
      const [skill, another] = skills.filter(({ marketplaceSource: source, saved, installed }) => {
        const isSame = source?.marketSkillId === marketSkillId && source.marketVersionId === marketVersionId
        return isSame && saved && installed
      })
      // With two copies there is no telling which one is meant, so none is picked.
      if (another) invalid('ambiguous installed skill')
      // A full list may have been cut off.
      if (!skill) return skills.length === MAX_SKILLS ? invalid('incomplete skill inventory') : undefined
      return {
        skillId: canonical(skill.skillId, 'installed skill'),
        skillVersionId: canonical(skill.skillVersionId, 'installed skill version'),
        available: skill.enabled,
      }
    },

    newCommandId,
  }
}
