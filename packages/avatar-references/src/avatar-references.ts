/** The public service whose addresses earlier releases have stored. */
export const DEFAULT_AVATAR_SERVICE_DOMAIN = 'avatars.example'

/** Stored avatars name these styles and seeds exactly as they are written here. */
export const QUILLSTEAD_SYSTEM_AVATAR_SEEDS = Object.freeze({
  pixel: ['Operator', 'Builder', 'Analyst', 'Researcher', 'Designer', 'Writer'],
  robot: ['Companion', 'Quillstead', 'Gateway', 'Builder', 'Operator', 'Research'],
  bot: ['Atlas', 'Nova', 'Vector', 'Pulse', 'Orbit', 'Signal'],
  adventurer: ['Navigator', 'Creator', 'Nova', 'Kai', 'Mika', 'Yuki'],
  portrait: ['Emma', 'Leo', 'Mia', 'Noah', 'Ava', 'Owen'],
  notion: ['Planner', 'Writer', 'Designer', 'Engineer', 'Analyst', 'Operator'],
  initials: ['QZ', 'AI', 'OP', 'DEV', 'PM', 'QA'],
  shapes: ['Aurora', 'Prism', 'Comet', 'Bloom', 'Field', 'Wave'],
} as const)

export type SystemAvatarStyle = keyof typeof QUILLSTEAD_SYSTEM_AVATAR_SEEDS
/** "agent" draws the agents' own avatars and everything that can't be read. */
export type AvatarStyle = SystemAvatarStyle | 'agent'

export const QUILLSTEAD_SYSTEM_AVATAR_PRESETS: readonly string[] = Object.freeze(
  Object.entries(QUILLSTEAD_SYSTEM_AVATAR_SEEDS).flatMap(([style, seeds]) =>
    seeds.map((seed) => systemAvatarUri(style as SystemAvatarStyle, seed)),
  ),
)

export const QUILLSTEAD_DEFAULT_AGENT_PROFILE_AVATAR = systemAvatarUri('bot', 'Quillstead')

/** What the generator calls the styles. */
export const GENERATOR_STYLES = Object.freeze({
  pixel: 'pixel-art',
  robot: 'bottts',
  bot: 'bottts-neutral',
  adventurer: 'adventurer',
  portrait: 'lorelei',
  notion: 'notionists',
  initials: 'initials',
  shapes: 'shapes',
  agent: 'avataaars',
} as const satisfies Record<AvatarStyle, string>)

export interface AvatarReference {
  style: AvatarStyle
  seed: string
}

/** What an avatar URL names, or null when it names nothing that can be drawn. */
export function parseAvatarUrl(value: string): AvatarReference | null {
  const url = URL.parse(value)
  if (url?.protocol !== 'quillstead-avatar:') return null
  const [first = '', second = ''] = url.pathname.split('/').filter(Boolean)
  if (url.hostname === 'agent') return { style: 'agent', seed: decodeAvatarSegment(first).trim() || 'agent' }
  if (url.hostname !== 'system' || !isSystemAvatarStyle(first)) return null
  return { style: first, seed: canonicalQuillsteadSystemAvatarSeed(first, decodeAvatarSegment(second)) }
}

/** The seed as the presets write it, whatever its letter case; retired product names give the current one. */
export function canonicalQuillsteadSystemAvatarSeed(style: string, seed: string): string {
  const [styleName, seedName] = [style.trim(), seed.trim()]
  return SEED_ALIASES.get(styleName)?.get(seedName.toLowerCase()) ?? (seedName || styleName)
}

/**
 * The current form of a stored avatar. Earlier releases wrote other schemes, URLs of the avatar web service at
 * `serviceDomain`, and short tokens like "bot:Nova". What is none of these stays as it is.
 */
export function normalizeQuillsteadAvatarStorageValue(
  value: string | null | undefined,
  serviceDomain: string = DEFAULT_AVATAR_SERVICE_DOMAIN,
): string {
  const text = (value ?? '').trim().replace(/^(?:tavel|tolven)-avatar:(?=\/\/)/, 'quillstead-avatar:')
  const avatar = text.startsWith('quillstead-avatar://')
    ? parseAvatarUrl(text)
    : (parseServiceUrl(text, serviceDomain) ?? parseToken(text))
  return avatar ? avatarUrl(avatar) : text
}

