/*
 * Walks a value down to the texts in it and keeps those whose scheme is accepted, in the order
 * found. Videos and images share this path and differ in the fields looked at and the schemes let
 * through.
 */
import { isJsonObject } from '@quillstead/types/json-object'
import { textOrEmpty } from '@quillstead/types/untested-values'
import { MAX_DEPTH } from './json.ts'

/** All addresses in a value: a text, an object that has one, or a list of these. */
function mediaSources(value: unknown): string[] {
  return sourcesIn(value, ['url', 'source', 'src', 'video_url', 'image_url'], MAX_DEPTH)
}

/** Those that a page may show, each once. */
export function acceptedMediaSources(value: unknown): string[] {
  return accepted(mediaSources(value), /^(https?:\/\/|blob:|quillstead-attachment:\/\/|data:(image|video)\/)/i)
}

function imageSources(value: unknown): string[] {
  return sourcesIn(value, ['url', 'source', 'src', 'image_url', 'imageUrl'], MAX_DEPTH)
}

export function acceptedImageSources(value: unknown): string[] {
  return accepted(imageSources(value), /^(https?:\/\/|blob:|quillstead-attachment:\/\/|data:image\/)/i)
}

function sourcesIn(value: unknown, fields: readonly string[], depth: number): string[] {
  // Reached only by nesting beyond the limit; what lies there is dropped.
  if (depth === 0) return []
  if (Array.isArray(value)) return value.flatMap((member) => sourcesIn(member, fields, depth - 1))
  if (!isJsonObject(value)) return [textOrEmpty(value).trim()].filter(Boolean)
  // An empty field doesn't count: { url: '', src: 'x' } leads to src. One field is followed per
  // object, the first in the order of `fields`.
  const field = fields.find((name) => value[name])
  return field ? sourcesIn(value[field], fields, depth - 1) : []
}

function accepted(sources: readonly string[], scheme: RegExp): string[] {
  return [...new Set(sources.filter((source) => scheme.test(source)))]
}
