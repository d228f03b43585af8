import { TypeBoxValidatorCompiler, type TypeBoxTypeProvider } from '@fastify/type-provider-typebox'
import fastify, { type RouteShorthandOptions } from 'fastify'

export type CloudApp = ReturnType<typeof createApp>

/** The web framework, set up for callers that send the JSON type without a body too. */
export function createApp() {
  const compilersFactory = { buildValidator: unneeded, buildSerializer: unneeded }
  const app = fastify({ schemaController: { compilersFactory } })
    .withTypeProvider<TypeBoxTypeProvider>()
    .setValidatorCompiler(TypeBoxValidatorCompiler)
    .setSerializerCompiler(() => JSON.stringify)

  const parseJson = app.getDefaultJsonParser('error', 'error')
  app.removeContentTypeParser('application/json')
  app.addContentTypeParser<string>('application/json', { parseAs: 'string' }, (request, body, done) => {
    if (body === '') done(null, undefined)
    else void parseJson(request, body, done)
  })
  return app
}

/** For routes that need no access token. */
export const OPEN = { config: { isOpen: true } } as const satisfies RouteShorthandOptions

/** Stands in for the framework's own compilers, which take longer to load than everything else together. */
function unneeded(): never {
  throw new Error('Schemas have a compiler already')
}
