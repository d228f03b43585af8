/**
 * Where the engine sees the application's pages; the shell knows them as `quillstead://app`. A name that no network
 * resolves: should a request slip past the interception, nobody answers it.
 */
export const PAGE_ORIGIN = 'https://app.quillstead.invalid'

/** How the hosts end of whatever the application shows beside its own pages: `quillstead-preview:`. */
export const PREVIEW_HOSTS = '.quillstead-preview.invalid'
