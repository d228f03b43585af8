/**
 * The engine grants web privileges to http and https alone, so every host of the shell's schemes stands for an https
 * origin, each scheme being a site of its own: `quillstead-preview://local/a.html` is
 * `https://local.quillstead-preview.invalid/a.html`. What comes from one of them runs in another process than the
 * application, and no name below `.invalid` ever resolves. Used by the shell and inside pages.
 */
export interface EngineUrls {
  /** Addresses of other schemes come back as they are. */
  toEngineUrl(url: string): string
  toCanonicalUrl(url: string): string
}

export function createEngineUrls(schemes: { has(scheme: string): boolean }): EngineUrls {
  function toEngineUrl(url: string): string {
    const parts = CANONICAL_URL.exec(url)
    const scheme = parts?.[1]!.toLowerCase()
    if (!scheme || !schemes.has(scheme)) return url
    const host = parts![2]!.replace(/^.*@|:\d*$/g, '')
    return URL.parse(`https://${host}.${scheme}.invalid${parts![3]}`)?.href ?? url
  }

  return {
    toEngineUrl,
    toCanonicalUrl(url) {
      const parts = ENGINE_URL.exec(toEngineUrl(url))
      return parts && schemes.has(parts[2]!) ? `${parts[2]}://${parts[1]}${parts[3]}` : url
    },
  }
}

/** As web addresses are read: any number of slashes, either way round, stands before the host. */
const CANONICAL_URL = /^\s*([a-z][a-z\d+.-]*):[/\\]+([^/\\?#]+)(.*)$/is
const ENGINE_URL = /^https:\/\/([^/?#]+)\.([a-z\d+-]+)\.invalid(?=[/?#]|$)(.*)$/s
