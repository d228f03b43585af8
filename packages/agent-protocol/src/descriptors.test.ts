/*
 * Holds the hand-built lazy descriptors against those that the protobuf library makes itself. The
 * first test has `buf` compile the schemas, and compares the result with what the generated
 * modules export; the second does the same for the library's well-known types. Both sides pass
 * through `told`, which turns a descriptor into plain data that can be compared deeply.
 */
import { execFileSync } from 'node:child_process'
import { globSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { isDeepStrictEqual } from 'node:util'
import { createFileRegistry, fromBinary, type DescEnum, type DescMessage, type DescService } from '@bufbuild/protobuf'
import {
  AnySchema,
  FileDescriptorSetSchema,
  ListValueSchema,
  StructSchema,
  TimestampSchema,
  ValueSchema,
} from '@bufbuild/protobuf/wkt'
import { expect, test } from 'vitest'
import * as libraryMessages from './library-messages.ts'
import { TimestampSchema as OurTimestampSchema } from './timestamp.ts'

const ROOT = path.join(import.meta.dirname, '../../..')

test('the descriptors are those that the library reads from the schemas', async () => {
  const buf = path.join(ROOT, 'node_modules/.bin/buf')
  // The compiled schemas arrive on standard output. Node's default limit of 1 MiB would end the
  // command early if they outgrew it, so this allows 16 MiB.
  const schemas = execFileSync(buf, ['build', 'protocol', '--output', '-'], { cwd: ROOT, maxBuffer: 2 ** 24 })
  const expected = new Map<string, unknown>()
  for (const type of createFileRegistry(fromBinary(FileDescriptorSetSchema, schemas)))
    if (type.kind !== 'extension' && !type.typeName.startsWith('google.')) expected.set(type.typeName, told(type))

  const found = new Map<string, unknown>()
  for (const file of globSync('packages/agent-protocol/gen/**/*_pb.js', { cwd: ROOT })) {
    const module = (await import(pathToFileURL(path.join(ROOT, file)).href)) as Record<string, AnyType>
    // Modules also export file descriptors, which have no `typeName` and are passed over.
    for (const type of Object.values(module)) if (type.typeName) found.set(type.typeName, told(type))
  }
  // A wrong path or pattern would find next to nothing, and this says so at once.
  expect(found.size).toBeGreaterThan(700)
  const wrong = [...expected.keys()].filter((name) => !isDeepStrictEqual(found.get(name), expected.get(name)))
  // Three examples at most, so that a fault common to all types still gives a readable failure.
  expect(wrong.slice(0, 3).map((name) => found.get(name))).toEqual(wrong.slice(0, 3).map((name) => expected.get(name)))
})

test.each([AnySchema, ListValueSchema, StructSchema, TimestampSchema, ValueSchema])('so are those of %s', (theirs) => {
  const ours = { ...libraryMessages, TimestampSchema: OurTimestampSchema }
  expect(told(ours[`${theirs.name}Schema` as keyof typeof ours] as AnyType)).toEqual(told(theirs))
})

type AnyType = DescMessage | DescEnum | DescService

/** All that a descriptor says, with the names of others in their place. */
function told(type: AnyType): unknown {
  const properties = {
    message: ['name', 'fields', 'field', 'members', 'oneofs'],
    enum: ['name', 'open', 'values', 'value'],
    service: ['name', 'methods', 'method'],
  }[type.kind]
  // The properties are read by name because the lazy classes have them as getters on the
  // prototype, which `Object.entries` would not list.
  return Object.fromEntries(properties.map((name) => [name, part(type[name as keyof typeof type])]))
}

function part(value: unknown): unknown {
  if (typeof value === 'function') return 'a function'
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) return value.map(part)
  // Types refer to each other in circles, so a reference is told by its text, such as "message
  // google.protobuf.Value", and not followed.
  if ('typeName' in value) return String(value)
  // Our fields carry every property, if need be as undefined, so undefined counts as absent.
  // `proto` is left out because our descriptors have none.
  const known = Object.entries(value).filter(([name, part]) => name !== 'proto' && part !== undefined)
  // A oneof lists its fields and each of them points back to it; following that pointer would
  // never end.
  return Object.fromEntries(known.map(([name, inner]) => [name, name === 'oneof' ? String(inner) : part(inner)]))
}
