import { isJsonObject, ownMember, type JsonObject } from '@quillstead/types/json-object'
import { trimmedText } from '@quillstead/types/untested-values'
import { normalizeAgentPermissionMode, type AgentPermissionMode } from './permission-modes.ts'
import { useAuthStore } from '../shell/session/auth-store.ts'
import type { ModelSelection } from './model-records.ts'
import { normalizeModelSelection } from './model-selection.ts'
import { tellDefaultModel } from './told-default-model.ts'

/** Which model the user wants, and how it is to work. */
export interface ModelPreference {
  /** The model's id, or one of the cloud's classes. */
  model: string
  /** Names that very model. */
  modelSelection?: ModelSelection
  reasoningEffort?: string
  permission?: AgentPermissionMode
}

/** What is known of the user's choices on this device. Nothing is kept in memory, so all windows agree. */
export interface ModelPreferenceStore {
  /** For new conversations. The revision belongs to the next `setDefault`. */
  default(): { preference?: ModelPreference; revision: number }
  /** Fails with MODEL_PREFERENCE_CONFLICT when the default has changed since that revision. */
  setDefault(preference: ModelPreference, expectedRevision: number): { preference: ModelPreference; revision: number }
  conversation(conversationId: string): ModelPreference | undefined
  setConversation(conversationId: string, preference: ModelPreference): void
}

/** All that a page may store is about five million characters; the sign-in needs a place there, too. */
const MAX_CONVERSATIONS = 2000

const KEY_PREFIX = 'quillstead.model-preferences.'

/** Every user has a record of their own. */
export function createModelPreferenceStore(
  storage: Pick<Storage, 'getItem' | 'setItem'>,
  userId: () => string | undefined = () => useAuthStore().user?.id,
  onDefault: (preference: ModelPreference) => void = () => {},
): ModelPreferenceStore {
  const key = () => KEY_PREFIX + (userId() ?? '')
  const read = () => parseRecord(storage.getItem(key()))

  function write(revision: number, preference: ModelPreference | undefined, conversations: StoredConversation[]) {
    const record = { schemaVersion: 1, revision, default: preference, conversations: Object.fromEntries(conversations) }
    storage.setItem(key(), JSON.stringify(record))
  }

  return {
    default() {
      const record = read()
      const preference = normalizePreference(record.default)
      return { ...(preference && { preference }), revision: revisionOf(record) }
    },

    setDefault(value, expectedRevision) {
      const preference = normalizePreference(value)
      if (!preference) throw new Error('Agent Runtime model preference is invalid')
      const record = read()
      if (revisionOf(record) !== expectedRevision) {
        const conflict = new Error('Agent Runtime model preference changed concurrently')
        throw Object.assign(conflict, { code: 'MODEL_PREFERENCE_CONFLICT' })
      }
      const revision = expectedRevision + 1
      write(revision, preference, readConversations(record))
      onDefault(preference)
      return { preference, revision }
    },

    conversation(conversationId) {
      const { conversations } = read()
      const stored = isJsonObject(conversations) ? ownMember(conversations, conversationId.trim()) : undefined
      return isDated(stored) ? normalizePreference(stored) : undefined
    },

    setConversation(conversationId, value) {
      const id = conversationId.trim()
      const preference = normalizePreference(value)
      if (!id || !preference) throw new Error('Conversation model preference is invalid')
      const record = read()
      const others = readConversations(record).filter(([otherId]) => otherId !== id)
      write(revisionOf(record), normalizePreference(record.default), [
        ...keepLatest(others, MAX_CONVERSATIONS - 1),
        [id, { ...preference, updatedAt: Date.now() }],
      ])
    },
  }
}

export function getModelPreferenceStore(): ModelPreferenceStore {
  return (pageStore ??= createModelPreferenceStore(localStorage, undefined, ({ modelSelection }) =>
    tellDefaultModel(modelSelection),
  ))
}

let pageStore: ModelPreferenceStore | undefined

/** By its conversation's id, with the time of its last change. */
type StoredConversation = [id: string, ModelPreference & { updatedAt: number }]

/** Whatever can't be read is an empty record. Its members are still as they were stored. */
function parseRecord(json: string | null): JsonObject {
  try {
    const record: unknown = JSON.parse(json ?? 'null')
    return isJsonObject(record) && record.schemaVersion === 1 ? record : {}
  } catch {
    return {}
  }
}

function revisionOf(record: JsonObject): number {
  const revision = Number(record.revision)
  return Number.isSafeInteger(revision) && revision >= 0 ? revision : 0
}

function readConversations({ conversations }: JsonObject): StoredConversation[] {
  return Object.entries(isJsonObject(conversations) ? conversations : {}).flatMap(([id, stored]) => {
    const preference = isDated(stored) && normalizePreference(stored)
    return preference ? [[id, { ...preference, updatedAt: Number(stored.updatedAt) }]] : []
  })
}

function keepLatest(entries: StoredConversation[], limit: number): StoredConversation[] {
  if (entries.length <= limit) return entries
  return entries.sort(([, one], [, other]) => other.updatedAt - one.updatedAt).slice(0, limit)
}

function isDated(value: unknown): value is JsonObject {
  return isJsonObject(value) && Number.isFinite(Number(value.updatedAt)) && Number(value.updatedAt) > 0
}

/** A preference whose selection is damaged, or names another model, is none. */
function normalizePreference(value: unknown): ModelPreference | undefined {
  if (!isJsonObject(value)) return undefined
  const model = trimmedText(value.model)
  const modelSelection = value.modelSelection ? readSelection(value.modelSelection) : undefined
  if (!model || (value.modelSelection && modelSelection?.modelId !== model)) return undefined
  const reasoningEffort = trimmedText(value.reasoningEffort)
  const permission = normalizeAgentPermissionMode(value.permission)
  return {
    model,
    ...(modelSelection && { modelSelection }),
    ...(reasoningEffort && { reasoningEffort }),
    ...(permission && { permission }),
  }
}

function readSelection(value: unknown): ModelSelection | undefined {
  try {
    return normalizeModelSelection(value)
  } catch {
    return undefined
  }
}
