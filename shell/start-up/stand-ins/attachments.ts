/*
 * Answers for attachments without keeping any. Storing, fetching and clearing refuse, while
 * listing gives an empty set, the pickers report a cancel and protocol requests get a 404. Code
 * that only looks can therefore go on, and code that needs a stored file is refused.
 */
import path from 'node:path'
import { unavailable } from '@quillstead/native-device-host/errors'
import type { SchemeRequest } from '../../host/desktop-host.ts'
import type { CommandRegistration } from '../../registry/command-registry.ts'
import { registerUnavailableCommands } from './unavailable-commands.ts'

const CAPABILITY = 'Storing attachments'

export const storeLocalAttachment = unavailable(CAPABILITY)
export const storeLocalAttachmentFromPath = unavailable(CAPABILITY)
export const getLocalAttachment = unavailable(CAPABILITY)
export const clearLocalAttachments = unavailable(CAPABILITY)

export function getLocalAttachmentRoot(userDataRoot: string): string {
  // Only joins the path; the folder is neither created nor checked.
  return path.join(userDataRoot, 'attachments')
}

export async function listLocalAttachments(userDataRoot: string): Promise<object> {
  return { items: [], rootPath: getLocalAttachmentRoot(userDataRoot) }
}

export async function pickLocalAttachmentFiles(): Promise<{ canceled: boolean; filePaths: string[] }> {
  // Looks like a dialog the user closed, so no caller needs a separate case for a missing picker.
  return { canceled: true, filePaths: [] }
}

export async function pickLocalSkillArchiveFile(): Promise<{ canceled: boolean; filePath: string }> {
  return { canceled: true, filePath: '' }
}

export async function handleLocalAttachmentProtocolRequest(
  _userDataRoot: string,
  _request: SchemeRequest,
): Promise<Response> {
  return new Response('No such attachment', { status: 404 })
}

export function registerLocalAttachmentCommands(registry: CommandRegistration): void {
  registerUnavailableCommands(registry, 'local-attachments', CAPABILITY)
}
