/** Which services a build of the product talks to. These variables are read here and nowhere else. */
import { DEFAULT_AVATAR_SERVICE_DOMAIN } from '@quillstead/avatar-references/avatar-references'
import { CLOUD_ORIGIN } from '@quillstead/cloud/origin'

export interface BuildSettings {
  /** Origin of the product's cloud API, without a trailing slash. */
  apiOrigin: string
  /** Where this computer's own cloud service runs already; null lets the shell start one. */
  localCloudPort: number | null
  /** Where an unpackaged start loads its page from; null shows the built page. */
  developmentServerUrl: string | null
  /** Domain of the public avatar web service whose URLs earlier releases stored. */
  avatarServiceDomain: string
  /** Public domain of the object storage that offers update packages; bucket and region stand before it. */
  objectStorageDomain: string
}

/** The page server's address for whoever starts it. */
export const DEFAULT_DEVELOPMENT_SERVER_URL = 'http://localhost:5183'

// Reserved names: until a build names its services, nothing is sent to a stranger's host.
const DEFAULT_OBJECT_STORAGE_DOMAIN = 'object-storage.example'

export function readBuildSettings(env: NodeJS.ProcessEnv = process.env): Readonly<BuildSettings> {
  return Object.freeze({
    apiOrigin: webUrl(env, 'QUILLSTEAD_API_ORIGIN')?.origin ?? CLOUD_ORIGIN,
    localCloudPort: port(env, 'QUILLSTEAD_LOCAL_CLOUD'),
    developmentServerUrl: webUrl(env, 'QUILLSTEAD_DEV_SERVER_URL')?.href ?? null,
    avatarServiceDomain: domain(env, 'QUILLSTEAD_AVATAR_SERVICE_DOMAIN') || DEFAULT_AVATAR_SERVICE_DOMAIN,
    objectStorageDomain: domain(env, 'QUILLSTEAD_OBJECT_STORAGE_DOMAIN') || DEFAULT_OBJECT_STORAGE_DOMAIN,
  })
}

function webUrl(env: NodeJS.ProcessEnv, name: string): URL | null {
  const value = env[name]?.trim()
  if (!value) return null
  const url = URL.parse(value)
  if (url?.protocol !== 'https:' && url?.protocol !== 'http:') throw new Error(`${name} is not a web address: ${value}`)
  return url
}

function port(env: NodeJS.ProcessEnv, name: string): number | null {
  const value = env[name]?.trim()
  if (!value) return null
  const number = Number(value)
  if (!Number.isInteger(number) || number < 1 || number > 65_535) throw new Error(`${name} is not a port: ${value}`)
  return number
}

function domain(env: NodeJS.ProcessEnv, name: string): string {
  return (env[name] ?? '').trim().toLowerCase()
}
