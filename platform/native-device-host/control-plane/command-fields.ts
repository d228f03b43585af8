import { PermissionMode } from '@quillstead/agent-protocol/snapshot'
import { timestampFromMs } from '@quillstead/agent-protocol/timestamp'
import type { Untested } from '@quillstead/types/json-object'
import type {
  DeviceModelAddress,
  DeviceModelRoute,
  ModelDemands,
  PermissionModeWord,
} from '@quillstead/types/product-requests'
import { textOrEmpty } from '@quillstead/types/untested-values'

/**
 * What requests of the product say, as the protocol's commands write it. Requests come with their fields tested, and
 * what one leaves out is empty in the command.
 */
export type Fields = Readonly<Record<string, unknown>>

export function id(value: unknown): { value: string } | undefined {
  return typeof value === 'string' && value !== '' ? { value } : undefined
}

export function list<Item>(value: unknown, item: (fields: Fields) => Item): Item[] {
  return Array.isArray(value) ? value.map((entry) => item(fieldsOf(entry))) : []
}

/** Of an unsigned 64-bit number in decimal digits. */
export function u64(value: unknown): bigint {
  return typeof value === 'string' || typeof value === 'number' ? BigInt(value) : 0n
}

export function fieldsOf(value: unknown): Fields {
  return typeof value === 'object' && value !== null ? { ...value } : {}
}

export function digest(value: unknown): { value: Uint8Array } | undefined {
  return typeof value === 'string' ? { value: Buffer.from(value, 'hex') } : undefined
}

export function contentRef(value: unknown) {
  if (value === undefined) return undefined
  const { content_id, media_type, byte_length, sha256 } = fieldsOf(value)
  return {
    contentId: id(content_id),
    mediaType: textOrEmpty(media_type),
    byteLength: u64(byte_length),
    sha256: digest(sha256),
  }
}

export function attachmentRefs(value: unknown) {
  return list(value, ({ content_ref, display_name }) => ({
    contentRef: contentRef(content_ref),
    displayName: textOrEmpty(display_name),
  }))
}

export function messageContent(value: unknown) {
  const { kind, text: words, content_ref } = fieldsOf(value)
  if (kind === 'text') return { case: 'text', value: textOrEmpty(words) } as const
  return { case: 'contentRef', value: contentRef(content_ref) ?? {} } as const
}

export function dateTime(value: unknown) {
  const milliseconds = Date.parse(textOrEmpty(value))
  return Number.isNaN(milliseconds) ? undefined : timestampFromMs(milliseconds)
}

const PERMISSION_MODES: Readonly<Record<PermissionModeWord, PermissionMode>> = {
  request_approval: PermissionMode.SUPERVISED,
  supervised: PermissionMode.SUPERVISED,
  approve_for_me: PermissionMode.TRUSTED,
  trusted: PermissionMode.TRUSTED,
  full_access: PermissionMode.FULL_ACCESS,
  deny: PermissionMode.DENY,
}

export function requestedFeatures({ reasoning_summary, reasoning_effort, permission_mode }: Untested<ModelDemands>) {
  return {
    reasoningSummary: reasoning_summary === true,
    reasoningEffort: textOrEmpty(reasoning_effort),
    permissionMode: PERMISSION_MODES[permission_mode as PermissionModeWord],
  }
}

export function presentationTemplate(value: unknown) {
  if (value === undefined) return undefined
  const { template_id, version, sha256 } = fieldsOf(value)
  return { templateId: textOrEmpty(template_id), version: Number(version), sha256: textOrEmpty(sha256) }
}

export function projectTaskTarget(value: unknown) {
  if (value === undefined) return undefined
  const target = fieldsOf(value)
  return {
    projectId: id(target.project_id),
    workItemId: textOrEmpty(target.work_item_id),
    projectRevision: u64(target.project_revision),
    workItemRevision: u64(target.work_item_revision),
    controllerConversationId: id(target.controller_conversation_id),
    controllerFencingToken: u64(target.controller_fencing_token),
    assignmentEpoch: target.assignment_epoch === undefined ? undefined : u64(target.assignment_epoch),
  }
}

const MAX_UINT32 = 2 ** 32 - 1

/** The model that the device is to call itself. */
export function modelRoute(value: unknown) {
  if (value === undefined) return undefined
  const route: Untested<DeviceModelRoute> = fieldsOf(value)
  const window = Number(fieldsOf(value).context_window)
  return {
    ...modelAddress(route),
    vision: route.vision === true,
    visionAux: helperAddress(route.vision_aux),
    contextWindow: window > 0 && window <= MAX_UINT32 ? Math.floor(window) : undefined,
    pictureMaker: helperAddress(route.picture_maker),
  }
}

function helperAddress(value: unknown) {
  return value === undefined ? undefined : modelAddress(fieldsOf(value))
}

function modelAddress({ connection_id, model_id, provider, credential_ref }: Untested<DeviceModelAddress>) {
  const { base_url, api_format } = fieldsOf(provider)
  return {
    connectionId: textOrEmpty(connection_id),
    modelId: textOrEmpty(model_id),
    provider: { baseUrl: textOrEmpty(base_url), apiFormat: textOrEmpty(api_format) },
    credentialRef: textOrEmpty(credential_ref),
  }
}
