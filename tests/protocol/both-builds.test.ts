/*
 * Checks that the decoders behave alike in the two builds made of them: one for Node, which the
 * shell loads, and one as a single module for pages. `beforeAll` makes both and loads the second
 * in a browser page; then `outcome` runs on either side with the same bytes, and its texts are
 * compared. The other two tests look at the builds themselves: what the shell's module consists
 * of, and which sources get into a page.
 */
import { readFile, readdir } from 'node:fs/promises'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { create, toBinary, type DescMessage, type MessageInitShape } from '@bufbuild/protobuf'
import { QueryFilesResponseSchema } from '@quillstead/agent-protocol/file_query'
import { LedgerRecordSchema } from '@quillstead/agent-protocol/records'
import type { JSHandle, Page } from 'playwright-core'
import { build, type Plugin, type Rolldown } from 'vite'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { content, DIGEST, id, TIME } from '../../packages/agent-runtime-product-client/src/messages.fixture.ts'
import { checkedSnapshot, windowReply } from '../../packages/agent-runtime-product-client/src/projection.fixture.ts'
import { bundleForNode } from '../../scripts/build/node-bundle.ts'
import { pageConfig } from '../../scripts/build/page-bundle.ts'
import { PRODUCT_MAPPING } from '../../scripts/build/product-mapping.ts'
import { sharePageEngine } from '../kit-gallery/page-engine.ts'

const ROOT = path.resolve(import.meta.dirname, '../..')
const SHELL_BUILD = path.join(ROOT, 'node_modules/.cache/both-builds')
const PAGE_SOURCE = path.join(ROOT, 'packages/agent-runtime-product-client/src/page.ts')
const ORIGIN = 'https://page.test'

type Decoders = Record<string, (reply: Uint8Array) => unknown>

let page: Page
let shellModule: string
let ofShell: Decoders
let ofPage: JSHandle<Decoders>

beforeAll(async () => {
  const { output } = await bundleForNode(PRODUCT_MAPPING, SHELL_BUILD)
  shellModule = path.join(SHELL_BUILD, output[0].fileName)
  // Node's `import` wants a URL for an absolute path: a drive letter would be taken for a scheme.
  ofShell = (await import(pathToFileURL(shellModule).href)) as Decoders

  const { code: body } = await buildForPages(PAGE_SOURCE)
  page = await (await sharePageEngine()).takePage({})
  // Both routes must stand before `goto`, as no server answers at this origin. The empty document
  // is there to give the import of `/page.js` an origin.
  await page.route(ORIGIN, (route) => route.fulfill({ contentType: 'text/html', body: '' }))
  await page.route(`${ORIGIN}/page.js`, (route) => route.fulfill({ contentType: 'text/javascript', body }))
  await page.goto(ORIGIN)
  // The module stays in the page, since functions can't be carried over. The handle stands for it
  // in later calls.
  ofPage = await page.evaluateHandle<Decoders>('import("/page.js")')
})
// There is no page if a build has failed before.
afterAll(() => page?.close())

/**
 * The sequence is the highest that 64 bits hold, 18446744073709551615. A build that led it through
 * a number would round it up by one and differ from the other.
 */
const record = {
  schemaVersion: '1',
  recordId: id(1),
  tenantId: id(2),
  conversationId: id(3),
  conversationSeq: 2n ** 64n - 1n,
  homeEpoch: 1n,
  occurredAt: TIME,
  committedAt: TIME,
  correlationId: id(4),
  payloadHash: DIGEST,
  payload: {
    case: 'domainEvent',
    value: {
      event: { case: 'noteSegmentCommitted', value: { artifactId: id(5), ordinal: 0, contentRef: content(6) } },
    },
  },
} as const
const file = {
  fileRef: {
    schema: 'quillstead.file-reference.v1',
    conversationId: id(3),
    scope: 1,
    source: { identity: { case: 'artifact', value: id(5) } },
    revision: 'r1',
  },
  name: 'Überblick.md',
  availability: 1,
} as const
const filePage = { entries: [file], revision: 'r1', coverage: 1 }

