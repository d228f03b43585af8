import type { EngineUrls } from './engine-urls.ts'

/**
 * Adds to every source of a content security policy that names one of the shell's schemes the origins that the engine
 * knows it by. The source itself stays, since images are asked for under their canonical addresses; except for frames,
 * where the engine would offer to open such an address with another program.
 */
export function translatePolicy(policy: string, { toEngineUrl }: Pick<EngineUrls, 'toEngineUrl'>): string {
  return policy.replace(SOURCE, (source, start: number) => {
    const address = (source.endsWith(':') ? `${source}//*` : source).replace('*', ANY_HOST)
    const engineAddress = toEngineUrl(address)
    if (engineAddress === address) return source
    const engineSource = engineAddress.replace(ANY_HOST, '*').replace(/\/$/, '')
    return FRAMES_BEFORE.test(policy.slice(0, start)) ? engineSource : `${source} ${engineSource}`
  })
}

/** The same for the policies that an HTML document declares itself. */
export function translateDocumentPolicy(html: string, urls: Pick<EngineUrls, 'toEngineUrl'>): string {
  return html.replace(POLICY_ELEMENT, (element) => translatePolicy(element, urls))
}

const SOURCE = /(?<=[\s"'])[a-z][a-z\d+.-]*:(?:\/\/[^\s;,"']+)?(?=[\s;,"']|$)/gi
const FRAMES_BEFORE = /\b(?:frame|child)-src\b[^;]*$/i
const POLICY_ELEMENT = /<meta\b[^>]*http-equiv\s*=\s*["']?content-security-policy\b[^>]*>/gi
/** Stands in for the asterisk, which no address may hold. */
const ANY_HOST = 'any-host'
