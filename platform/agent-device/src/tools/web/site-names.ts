import { domainToUnicode } from 'node:url'

/** What is kept for a site that the user has allowed. Whoever owns a name owns it with "www." too. */
export function leaveName(site: string): string {
  return `site:${site.replace(/^www\./, '')}`
}

/** With its port, if that is an unusual one. Null for what no site has. */
export function siteOf(address: string): string | null {
  const url = URL.parse(address)
  return url && /^https?:$/.test(url.protocol) && url.host !== '' ? url.host : null
}

export function isSameSite(one: string, other: string): boolean {
  const [first, second] = [siteOf(one), siteOf(other)]
  return first !== null && second !== null && leaveName(first) === leaveName(second)
}

/** Whether two addresses may have the same owner, who can make as many names before their own as there are letters. */
export function belongTogether(one: string, other: string): boolean {
  const [first, second] = [ownerName(one), ownerName(other)]
  return first !== null && first === second
}

function ownerName(address: string): string | null {
  if (siteOf(address) === null) return null
  const { hostname } = new URL(address)
  if (/^[\d.]+$|^\[/.test(hostname)) return hostname
  return OWN_NAME.exec(hostname)?.[0] ?? hostname
}

/** Some countries sell names below another one, such as "co.uk". */
const OWN_NAME = /[^.]+\.(?:(?:ac|co|com|edu|gob|gov|go|ne|net|or|org)\.\w{2}|[^.]+)$/

/** Whether a text names an address word for word. The protocol and a last slash may be missing. */
export function namesAddress(text: string, address: string): boolean {
  const url = URL.parse(address)
  if (!url || siteOf(address) === null) return false
  const { hostname, href, protocol } = url
  const whole = href.slice(protocol.length + 2)
  const readable = whole.replace(hostname, domainToUnicode(hostname) || hostname)
  const written = readable.replaceAll(FOREIGN_LETTERS, decoded)
  const spellings = [whole, readable, written].map((spelling) => spelling.replace(/\/$/, ''))
  return spellings.some((spelling) => {
    const found = text.matchAll(new RegExp(`${START}(${spelling.replaceAll(SIGNS, String.raw`\$&`)})${END}`, 'gi'))
    // Only in the name of its site capital letters make no difference.
    const path = spelling.replace(/^[^/]*/, '')
    return [...found].some(([, as]) => as!.endsWith(path))
  })
}

/** Any other letter could be written in two ways, and so tell something to the site. */
const FOREIGN_LETTERS = /(?:%[89a-f][\da-f])+/gi
const SIGNS = /[\\^$.*+?()[\]{}|/]/g
const START = String.raw`(?<![\w.@/:-])(?:https?:\/\/)?`
/** What comes next must not go on with the address. */
const END = String.raw`\/?(?![\w/?=&%#+~@$-]|[.,:;!*'()][\w/?=&%#+~@$-])`

/** The other sites that an address names within itself, as those do that lead on to somewhere else. */
export function sitesWithin(address: string): string[] {
  // Browsers take one slash for the other, leave out line breaks and tabs, and need none behind the protocol.
  const text = decoded(decoded(address))
    .replaceAll(/[\t\r\n]/g, '')
    .replaceAll('\\', '/')
    .replace(/^\w+:\/\//, '')
  const found = [...text.matchAll(/(?:https?:\/*|[=?&;,]\/\/+)([^/?#&;\s]+)/gi)].flatMap(
    ([, host]) => siteOf(`http://${host}`) ?? [],
  )
  return [...new Set(found)].filter((site) => !isSameSite(address, `http://${site}`))
}

/**
 * Whether an address holds the site of another one. Some pages repeat what they are asked for, and then a link on them
 * may be the agent's own work.
 */
export function mentionsSite(address: string, other: string): boolean {
  const site = siteOf(other)
  if (site === null || isSameSite(address, other)) return false
  const text = decoded(address).toLowerCase()
  const { hostname } = new URL(other)
  return [site, domainToUnicode(hostname) || site].some((name) => text.includes(name))
}

function decoded(text: string): string {
  return text.replaceAll(/(?:%[\da-f]{2})+/gi, (bytes) => Buffer.from(bytes.replaceAll('%', ''), 'hex').toString())
}
