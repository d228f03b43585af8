/*
 * Puts roles into translated words, and builds the choices for guests from the same words, so that
 * both read alike.
 */
import { translate } from '../../../shell/text/translate.ts'
import type { ProjectMembership } from '../hosted/cloud/collaboration-service-client.ts'

export function roleWord(role: ProjectMembership['role']): string {
  return translate(`sharedProject.${role}`)
}

/** What somebody can be who isn't the owner. */
export function guestRoles(): { value: 'collaborator' | 'viewer'; label: string }[] {
  return (['collaborator', 'viewer'] as const).map((value) => ({ value, label: roleWord(value) }))
}
