/*
 * Serves shared copies to people who have nothing but a link. A request's slug is resolved to a
 * share, then to the copy and its contents, whose kind decides the answer: notes are drawn in
 * another thread and put into a page, presentations become a page of pictures that are fetched one
 * by one, and other files go out as they are under a sandbox. Whatever goes wrong ends in one
 * error handler, which shows a refusal just like an unknown address, so that a stranger can't tell
 * the two apart.
 */
import { Readable } from 'node:stream'
import { Type } from '@fastify/type-provider-typebox'
import { decodeFile } from '@quillstead/types/decode-file'
import { siteContentType } from '@quillstead/types/site-rules'
import type { FastifyError, FastifyReply, FastifyRequest } from 'fastify'
import { createApp, type CloudApp } from '../app.ts'
import type { SharedContent } from '../publications/bundle.ts'
import { createCopies, type Copy } from '../publications/copies.ts'
import { createShares } from '../publications/shares.ts'
import { encodeFileName, languageOf, Refusal } from '../reply.ts'
import type { Store } from '../store.ts'
import { createNoteDrawings, type NoteDrawings } from './note-drawings.ts'
import { createSharedPages, PAGE_POLICY } from './pages.ts'

/**
 * `now` has to be the clock by which shares are made to end, and `drawings` is closed along with
 * the reader, even when it was handed in.
 */
export interface ReaderOptions {
  store: Store
  now?(): number
  log: Pick<Console, 'error'>
  drawings?: NoteDrawings
}

/**
 * What anybody in the world may ask for: a shared copy, by its link, and nothing else. It is an application of its own,
 * so that whoever lets the world in opens no way to the service.
 */
export function createReader({ store, now = Date.now, log, drawings = createNoteDrawings() }: ReaderOptions): CloudApp {
  const copies = createCopies(store, now)
  const shares = createShares(store, now)
  const pages = createSharedPages()
  const app = createApp()
  app.addHook('onClose', drawings.close)

  // Runs for notices and errors as well as for copies. Since nothing may be stored, a link that
  // has ended isn't answered from a cache.
  app.addHook('onSend', async (_request, reply) => {
    reply.headers({
      'cache-control': 'no-store',
      'referrer-policy': 'no-referrer',
      'x-content-type-options': 'nosniff',
      'x-robots-tag': 'noindex',
    })
  })

  const sendPage = (reply: FastifyReply, page: string) =>
    reply.type('text/html; charset=utf-8').header('content-security-policy', PAGE_POLICY).send(page)
  const sayItIsOver = (request: FastifyRequest, reply: FastifyReply) =>
    sendPage(reply.code(404), pages.over(languageOf(request)))
  app.setNotFoundHandler(sayItIsOver)
  app.setErrorHandler<Refusal | FastifyError>((error, request, reply) => {
    // A page such as "x" fails the schema with status 400, which lands here too and becomes the
    // 404 of an ended link.
    const isNoLink = error instanceof Refusal || (error.statusCode && error.statusCode < 500)
    if (isNoLink) return sayItIsOver(request, reply)
    // The reason goes to the log only, as it may quote what is in the copy.
    log.error('[cloud] a shared copy cannot be shown', error)
    return sendPage(reply.code(500), pages.failed(languageOf(request)))
  })

  // Both steps run again for each request, so a share that has ended in the meantime is noticed. A
  // copy without contents gives an empty list, which the routes refuse.
  function open(slug: string): { copy: Copy; contents: SharedContent[] } {
    const { accountId, copyId } = shares.open(slug)
    const copy = copies.find(accountId, copyId)
    return { copy, contents: copy.contents ?? [] }
  }

  // Reads the content piece by piece instead of holding it whole. The length is known from the
  // copy and is set by hand, since a stream doesn't tell its own.
  function stream(reply: FastifyReply, copy: Copy, content: SharedContent) {
    return reply.header('content-length', content.length).send(Readable.from(copies.read(copy, content)))
  }

  // `readMarkdown` is a function because a copy that was drawn before needn't be read again. If
  // drawing took too much, it is called once more here and the note is shown as plain text.
  async function sendNote(reply: FastifyReply, { id, title }: Copy, readMarkdown: () => string) {
    const html = await drawings.draw(id, readMarkdown)
    return sendPage(reply, html === null ? pages.text(title, readMarkdown()) : pages.note(title, html))
  }

  app.get('/:slug', { schema: BY_LINK }, async ({ params: { slug } }, reply) => {
    const { copy, contents } = open(slug)
    const [first, ...others] = contents
    if (!first) throw new Refusal('share_over')
    const bytesOf = (content: SharedContent) => Buffer.concat([...copies.read(copy, content)])
    const textOf = (content: SharedContent) => bytesOf(content).toString()
    const type = plainType(first)
    if (copy.artifactId !== null) {
      // The first content of a presentation is never sent. A single piece that isn't a picture
      // makes it a note in blocks instead.
      const isDeck = others.length > 0 && others.every((content) => plainType(content) === 'image/png')
      if (isDeck) return sendPage(reply, pages.pictures(copy.title, addressesOf(slug, others)))
      if (others.length > 0) return sendNote(reply, copy, () => others.map(textOf).join('\n\n'))
      return sendNote(reply, copy, () => (type.includes('json') ? textOfNote(textOf(first)) : textOf(first)))
    }
    // Longer Markdown isn't drawn but goes on below, where it is sent as plain text.
    if (type === 'text/markdown' && first.length <= MAX_NOTE) {
      return sendNote(reply, copy, () => decodeFile(bytesOf(first)).replace(/^\ufeff/, ''))
    }

    reply.type(type === 'text/plain' || type === 'text/markdown' ? 'text/plain; charset=utf-8' : first.mediaType)
    reply.header('content-security-policy', FOREIGN_POLICY)
    if (first.length <= MAX_DECODED) {
      // Older programs write in other encodings, which pages may name themselves.
      if (type === 'text/plain' || type === 'text/markdown') return reply.send(decodeFile(bytesOf(first)))
      if (type === 'text/html') reply.type(siteContentType(copy.title, type, bytesOf(first)))
    }
    // Text that was decoded has been sent by now, and being shown, it needs no such header.
    if (!isShown(type))
      reply.header('content-disposition', `attachment; filename*=UTF-8''${encodeFileName(copy.title)}`)
    return stream(reply, copy, first)
  })

  app.get('/:slug/:page', { schema: ONE_PAGE }, async ({ params: { slug, page } }, reply) => {
    const { copy, contents } = open(slug)
    // `page` indexes the contents directly: 1 is the first picture, as 0 is what the schema keeps
    // out. A file that isn't an artifact has no pages.
    const picture = copy.artifactId === null ? undefined : contents[page]
    if (!picture || plainType(picture) !== 'image/png') throw new Refusal('share_over')
    return stream(reply.type('image/png'), copy, picture)
  })
  return app
}