/** Whether an image element can show the stored avatar. */
export function isRenderableAvatarStorageValue(
  value: string | null | undefined,
  serviceDomain: string = DEFAULT_AVATAR_SERVICE_DOMAIN,
): boolean {
  return /^(?:https?:\/\/|data:image\/|blob:|file:\/\/|quillstead-attachment:\/\/|quillstead-avatar:\/\/)/.test(
    normalizeQuillsteadAvatarStorageValue(value, serviceDomain),
  )
}

/**
 * What an image element in a page can load of a stored avatar, or nothing. Pages can't load files: whoever has only the
 * path of one shows initials.
 */
export function avatarImageSource(value: string | null | undefined): string {
  const source = normalizeQuillsteadAvatarStorageValue(value)
  return /^(https?:\/\/|data:image\/|blob:|quillstead-attachment:\/\/|quillstead-avatar:\/\/)/i.test(source)
    ? source
    : ''
}

/** The one form of an address of a drawn avatar; empty for anything else. */
export function canonicalizeAvatarUri(value: string): string {
  const avatar = parseAvatarUrl(value)
  return avatar ? avatarUrl(avatar) : ''
}

export function agentAvatarUri(id: string): string {
  return avatarUrl({ style: 'agent', seed: id || 'agent' })
}

export function subagentAvatarUri(seed: string): string {
  return systemAvatarUri('robot', seed || 'subagent')
}

/** https://api.SERVICE/VERSION/GENERATOR-STYLE/svg?seed=SEED */
function parseServiceUrl(text: string, serviceDomain: string): AvatarReference | null {
  const url = URL.parse(text)
  const domain = serviceDomain.toLowerCase()
  const host = url?.hostname.toLowerCase()
  if (!url || (host !== domain && !host?.endsWith(`.${domain}`))) return null
  const [, , generatorStyle = '', format] = url.pathname.split('/')
  if (format !== 'svg') return null
  return reference(STYLES_BY_GENERATOR.get(generatorStyle) ?? 'agent', url.searchParams.get('seed') || generatorStyle)
}

function parseToken(text: string): AvatarReference | null {
  const [, name = '', seed = ''] = /^([a-z][\w-]*):(.*)$/is.exec(text) ?? []
  const style = STYLES_BY_TOKEN.get(name.toLowerCase())
  return style && seed.trim() && !text.includes('://') ? reference(style, seed) : null
}

function reference(style: AvatarStyle, seed: string): AvatarReference {
  return { style, seed: style === 'agent' ? seed : canonicalQuillsteadSystemAvatarSeed(style, seed) }
}

function avatarUrl({ style, seed }: AvatarReference): string {
  return style === 'agent' ? `quillstead-avatar://agent/${urlSegment(seed)}` : systemAvatarUri(style, seed)
}

export function systemAvatarUri(style: SystemAvatarStyle, seed: string): string {
  return `quillstead-avatar://system/${style}/${urlSegment(seed)}`
}

function urlSegment(seed: string): string {
  return encodeURIComponent(seed.trim().toWellFormed() || 'avatar')
}

function isSystemAvatarStyle(style: string): style is SystemAvatarStyle {
  return Object.hasOwn(QUILLSTEAD_SYSTEM_AVATAR_SEEDS, style)
}

function decodeAvatarSegment(value: string): string {
  try {
    return decodeURIComponent(value)
  } catch {
    return value
  }
}

/** Of each style the seeds as they are written, by their lower-case form. */
const SEED_ALIASES = new Map(
  Object.entries(QUILLSTEAD_SYSTEM_AVATAR_SEEDS).map(([style, seeds]): [string, Map<string, string>] => [
    style,
    new Map(seeds.map((seed) => [seed.toLowerCase(), seed])),
  ]),
)
SEED_ALIASES.get('robot')?.set('runtime', 'Runtime').set('tavel', 'Quillstead').set('tolven', 'Quillstead')
SEED_ALIASES.get('bot')?.set('quillstead', 'Quillstead').set('renquo', 'Quillstead')

const STYLES_BY_GENERATOR = new Map(
  Object.entries(GENERATOR_STYLES).map(([style, generator]) => [generator as string, style as AvatarStyle]),
)
const STYLES_BY_TOKEN = new Map([
  ...STYLES_BY_GENERATOR,
  ...Object.keys(GENERATOR_STYLES).map((style): [string, AvatarStyle] => [style, style as AvatarStyle]),
])
