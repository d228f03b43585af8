import type * as device from '@quillstead/agent-protocol/local_runtime'
import {
  MAX_ICON_BYTES,
  type RuntimeSkillItem,
  skillContentBytes,
  validateRuntimeSkillItem,
} from '@quillstead/skill-package/skill-contract'
import { membersOrNone, type Untested } from '@quillstead/types/json-object'
import { trimmedText } from '@quillstead/types/untested-values'
import { base64Of } from '../../../artifacts/reading/base64.ts'
import { getLogger } from '../../../shell/diagnostics/logger.ts'
import { requireSameSkill } from './same-records.ts'

/** How a skill wants to be shown in menus. What is absent is taken from its own record. */
export interface SkillPresentation {
  readonly displayName?: string
  readonly shortDescription?: string
  /** With the picture itself in it. */
  readonly iconUrl?: string
}

const MAX_PRESENTATIONS = 256

/** Keeps the loads, not what came of them, so that two menus ask once. What fails is asked for again next time. */
export function createSkillPresentations(
  read: (skillId: string) => Promise<Untested<device.SkillInspectPresentationResponse> | null>,
): (item: RuntimeSkillItem) => Promise<SkillPresentation> {
  const loads = new Map<string, Promise<SkillPresentation>>()

  async function load(item: RuntimeSkillItem): Promise<SkillPresentation> {
    const reply = await read(item.skillId)
    requireSameSkill(validateRuntimeSkillItem(reply?.skill), item)
    return toSkillPresentation(membersOrNone(reply?.presentation))
  }

  return async (item) => {
    const key = `${item.skillId}:${item.skillRef}`
    const loading = loads.get(key) ?? load(item)
    // The least used one is always the first.
    if (!loads.delete(key) && loads.size >= MAX_PRESENTATIONS) loads.delete(loads.keys().next().value!)
    loads.set(key, loading)
    try {
      return await loading
    } catch (error) {
      if (loads.get(key) === loading) loads.delete(key)
      getLogger('RuntimeSkillCatalog').warn('A skill is shown without its own texts', { key, error })
      return {}
    }
  }
}

const ICON_TYPES = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/svg+xml'])
const SHA256 = /^[0-9a-f]{64}$/

function toSkillPresentation({
  displayName,
  shortDescription,
  icon,
}: Untested<device.SkillPresentation>): SkillPresentation {
  const texts = { displayName: trimmedText(displayName), shortDescription: trimmedText(shortDescription) }
  const iconUrl = iconUrlOf(membersOrNone(icon))
  return {
    ...(texts.displayName && { displayName: texts.displayName }),
    ...(texts.shortDescription && { shortDescription: texts.shortDescription }),
    ...(iconUrl && { iconUrl }),
  }
}

function iconUrlOf({ mediaType, sha256, content }: Untested<device.SkillPresentation_Icon>) {
  const type = trimmedText(mediaType).toLowerCase()
  if (!ICON_TYPES.has(type) || !SHA256.test(trimmedText(sha256).toLowerCase())) return undefined
  const bytes = bytesOf(content)
  return bytes.length > 0 && bytes.length <= MAX_ICON_BYTES ? `data:${type};base64,${base64Of(bytes)}` : undefined
}

/** A skill is of use without its picture. */
function bytesOf(content: unknown): Uint8Array {
  try {
    return skillContentBytes(content)
  } catch {
    return new Uint8Array()
  }
}
