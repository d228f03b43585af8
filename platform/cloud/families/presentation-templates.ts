/*
 * Answers requests for presentation templates by handing them to the device's `TemplateHome`,
 * which `findHome` looks up anew for each request. The routes in `ROUTES` go through the inner
 * `ask`, which merges the parts of a request into one question and adds account, language and
 * picture address. An import is first taken in by `uploads.receive`, whose callback then calls the
 * same `ask` with the upload. Pictures take a separate path, without a login. Where there is no
 * home, the two lists come back empty and everything else is refused.
 */
import { createReadStream } from 'node:fs'
import multipart from '@fastify/multipart'
import { Type } from '@fastify/type-provider-typebox'
import type {
  TemplateOperation,
  TemplateRecords,
  TemplateRequest,
} from '@quillstead/types/presentation-template-records'
import type { FastifyRequest } from 'fastify'
import { type CloudApp, OPEN } from '../app.ts'
import { loginOf } from '../guard.ts'
import { CLOUD_ORIGIN } from '../origin.ts'
import { languageOf, notAvailableHere, Refusal } from '../reply.ts'
import { createTemplateUploads, MAX_TEMPLATE_BYTES } from './template-uploads.ts'

/** The device that has the templates for presentations. What it won't do fails with a `Refusal`. */
export interface TemplateHome {
  ask<Name extends TemplateOperation>(
    accountId: string,
    operation: Name,
    request: TemplateRequest,
  ): Promise<TemplateRecords[Name]>
  /** Where the picture with this name lies. */
  findPicture(name: string): Promise<string | null>
}

export interface TemplateDependencies {
  findHome: () => TemplateHome | null
  /** Where files lie while they arrive. */
  uploadFolder: string
}

/** Keeps nothing itself, so that pages always see what is so on the device. Elsewhere there is none, nor any template. */
export function servePresentationTemplates(app: CloudApp, { findHome, uploadFolder }: TemplateDependencies): void {
  const uploads = createTemplateUploads(uploadFolder)

  function ask<Name extends TemplateOperation>(
    operation: Name,
    request: FastifyRequest,
    upload?: TemplateRequest['upload'],
  ): Promise<TemplateRecords[Name]> {
    const home = findHome()
    if (!home) throw notAvailableHere()
    const { params, query, body } = request as { [Part in 'params' | 'query' | 'body']: object | undefined }
    // Later spreads win in `asked`: a `template_id` from the path replaces one of the same name in
    // the query or body. With an upload the body stays out, since its parts went through
    // `uploads.receive`.
    return home.ask(loginOf(request).accountId, operation, {
      language: languageOf(request),
      pictureRoot: `${CLOUD_ORIGIN}${PICTURES}/`,
      asked: { ...query, ...(upload ? {} : body), ...params },
      upload,
    })
  }

  // A key splits at its single space: 'GET presentation-template-imports' becomes the method GET
  // and the url /api/v1/presentation-template-imports.
  for (const [route, operation] of Object.entries(ROUTES)) {
    const [method, url] = route.split(' ') as ['GET' | 'POST', string]
    const isList = operation === 'list' || operation === 'imports'
    app.route({
      method,
      url: `/api/v1/${url}`,
      handler: async (request) => (isList && !findHome() ? NOTHING : ask(operation, request)),
    })
  }

  // Other families don't take such bodies.
  app.register(async (scope) => {
    await scope.register(multipart, { limits: { files: 1, fields: 5, fileSize: MAX_TEMPLATE_BYTES } })
    // Fastify runs this hook before it starts to listen, so clearing can't meet an upload that is
    // still arriving.
    scope.addHook('onReady', uploads.clear)
    // `onRequest` comes before the body is read, so without a home no file is taken in just to be
    // refused.
    scope.post('/api/v1/presentation-templates/imports', { onRequest: refuseWithoutHome }, (request) =>
      uploads.receive(request.parts(), (upload) => ask('import', request, upload)),
    )
  })

  async function refuseWithoutHome(): Promise<void> {
    if (!findHome()) throw notAvailableHere()
  }

  // Pictures are asked for without a login. Their names are long enough to be none that anybody guesses.
  app.get(`${PICTURES}/:name`, { ...OPEN, schema: { params: Picture } }, async ({ params: { name } }, reply) => {
    // No home gives undefined and an unknown picture gives null; both end as `not_found`.
    const file = await findHome()?.findPicture(name)
    if (!file) throw new Refusal('not_found')
    // 31536000 seconds are 365 days. As `immutable` spares browsers from asking again, a name has
    // to stand for the same picture for good.
    return reply
      .type('image/png')
      .header('cache-control', 'private, max-age=31536000, immutable')
      .send(createReadStream(file))
  })
}

const PICTURES = '/api/v1/presentation-template-pictures'
/**
 * Exactly 32 lowercase hex digits, so neither a slash nor a dot reaches `findPicture`.
 */
const Picture = Type.Object({ name: Type.String({ pattern: '^[0-9a-f]{32}$' }) })
const NOTHING = { items: [], next_cursor: null }

const ROUTES: Record<string, TemplateOperation> = {
  'GET presentation-templates': 'list',
  'GET presentation-templates/:template_id/preview': 'preview',
  'GET presentation-templates/:template_id/versions/:version': 'inspect',
  'GET presentation-templates/:template_id/versions/:version/display': 'inspect',
  'POST presentation-templates/compilation/retry': 'retryCompilation',
  'POST presentation-templates/upgrades': 'upgrade',
  'GET presentation-template-imports': 'imports',
  'GET presentation-template-imports/:job_id': 'importStatus',
  'POST presentation-template-imports/:job_id/cancel': 'cancelImport',
  'POST presentation-template-imports/:job_id/retry': 'retryImport',
}
