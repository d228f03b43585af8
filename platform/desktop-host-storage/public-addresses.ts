import ipaddr from 'ipaddr.js'

/** Whether an address belongs to the open internet, and not to this machine or a network around it. */
export function isPublicAddress(address: string): boolean {
  const written = ipaddr.process(address)
  const isWrapped = written instanceof ipaddr.IPv6 && written.match(ipaddr.IPv6.parseCIDR(WRAPPED))
  const meant = isWrapped ? ipaddr.fromByteArray(written.toByteArray().slice(-4)) : written
  return meant.range() === 'unicast' || (meant instanceof ipaddr.IPv4 && meant.match(ipaddr.IPv4.parseCIDR(LEADS_OUT)))
}

/** Networks without IPv4 reach its addresses behind this. */
const WRAPPED = '64:ff9b::/96'
/** Some VPNs give every name an address of these, and lead out by it. */
const LEADS_OUT = '198.18.0.0/15'
