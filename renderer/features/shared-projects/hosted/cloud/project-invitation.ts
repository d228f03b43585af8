import { isCanonicalUuid } from '@quillstead/types/uuid'

/** What somebody needs to join a project, out of a link or a bare code. The secret stays in the page's memory. */
export interface ProjectInvitationAddress {
  readonly invitationId: string
  readonly secret: string
  /** Where the link leads to. A bare code leads nowhere. */
  readonly entryPoint?: string
}

export const INVITATION_HASH_PREFIX = '#project-invitation='

const MAX_ENTRY_LENGTH = 2048
const MAX_ADDRESS_LENGTH = 2300
const CODE = /^([\da-f]{8}-(?:[\da-f]{4}-){3}[\da-f]{12})\.([\w-]{43})$/
const ENTRY_PATH = /^(?:\/[\w-]+)*\/shared-projects$/
const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]']

/** Gives the text back when it is the address of a workbench's shared projects. */
export function sharedProjectsEntryPoint(text: string): string {
  const url = text.length <= MAX_ENTRY_LENGTH ? URL.parse(text) : null
  const isEntry =
    url?.href === text && url.href === url.origin + url.pathname && ENTRY_PATH.test(url.pathname) && isSafe(url)
  if (!isEntry) throw invalid()
  return text
}

/** Takes a link or a bare code. */
export function parseProjectInvitation(text: string): ProjectInvitationAddress {
  if (typeof text !== 'string' || text.length > MAX_ADDRESS_LENGTH) throw invalid()
  const address = text.trim()
  if (CODE.test(address)) return readCode(address)
  const url = URL.parse(address)
  if (url?.href !== address || !url.hash.startsWith(INVITATION_HASH_PREFIX)) throw invalid()
  const code = readCode(url.hash.slice(INVITATION_HASH_PREFIX.length))
  return Object.freeze({ ...code, entryPoint: sharedProjectsEntryPoint(address.slice(0, -url.hash.length)) })
}

/** The link that the owner hands over. */
export function formatProjectInvitation(entryPoint: string, invitationId: string, secret: string): string {
  return `${entryPoint}${INVITATION_HASH_PREFIX}${invitationId}.${secret}`
}

/** Whether the service could have issued it. */
export function isInvitationSecret(text: string): boolean {
  return /^[\w-]{43}$/.test(text)
}

function readCode(code: string): ProjectInvitationAddress {
  const [, invitationId = '', secret = ''] = CODE.exec(code) ?? []
  // The nil UUID is none of an invitation.
  if (!isCanonicalUuid(invitationId)) throw invalid()
  return Object.freeze({ invitationId, secret })
}

/** Only this computer may be reached without encryption. */
function isSafe({ protocol, hostname }: URL): boolean {
  return protocol === 'https:' || (protocol === 'http:' && LOOPBACK_HOSTS.includes(hostname))
}

function invalid(): Error {
  return new Error('The invitation address is invalid')
}
