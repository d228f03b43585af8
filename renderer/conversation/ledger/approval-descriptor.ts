import type { ApprovalDescriptorDocument } from '@quillstead/types/interaction-documents'
import { isJsonObject, type Untested } from '@quillstead/types/json-object'
import { textOrEmpty, trimmedText } from '@quillstead/types/untested-values'
import { decodeMemoryPublicationApproval, decodeUserMemoryApproval, type MemoryApproval } from './memory-approvals.ts'
import { recordOf } from './wire-readers.ts'

/** What the user is asked to allow. */
export interface ApprovalDescriptor {
  title: string
  description: string
  /** Whether a "yes" may count for the whole conversation. */
  sessionReusable: boolean
  tool?: string
  effect?: string
  purpose?: string
  operation?: { tool?: string; detail: string; detailMode: 'code' | 'text'; label?: string }
  memoryScope?: MemoryApproval['memoryScope']
}

export function decodeApprovalDescriptor(text: string): ApprovalDescriptor {
  const descriptor = parseDescriptor(text)
  if (!isJsonObject(descriptor) || !textOrEmpty(descriptor.title)) {
    throw new Error('Agent Runtime Approval descriptor violates the product contract')
  }
  const publication = decodeMemoryPublicationApproval(descriptor)
  if (publication) return { ...publication, sessionReusable: false }
  const memory = decodeUserMemoryApproval(descriptor)
  if (memory) return { ...memory, sessionReusable: false, tool: 'user_memory_remember' }
  return ordinaryApproval(descriptor)
}

function parseDescriptor(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch (error) {
    throw new Error('Agent Runtime Approval descriptor is not valid JSON', { cause: error })
  }
}

function ordinaryApproval(descriptor: Untested<ApprovalDescriptorDocument>): ApprovalDescriptor {
  const { title, description, effect, session_reusable } = descriptor
  const tool = textOrEmpty(descriptor.tool)
  const given = recordOf(descriptor.arguments) ?? {}
  const purpose = tool === 'run_terminal_command' && purposeOf(textOrEmpty(given.description))
  const code = trimmedText(given.command) || (Object.keys(given).length > 0 && JSON.stringify(given, null, 2))
  const detail = code || tool
  return {
    title: textOrEmpty(title),
    description: textOrEmpty(description),
    sessionReusable: session_reusable === true,
    ...(tool && { tool }),
    ...(typeof effect === 'string' && { effect }),
    ...(purpose && { purpose }),
    ...(detail && { operation: { ...(tool && { tool }), detail, detailMode: code ? 'code' : 'text' } }),
  }
}

/** What the model says that a command is for, if it fits into a line. */
function purposeOf(description: string): string {
  return /[\r\n]/.test(description) || Array.from(description).length > 240 ? '' : description.trim()
}