/** What is longer is sent as it is, piece by piece. */
const MAX_DECODED = 8 * 1024 * 1024

/** With the pictures that it brings along. */
const MAX_NOTE = 32 * 1024 * 1024

const BY_LINK = { params: Type.Object({ slug: Type.String() }) }
/**
 * The minimum of 1 keeps the first content of an artifact out of reach.
 */
const ONE_PAGE = { params: Type.Object({ slug: Type.String(), page: Type.Integer({ minimum: 1 }) }) }

/** What somebody has shared may run, but as nobody: it shares nothing with other links, such as what pages store. */
const FOREIGN_POLICY = 'sandbox allow-scripts'

/** By browsers; all else is saved. */
function isShown(type: string): boolean {
  return type.startsWith('image/') || ['text/html', 'text/plain', 'text/markdown', 'application/pdf'].includes(type)
}

/**
 * Drops parameters and case, so "Text/Markdown;charset=utf-8" becomes "text/markdown" and can be
 * compared.
 */
function plainType({ mediaType }: SharedContent): string {
  return mediaType.split(';', 1)[0]!.trim().toLowerCase()
}

/**
 * A document without a text in `content` is an empty note, while one that isn't JSON throws and
 * ends as a 500.
 */
function textOfNote(document: string): string {
  const { content } = JSON.parse(document) as { content?: unknown }
  return typeof content === 'string' ? content : ''
}

/**
 * `pages` must be the contents without their first, in order: the picture at index 0 gets /slug/1,
 * which the other route looks up as contents[1].
 */
function addressesOf(slug: string, pages: SharedContent[]): string[] {
  return pages.map((_page, index) => `/${slug}/${index + 1}`)
}
