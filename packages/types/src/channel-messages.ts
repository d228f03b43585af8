import { isJsonObject } from './json-object.ts'
import { parseJson } from './untested-values.ts'

/** What a message from a messenger is kept as: JSON, see `ChannelIngress`. */
export function channelMediaType(platform: string): string {
  return `application/vnd.quillstead.channel.${platform}-ingress+json`
}

export interface ChannelIngress {
  text: string
  /** The platform's id, by which pages know its logo. */
  provider: string
  /** Who has written it, by the name that they have there. */
  sender: string
  /** Others read it too. */
  inGroup?: boolean
}

export function isChannelMediaType(mediaType: string): boolean {
  return CHANNEL_MEDIA_TYPE.test(mediaType.toLowerCase())
}

/** A message that somebody has written in a messenger. Any other text gives nothing, and stands for itself. */
export function decodeChannelIngressText(
  mediaType: string,
  text: string,
): { text: string; channelProvider: string; channelSender?: string } | undefined {
  const channel = CHANNEL_MEDIA_TYPE.exec(mediaType.toLowerCase())?.[1]
  const message = channel === undefined ? undefined : parseJson(text)
  if (!isJsonObject(message) || typeof message.text !== 'string' || message.text.trim() === '') return undefined
  const provider = typeof message.provider === 'string' ? message.provider : ''
  const sender = typeof message.sender === 'string' ? message.sender.replace(/\s+/g, ' ').trim() : ''
  return {
    text: message.text,
    channelProvider: provider.trim() ? provider : `channel.${channel}`,
    ...(sender && { channelSender: sender }),
  }
}

const CHANNEL_MEDIA_TYPE = /^application\/vnd\.(?:quillstead|tavel)\.channel\.([a-z0-9._-]+)-ingress\+json$/

/**
 * Whoever writes for the first time is told this code, and the user sees the same one beside their name. It tells people
 * apart and is no secret: a hash (FNV-1a) of who they are.
 */
export function channelPairingCode(accountId: string, externalSenderRef: string): string {
  let hash = 2166136261
  for (const byte of new TextEncoder().encode(`${accountId}:${externalSenderRef}`)) {
    hash = Math.imul(hash ^ byte, 16777619)
  }
  const digits = (hash >>> 0).toString(16).toUpperCase().padStart(8, '0')
  return `${digits.slice(0, 4)}-${digits.slice(4)}`
}
