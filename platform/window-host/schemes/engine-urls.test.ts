import { describe, expect, it } from 'vitest'
import { PAGE_ORIGIN } from '../page-origin.ts'
import { translateDocumentPolicy, translatePolicy } from './content-policy.ts'
import { createEngineUrls } from './engine-urls.ts'

const urls = createEngineUrls(new Set(['quillstead', 'quillstead-attachment', 'quillstead-preview', 'tavel']))
const attachment = 'ab'.repeat(32)

describe('addresses of the engine', () => {
  it.each([
    ['quillstead://app/', `${PAGE_ORIGIN}/`],
    ['quillstead://app/chats/1?tab=files#end', `${PAGE_ORIGIN}/chats/1?tab=files#end`],
    ['quillstead-preview://local/6f/%E4%B8%AD%20a.md', 'https://local.quillstead-preview.invalid/6f/%E4%B8%AD%20a.md'],
    [`quillstead-attachment://${attachment}/`, `https://${attachment}.quillstead-attachment.invalid/`],
    ['tavel://app/', 'https://app.tavel.invalid/'],
  ])('%s and back', (canonical, engine) => {
    expect(urls.toEngineUrl(canonical)).toBe(engine)
    expect(urls.toCanonicalUrl(engine)).toBe(canonical)
  })

  it.each([
    ['no path', 'quillstead-attachment://0123', 'quillstead-attachment://0123/'],
    ['capitals', 'Quillstead-Preview://LOCAL/A', 'quillstead-preview://local/A'],
    ['dot segments', 'quillstead://app/a/../b', 'quillstead://app/b'],
    ['a host behind three slashes', 'quillstead-attachment:///0123', 'quillstead-attachment://0123/'],
    ['a user name that looks like the application', 'quillstead-preview://app@local/', 'quillstead-preview://local/'],
    ['a port', 'quillstead://app:443/', 'quillstead://app/'],
  ])('reads %s like a web address', (_, written, canonical) => {
    expect(urls.toCanonicalUrl(urls.toEngineUrl(written))).toBe(canonical)
    expect(urls.toCanonicalUrl(written)).toBe(canonical)
  })

  it.each([
    'https://example.com/',
    'https://example.com/x.quillstead.invalid/',
    'https://quillstead.invalid.example.com/',
    'https://local.unknown.invalid/',
    'mailto:somebody@example.com',
    'quillstead-avatar://system/bot/Nova',
    'quillstead:',
    'blob:https://example.com/1',
    'chats/1',
    '',
  ])('leaves %j alone', (url) => {
    expect(urls.toEngineUrl(url)).toBe(url)
    expect(urls.toCanonicalUrl(url)).toBe(url)
  })
})

describe('content security policies', () => {
  it('admit the engine’s addresses beside the canonical ones', () => {
    const policy =
      "default-src 'self'; img-src 'self' data: https: quillstead-preview:; " +
      'frame-src quillstead-preview: tavel://app; connect-src tavel://app'
    const translated =
      "default-src 'self'; img-src 'self' data: https: quillstead-preview: https://*.quillstead-preview.invalid; " +
      'frame-src https://*.quillstead-preview.invalid https://app.tavel.invalid; ' +
      'connect-src tavel://app https://app.tavel.invalid'
    expect(translatePolicy(policy, urls)).toBe(translated)

    const document = (text: string) =>
      `<meta charset="utf-8"><META content="${text}" http-equiv="Content-Security-Policy"><a href="tavel://app">`
    expect(translateDocumentPolicy(document(policy), urls)).toBe(document(translated))
  })
})
