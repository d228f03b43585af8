import { lookup } from 'node:dns/promises'
import { isIP } from 'node:net'
import { isPublicAddress } from '@quillstead/desktop-host-storage/public-addresses'
import type { LastingLeave, Leave } from '../../tool-contract/leave.ts'
import { leaveName, siteOf, sitesWithin } from './site-names.ts'

/**
 * Leave to open an address. A "yes" that lasts counts for its whole site, whatever is done there and with which tool.
 * Nobody is looked up for it: even the question for a name would tell that name to strangers.
 */
export function leaveToOpen(address: string): Leave {
  return {
    reach: 'web',
    title: 'Open this page?',
    question: 'openPage',
    description: address,
    effect: `Sends the whole address to ${siteOf(address) ?? 'its site'}`,
    opens: address,
    ...lastingOn(address, ...sitesWithin(address)),
  }
}

/** Leave to hand something that the agent has written to the site of an address, such as a form of it. */
export function leaveToWriteTo(address: string, text: string): Leave {
  const site = siteOf(address)
  return {
    reach: 'web',
    title: 'Type this into the page?',
    question: 'writeToPage',
    description: text,
    effect: `Hands it to ${site ?? 'the page'}`,
    ...lastingOn(address),
  }
}

/** Leave to hand files to the site of an address. Each time they are others, so no "yes" lasts. */
export function leaveToUpload(address: string, files: string[]): Leave {
  const names = files.join(', ')
  const site = siteOf(address) ?? 'the page'
  return {
    reach: 'web',
    title: 'Upload from the workspace?',
    question: 'uploadFiles',
    description: names,
    effect: `Hands ${names} to ${site}`,
    shown: { files, site },
  }
}

/** Sites named within an address count too: many a site leads on to wherever its own address says. */
function lastingOn(address: string, ...further: string[]): { lasting?: LastingLeave } {
  const site = siteOf(address)
  if (site === null) return {}
  const sites = [...new Set([site, ...further])]
  const names = sites.map(leaveName)
  return { lasting: { needs: names.map((name) => [name]), gives: names, told: { for: 'site', names: sites } } }
}

/** Whether a site belongs to this machine or a network around it. What can't be found can't be reached either. */
export async function isLocalSite(address: string): Promise<boolean> {
  const name = URL.parse(address)?.hostname.replace(/^\[|\]$/g, '') ?? ''
  if (isIP(name)) return !isPublicAddress(name)
  const found = await lookup(name, { all: true }).catch(() => [])
  return !found.every((entry) => isPublicAddress(entry.address))
}
