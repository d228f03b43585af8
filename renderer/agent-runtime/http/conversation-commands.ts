/*
 * Turns typed calls into GET and POST requests under one chat base path. Writes come from a
 * factory that splits its arguments into path names, request and key; plain reads come from
 * another that fills the path and appends a query. Some methods also reshape what passes through
 * them: nested cursors are flattened into query fields, a skill catalog is brought to the current
 * schema version, and a page of resources is normalized. Operations that can't be done over this
 * transport reject without sending anything. Nothing is remembered from one call to the next.
 */
import type { ProductConversationCatalogPageV2 } from '@quillstead/types/conversation-catalog'
import type { ConversationLifecycle, ProductConversationPage } from '@quillstead/types/conversations'
import type { JsonObject } from '@quillstead/types/json-object'
import type {
  ArtifactPort,
  ConversationPort,
  MessagePort,
  ResourcePort,
  RunPort,
  StandingGoalPort,
} from '@quillstead/types/product-port'
import type { CatalogListOptions } from '@quillstead/types/product-requests'
import { AgentRuntimeDataAuthorityError, AgentRuntimeProductOperationUnavailableError } from '../port/errors.ts'
import {
  LEGACY_PRODUCT_SKILL_CATALOG_SCHEMA_VERSION,
  PRODUCT_SKILL_CATALOG_SCHEMA_VERSION,
} from '../port/product-constants.ts'
import { AGENT_RUNTIME_CHAT_BASE_PATH, type ProductCommands } from './command-transport.ts'
import { addressOf, queryOf } from './service-paths.ts'
import { normalizeResourcePage, withKey } from './workspace-files.ts'

/**
 * Taken out of `ConversationPort` below, so the object built here needn't implement them.
 */
type ProjectionReads = 'getConversationProjection' | 'getConversationProjectionWindow' | 'getConversationReadBootstrap'

/** All that the service does for conversations and answers in JSON. */
export interface ConversationCommands
  extends
    Omit<ConversationPort, ProjectionReads>,
    MessagePort,
    Required<RunPort>,
    ArtifactPort,
    ResourcePort,
    StandingGoalPort {
  listConversations(options?: ConversationListOptions): Promise<ProductConversationPage>
  listConversationCatalogV2(options: CatalogListOptions): Promise<ProductConversationCatalogPageV2>
  /** `surface` says where the skills are to be offered. */
  listSelectableSkills(surface: string): Promise<JsonObject>
  /** Without `executionWorkspace` the file is one of the conversation's own. */
  resumeFileEdit(
    conversationId: string,
    sessionId: string,
    executionWorkspace?: boolean,
  ): ReturnType<ResourcePort['resumeFileEdit']>
}

/**
 * The two parts of `after` belong together: either both become query fields or neither does.
 */
export interface ConversationListOptions {
  conversation_id?: string
  workspace_id?: string
  lifecycle?: ConversationLifecycle
  page_size?: number
  after?: { updated_at: string; conversation_id: string }
}

