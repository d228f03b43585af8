/*
 * Settles the address of the update feed and returns it without slashes at its end. A manifest
 * address is otherwise taken as it is, while a storage origin gets a path with channel and
 * platform. The build and the installed application share the environment part: one writes its
 * result into the manifest, the other looks there first. A missing or malformed manifest counts as
 * empty.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { readBuildSettings } from '../environment/build-settings.ts'

/**
 * Where this build looks for updates: the address in the application's manifest, else one in the object storage that
 * the environment names. Empty when neither does.
 */
export function resolveUpdateFeedUrl(applicationRoot: string, env: NodeJS.ProcessEnv): string {
  const manifest = readManifest(applicationRoot)
  return feedUrlIn(manifest) || feedUrlIn(manifest.quillsteadBuild) || feedUrlFromEnvironment(env)
}

/** What a build writes into the manifest, so that the installed application needs no environment. */
export function desktopUpdateBuildMetadata(env: NodeJS.ProcessEnv): {
  quillsteadBuild: { desktopUpdateBaseUrl: string }
} {
  return { quillsteadBuild: { desktopUpdateBaseUrl: feedUrlFromEnvironment(env) } }
}

const STORAGE_PROVIDERS = ['tencent', 'tencent_cos', 'cos']
/**
 * Letters, digits, dots and hyphens between two alphanumeric ends, so `north/../evil` can't reach
 * the host part.
 */
const HOST_LABELS = /^[a-z0-9][a-z0-9.-]*[a-z0-9]$/

function readManifest(applicationRoot: string): Record<string, unknown> {
  try {
    return record(JSON.parse(readFileSync(join(applicationRoot, 'package.json'), 'utf8')))
  } catch {
    return {}
  }
}

function feedUrlIn(source: unknown): string {
  const { desktopUpdateBaseUrl, desktop_update_base_url: legacyName } = record(source)
  // A value of the wrong type counts as empty, so the second name still gets its turn.
  return plainUrl(desktopUpdateBaseUrl) || plainUrl(legacyName)
}

function feedUrlFromEnvironment(env: NodeJS.ProcessEnv): string {
  const origin =
    plainUrl(env.DESKTOP_RELEASE_STORAGE_PUBLIC_BASE_URL) ||
    plainUrl(env.OBJECT_STORAGE_PUBLIC_BASE_URL) ||
    bucketOrigin(env)
  if (!origin) return ''
  const channel = pathSegment(env.QUILLSTEAD_DESKTOP_UPDATE_CHANNEL) || 'stable'
  const platform = pathSegment(env.QUILLSTEAD_DESKTOP_UPDATE_PLATFORM) || 'mac'
  return `${origin}/desktop-updates/${channel}/${platform}`
}

function bucketOrigin(env: NodeJS.ProcessEnv): string {
  // A release setting beats the general one, each by itself: the bucket may come from one and the
  // region from the other. Blank text counts as unset.
  const setting = (name: string) =>
    (env[`DESKTOP_RELEASE_STORAGE_${name}`]?.trim() || env[`OBJECT_STORAGE_${name}`]?.trim() || '').toLowerCase()
  const bucket = setting('BUCKET')
  const region = setting('REGION')
  if (!STORAGE_PROVIDERS.includes(setting('PROVIDER')) || !HOST_LABELS.test(bucket) || !HOST_LABELS.test(region)) {
    return ''
  }
  return `https://${bucket}.${region}.${readBuildSettings(env).objectStorageDomain}`
}

function plainUrl(value: unknown): string {
  return typeof value === 'string' ? value.trim().replace(/\/+$/, '') : ''
}

/**
 * ` my beta! ` turns into `my-beta-` and then `my-beta`; `/` ends up empty, and the caller's
 * default applies.
 */
function pathSegment(value = ''): string {
  return value
    .trim()
    .replace(/[^\w.-]+/g, '-')
    .replace(/^-+|-+$/g, '')
}

function record(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null ? { ...value } : {}
}
