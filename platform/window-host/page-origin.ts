/**
 * Where the engine sees the application's pages; the shell knows them as `quillstead://app`. A name that no network
 * resolves: should a request slip past the interception, nobody answers it.
 */
export const PAGE_ORIGIN = 'https://app.quillstead.invalid'

/**
 * Where the first window waits for its page. Of the same site, so that the engine keeps its process for that page, but
 * another origin: should a proxy answer in our place, its document gets at nothing that our pages have stored.
 */
export const WAITING_ORIGIN = 'https://quillstead.invalid'