// Decoder, reply, and a part of the expected text. That part keeps two builds from agreeing on an
// unrelated failure. Good replies alternate with bad ones: an epoch of 0, an epoch changed after
// the checksum was made, and a failure in place of a page.
test.each([
  ['decodeRecord', encode(LedgerRecordSchema, record), '"ordinal":0'],
  ['decodeRecord', encode(LedgerRecordSchema, { ...record, homeEpoch: 0n }), 'cursor home_epoch'],
  ['decodeProjectionWindowWithChecksum', windowReply(checkedSnapshot({ contentManifest: [content(7)] })), '"checksum"'],
  ['decodeProjectionWindowWithChecksum', windowReply({ ...checkedSnapshot(), homeEpoch: 5n }), 'snapshot checksum'],
  ['decodeFilePage', encode(QueryFilesResponseSchema, { result: { case: 'page', value: filePage } }), 'Überblick.md'],
  [
    'decodeFilePage',
    encode(QueryFilesResponseSchema, { result: { case: 'failure', value: { code: 6 } } }),
    '_unavailable',
  ],
])('%s gives the same in the shell and in a page', async (decoder, bytes, part) => {
  // Plain numbers can be handed to the page as they are to the shell; `outcome` turns them into
  // bytes on its own side.
  const reply = [...bytes]
  const inShell = await outcome({ decoders: ofShell, decoder, reply })
  expect(inShell).toContain(part)
  expect(await page.evaluate(outcome, { decoders: ofPage, decoder, reply })).toBe(inShell)
})

test("the shell's module only hands on what its units offer", async () => {
  const [inventory, ...code] = (await readFile(shellModule, 'utf8')).trim().split('\n')
  // What remains after imports, exports and the link to the source map would be code of the
  // module's own.
  expect(code.filter((line) => !/^(import|export) \{|^\/\/# sourceMappingURL/.test(line))).toEqual([])
  expect(Object.keys(ofShell)).toHaveLength(38)

  // The first line is a comment with JSON: without its `// ` it can be parsed.
  const { units } = JSON.parse(inventory!.replace('// ', '')) as { units: string[] }
  expect(units).toHaveLength(9)
  // The units are written with slashes, while `readdir` answers with the separator of the system.
  // Other files may lie there too.
  const files = await readdir(SHELL_BUILD, { recursive: true })
  expect(files.map((name) => name.replaceAll(path.sep, '/'))).toEqual(expect.arrayContaining(units))
})

test('what pages read of records comes without the schemas of the protocol', async () => {
  const readers = [
    'decodeAgentLedgerCursor',
    'isSupportedProjectionSnapshotSchema',
    'lenientContentRef',
    'projectionHydrationContentRefs',
    'runtimeFailureDisplay',
    'runWaitFromEvent',
    'validateWorkspaceActivity',
  ].join(', ')
  const entry = path.join(ROOT, 'renderer/readers.js')
  const plugin = {
    name: 'readers',
    // The entry exists nowhere on disk: these two answer for its path, and null leaves other
    // modules to the usual way.
    resolveId: (id: string) => (id === entry ? id : null),
    load: (id: string) => (id === entry ? `export { ${readers} } from ${JSON.stringify(PAGE_SOURCE)}` : null),
  }
  const { modules } = await buildForPages(entry, plugin)
  // A module of which nothing was kept is still listed, with a length of 0.
  const files = Object.keys(modules).filter((file) => modules[file]!.renderedLength > 0)
  // Without this, an empty list would pass the next check.
  expect(files.length).toBeGreaterThan(5)
  expect(files.filter((file) => /agent-protocol|protobuf/.test(file))).toEqual([])
})

/** The record or the failure as text. Also runs in the page, so it may use nothing around it. */
async function outcome(call: { decoders: Decoders; decoder: string; reply: number[] }): Promise<string> {
  try {
    return JSON.stringify(await call.decoders[call.decoder]!(Uint8Array.from(call.reply)))
  } catch (error) {
    // The text of an error has its name and message, the JSON adds enumerable fields such as a
    // code. So both builds must also fail alike.
    return `${String(error)} ${JSON.stringify(error)}`
  }
}

async function buildForPages(entry: string, ...plugins: Plugin[]): Promise<Rolldown.OutputChunk> {
  const config = pageConfig(ROOT)
  // Nothing is written: the chunk comes back in memory. Without splitting, it holds the whole
  // module, so a single route can serve it.
  const built = (await build({
    ...config,
    plugins: [config.plugins, plugins],
    build: {
      ...config.build,
      write: false,
      lib: { entry, formats: ['es'], fileName: 'page' },
      rolldownOptions: { output: { codeSplitting: false } },
    },
  })) as Rolldown.RolldownOutput[]
  return built[0]!.output[0]
}

/**
 * `create` doesn't judge the values, so a record with an epoch of 0 gets as far as the decoder.
 */
function encode<Schema extends DescMessage>(schema: Schema, message: MessageInitShape<Schema>): Uint8Array {
  return toBinary(schema, create(schema, message))
}
