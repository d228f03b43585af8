/** What a WooCommerce shop needs to be reached. */
export interface ShopCredential {
  readonly url: string
  readonly consumerKey: string
  readonly consumerSecret: string
}

export const CONSUMER_KEY_PREFIX = 'ck_'
export const CONSUMER_SECRET_PREFIX = 'cs_'
/** A prefix with the digits of a key. */
export const CONSUMER_KEY_LENGTH = 43
export const MAX_SHOP_URL = 250

/** The form in which the service takes it, or empty as long as a part can't be right. */
export function packShopCredential({ url, consumerKey, consumerSecret }: ShopCredential): string {
  const address = url.trim().replace(/\/+$/, '')
  const isSound = ADDRESS.test(address) && KEY.test(consumerKey) && SECRET.test(consumerSecret)
  return isSound ? [address, consumerKey, consumerSecret].join('|') : ''
}

const ADDRESS = /^https:\/\/[a-z\d.-]+\.[a-z]{2,63}(?:\/[\w-]+)*$/
const KEY = /^ck_[\da-f]{40}$/
const SECRET = /^cs_[\da-f]{40}$/