export function createConversationCommands({ get, post }: ProductCommands): ConversationCommands {
  /** A write to what the first arguments name. The last two are the request and its key. */
  function writes<Arguments extends unknown[], Reply>(address: string) {
    // `Arguments` and `Reply` are inferred from the member that the result is assigned to, so each
    // write keeps the signature of its port.
    return (...values: Arguments): Promise<Reply> => {
      // Counts from the end. `retractMessage('c1', 'm1', request, 'k')` gives `request` and 'k'
      // here and leaves ['c1', 'm1'] as names, in the order of the placeholders. A further
      // argument after the key would shift everything.
      const [request, key] = values.slice(-2) as [object, string]
      const names = values.slice(0, -2) as string[]
      return post(addressOf(CHAT + address, ...names), request, withKey(key))
    }
  }

  // `names` must stand in the order of the placeholders in `address`.
  const reads = <Reply>(address: string, names: readonly string[], query: Parameters<typeof queryOf>[0] = {}) =>
    get<Reply>(addressOf(CHAT + address, ...names) + queryOf(query))

  // Being async, it refuses with a rejected promise and not with a throw at the call, so callers
  // can handle it like a failed request.
  const unavailable = (operation: string) => async () => {
    throw new AgentRuntimeProductOperationUnavailableError(operation)
  }

  return {
    createConversation: writes('/conversations'),
    // Goes round `reads`, because the options are meant for `get` itself and not for the query.
    getConversation: (id, options = {}) => get(addressOf(`${CHAT}/conversations/{id}/runtime`, id), options),
    // The default `{}` allows a call without arguments. On a first page `after` is missing and
    // both cursor fields are undefined.
    listConversations: ({ after, conversation_id, workspace_id, lifecycle, page_size } = {}) =>
      reads('/conversations', [], {
        conversation_id,
        workspace_id,
        lifecycle,
        page_size,
        after_updated_at: after?.updated_at,
        after_conversation_id: after?.conversation_id,
      }),
    // Here the options are required, and the cursor has a third part, the snapshot position, which
    // goes back along with the time and the id.
    listConversationCatalogV2: ({ lifecycle, conversation_id, workspace_id, page_size, after }) =>
      reads('/conversation-catalog', [], {
        lifecycle,
        conversation_id,
        workspace_id,
        page_size,
        snapshot_position: after?.snapshot_position,
        after_activity_at: after?.after_activity_at,
        after_conversation_id: after?.after_conversation_id,
      }),
    // Has no key. `writes` wouldn't fit, since with two arguments it would take the id for the
    // request and the request for the key.
    acknowledgeConversationSeenThrough: (id, request) =>
      post(addressOf(`${CHAT}/conversation-catalog/{id}/seen-through`, id), request),
    archiveConversation: writes('/conversations/{id}:archive'),
    setConversationTitle: writes('/conversations/{id}:set-title'),
    listProjectTasks: unavailable('listProjectTasks'),
    // The reply is checked before it is handed on, so callers get the current schema version or a
    // rejection.
    listSelectableSkills: async (surface) => currentSkillCatalog(await reads('/skill-catalog', [], { surface })),

    submitMessage: writes('/conversations/{id}/messages'),
    editAndResubmitMessage: writes('/conversations/{id}/messages/{message}:edit-and-resubmit'),
    retractMessage: writes('/conversations/{id}/messages/{message}:retract'),
    forkConversationContext: writes('/conversations/{id}/context-branches:fork'),
    activateContextBranch: writes('/conversations/{id}/context-branches/{branch}:activate'),

    retryRun: writes('/conversations/{id}/runs/{run}:retry'),
    resumeRun: writes('/runs/{run}:resume'),
    cancelRun: writes('/runs/{run}:cancel'),
    enqueueRunControl: writes('/runs/{run}:control'),

    getInteraction: (id) => reads('/interactions/{id}', [id]),
    // Whoever answers from elsewhere has another right than who sits at the device.
    respondInteraction: unavailable('respondInteraction'),
    respondWebInteraction: writes('/web/interactions/{id}:respond'),
    cancelInteraction: writes('/interactions/{id}:cancel'),

    listStandingGoals: (id) => reads('/conversations/{id}/goals', [id]),
    getStandingGoal: (id, goalId) => reads('/conversations/{id}/goals/{goal}', [id, goalId]),
    createStandingGoal: writes('/conversations/{id}/goals'),
    replaceStandingGoal: writes('/conversations/{id}/goals/{goal}:replace'),
    changeStandingGoalStatus: writes('/conversations/{id}/goals/{goal}:change-status'),
    resumeStandingGoalWait: writes('/conversations/{id}/goals/{goal}:resume-wait'),
    confirmStandingGoalCompletion: writes('/conversations/{id}/goals/{goal}:confirm-completion'),
    deleteStandingGoal: writes('/conversations/{id}/goals/{goal}:delete'),

    getArtifact: (id) => reads('/artifacts/{id}', [id]),
    // A search text of nothing but spaces trims to an empty string, which `||` turns into
    // undefined, so it counts as no search. " cat " is sent as "cat".
    listArtifacts: (id, { limit = 100, beforeArtifactId, searchQuery, kinds }: ArtifactListOptions = {}) =>
      reads('/conversations/{id}/artifacts', [id], {
        limit,
        before_artifact_id: beforeArtifactId,
        q: searchQuery?.trim() || undefined,
        kind: kinds,
      }),

    listResourceChildren: async (id, options: ResourceListOptions = {}) => {
      // Without options the query asks for offset 0 and limit 100 with both flags false; only
      // `parent_node_id` stays undefined.
      const { include_trashed = false, execution_workspace = false, offset = 0, limit = 100, parent_node_id } = options
      // Built member by member, so anything else in `options` doesn't slip into the query.
      const query = { include_trashed, execution_workspace, offset, limit, parent_node_id }
      return normalizeResourcePage(await reads('/conversations/{id}/resources', [id], query))
    },
    mutateResourceNode: writes('/conversations/{id}/resources:mutate'),
    createResourceFile: writes('/conversations/{id}/resources/files'),
    commitResourceChangeSet: writes('/conversations/{id}/resources:commit-change-set'),
    beginFileEdit: writes('/conversations/{id}/file-edits:begin'),
    // A GET among writes, so it takes neither request nor key.
    resumeFileEdit: (id, sessionId, executionWorkspace = false) =>
      reads('/conversations/{id}/file-edits/{session}', [id, sessionId], { execution_workspace: executionWorkspace }),
    applyFileEdits: writes('/conversations/{id}/file-edits/{session}:apply'),
    finalizeFileEdit: writes('/conversations/{id}/file-edits/{session}:finalize'),
    abortFileEdit: writes('/conversations/{id}/file-edits/{session}:abort'),
  }
}

/**
 * May stand below the function that uses it, since it is read only when a command is called, after
 * the module has loaded.
 */
const CHAT = AGENT_RUNTIME_CHAT_BASE_PATH

/**
 * In the caller's spelling. `listArtifacts` renames them for the query, for example `kinds` to
 * `kind`.
 */
interface ArtifactListOptions {
  limit?: number
  beforeArtifactId?: string
  searchQuery?: string
  kinds?: readonly string[]
}

interface ResourceListOptions {
  include_trashed?: boolean
  execution_workspace?: boolean
  offset?: number
  limit?: number
  parent_node_id?: string
}

/** Older services name it as they used to. */
function currentSkillCatalog(catalog: JsonObject): JsonObject {
  const { schema_version } = catalog
  if (schema_version === PRODUCT_SKILL_CATALOG_SCHEMA_VERSION) return catalog
  // Only the version changes, and in a copy. The other members pass as they are, so this holds
  // only while both versions share one shape.
  if (schema_version === LEGACY_PRODUCT_SKILL_CATALOG_SCHEMA_VERSION) {
    return { ...catalog, schema_version: PRODUCT_SKILL_CATALOG_SCHEMA_VERSION }
  }
  // A missing or unknown version ends here, before anyone relies on a shape that may differ.
  throw new AgentRuntimeDataAuthorityError('Agent Runtime Skill catalog violated the Product contract')
}
