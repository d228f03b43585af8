/**
 * Where the engine sees the application's pages; the shell knows them as `quillstead://app`. A name that can never
 * resolve: should a request slip past the interception, it reaches nobody.
 */
export const PAGE_ORIGIN = 'https://app.quillstead.invalid'
