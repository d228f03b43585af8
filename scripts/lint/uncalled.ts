/*
 * Finds what the application doesn't use, on two levels. `checkUncalled` follows the import graph
 * from the files where code begins to run and reports those it doesn't reach.
 * `checkUncalledExports` looks into files for exported names that no other code takes, with the
 * help of `createTakenTest`. Imports by tests count on neither level. Both hold their findings
 * against the lists kept here, so a listed thing that comes into use is a fault just like a new
 * unused one.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import type { ImportGraph } from './import-graph.ts'
import type { Taken } from './read-imports.ts'

/** Here code begins to run. All other code is called from there, or by nobody. Folders end with a slash. */
const BEGINNINGS = [
  'scripts/',
  'shell/main.ts',
  'renderer/shell/startup/main.ts',
  'platform/agent-device/src/main.ts',
  'platform/computer-use-helper/main.ts',
  'platform/feishu-connector/src/main.ts',
  // Loaded by their paths.
  'packages/agent-protocol/src/library-messages.ts',
  'packages/project-codec/src/page-module.ts',
  'platform/cloud/reader/draw-notes.ts',
  'platform/office-engine/index.ts',
  'platform/office-engine/build-modules.ts',
  'renderer/artifacts/playback/playback.worker.ts',
  'renderer/artifacts/preview/merge.worker.ts',
  'renderer/locales/read-when-needed.ts',
  // Stand in for others while something is tested.
  'platform/memory-host/',
  'platform/test-feishu/',
  'platform/test-model-provider/',
  'renderer/locales/desktop/catalogs.ts',
]

/** Found by their names, wherever they lie. */
const FOUND_BY_NAME = /\/routes\.ts$|\.d\.ts$/

/**
 * Whole and tested, but nothing in the application calls it. Whoever begins to call something takes it off this list;
 * whoever stops calling something removes it, or says here what it is for.
 */
export const UNCALLED: readonly (readonly [what: string, ...files: string[]])[] = [
  [
    'pages whose agent runs in the cloud, and conversations that the cloud service keeps',
    'renderer/agent-runtime/cloud-chat/',
    'renderer/agent-runtime/http/',
    'renderer/agent-runtime/messages/',
    'renderer/artifacts/publication/workspace-api-service.ts',
    'renderer/conversation/workbench/services/file-upload-service.ts',
    'renderer/conversation/workbench/services/multipart-file-uploader.ts',
  ],
  [
    'people who manage what the product publishes',
    'renderer/features/case-showcase/admin-case-showcase-api.ts',
    'renderer/features/market/service/skill-market-admin-api.ts',
  ],
  ['scenes of a conversation without an agent', 'renderer/conversation/workbench/state/preview/'],
  ['a layer over a whole page', 'renderer/shell/kit/QuillsteadPageOverlay.vue'],
  [
    'agents that ask the shell for keys of models',
    'shell/model-connections/broker-endpoint.ts',
    'shell/model-connections/broker-frames.ts',
    'shell/model-connections/broker-grants.ts',
    'shell/model-connections/broker-methods.ts',
    'shell/model-connections/model-credential-broker.ts',
    'shell/model-connections/model-credential-grant-guard.ts',
    'shell/model-connections/quillstead-agent-codex-config.ts',
  ],
  [
    'keys in files of settings, and one owner of them for each computer',
    'shell/model-connections/desktop-local-owner.ts',
    'shell/model-connections/env-content.ts',
    'shell/model-connections/secure-env-store.ts',
  ],
  [
    'programs that come as packages, with ports and children of their own',
    'packages/marketplace-contracts/src/marketplace-contract.ts',
    'shell/computer-use/process-tree.ts',
    'shell/environment/packaged-workspace-module.ts',
    'shell/environment/port-allocator.ts',
    'shell/skills/marketplace-runtime-contract.ts',
    'shell/skills/plugin-skill-ownership.ts',
  ],
]

/** The same for what nobody names, in files that are called otherwise. */
export const UNCALLED_EXPORTS: readonly (readonly [what: string, ...names: string[]])[] = [
  [
    'answers of the device that no screen asks for yet',
    'decodeConversationCatalogChangeV2Bytes',
    'decodeConversationReadReceiptAck',
    'listActiveDeviceConversations',
    'validateFilePreparation',
  ],
  [
    'pictures of people and agents that a service keeps',
    'QUILLSTEAD_DEFAULT_AGENT_PROFILE_AVATAR',
    'QUILLSTEAD_SYSTEM_AVATAR_PRESETS',
    'agentAvatarUri',
    'canonicalizeAvatarUri',
    'isRenderableAvatarStorageValue',
  ],
  ['documents that are taken apart, and not only shown', 'mediaKindForMime', 'parseMarkdownDocument', 'readCellText'],
  ["requests that go past the page's client of the cloud", 'buildWebApiUrl', 'withAuthorizationHeader'],
  ['components that are themed by values', 'useComponentKitTheme'],
  ['whoever wants a single catalog, or has events sent at once', 'flushTelemetry', 'getPersonalAgentCatalog'],
  [
    'whoever looks at what is installed, or makes packages of it',
    'readInstalledChannelConnector',
    'readInstalledRuntimeCandidate',
    'validateRuntimeCandidateFacts',
    'validateRuntimeCandidateResourceEntries',
    'validateRuntimeCandidateSchema',
  ],
  [
    'what the table of commands tells of itself',
    'QUILLSTEAD_FIRST_LAYER_SCHEMA_COMMANDS',
    'QUILLSTEAD_KNOWN_COMMAND_COUNT',
    'isInvalidCommandPayloadResult',
  ],
  ['one part of a command, which the application compares as a whole', 'preparedProjectTaskTargetMatches'],
  ['what an agent streams, by its name', 'describeStreamEvent'],
  [
    'whoever asks just once what a plug-in can do, or what is left to clean up',
    'isDeviceCapabilityEnabled',
    'snapshot',
  ],
  ['a part of the start that runs by itself', 'resolveStartupPhaseOrder', 'runStartupPhases'],
  ['tools of the shell', 'ensureDirectoryPath', 'normalizeSlug', 'sqliteAll', 'sqliteGet', 'timedSync'],
]

/** Code that nothing calls and the list doesn't name, and what the list names without need. */
export function checkUncalled(graph: ImportGraph, listed = UNCALLED_FILES): string[] {
  const called = new Set<string>()
  // Marks a file before going on to its imports, otherwise files that import one another would
  // keep it running for ever. Lazy imports and imports of types are followed like the rest.
  const call = (file: string) => {
    if (called.has(file)) return
    called.add(file)
    for (const entry of graph.get(file) ?? []) call(entry.file)
  }
  const code = [...graph.keys()].filter((file) => !IN_TESTS.test(file))
  for (const file of code) if (isIn(file, BEGINNINGS) || FOUND_BY_NAME.test(file)) call(file)

  const uncalled = code.filter((file) => !called.has(file))
  const unlisted = uncalled.filter((file) => !isIn(file, listed))
  // A folder's entry is needed as long as one uncalled file lies in it. An entry whose files are
  // gone turns up here too.
  const needless = listed.filter((entry) => !uncalled.some((file) => isIn(file, [entry])))
  return [
    ...unlisted.map((file) => `${file}: nothing calls it; remove it, or name it in scripts/lint/uncalled.ts`),
    ...needless.map((entry) => `${entry} is called by now, or gone: take it off the list in scripts/lint/uncalled.ts`),
  ]
}

/** Exported functions and values that no file but tests takes from where they are; and what the list names without need. */
export function checkUncalledExports(
  root: string,
  graph: ImportGraph,
  listed = UNCALLED_EXPORTS.flatMap(([, ...names]) => names),
): string[] {
  const code = [...graph.keys()].filter((file) => !IN_TESTS.test(file))
  const sources = new Map(code.map((file) => [file, readFileSync(path.join(root, file), 'utf8')]))
  const isTaken = createTakenTest(graph, sources)
  // One mention means that the name stands only where it is exported. A second one, even in a
  // comment, passes for use within the file, and the name is let go. Files in `UNCALLED` are left
  // out, being accounted for as a whole.
  const uncalled = code
    .filter((file) => !isIn(file, BEGINNINGS) && !isIn(file, UNCALLED_FILES))
    .flatMap((file) => Array.from(sources.get(file)!.matchAll(EXPORT), ([, name]) => ({ file, name: name! })))
    .filter(({ file, name }) => mentions(sources.get(file)!, name) === 1 && !isTaken(file, name))
  // Names are compared without their files: a listed name excuses every unused export so called,
  // and its entry becomes needless only when none is left.
  const unlisted = uncalled.filter(({ name }) => !listed.includes(name))
  const needless = listed.filter((known) => !uncalled.some(({ name }) => name === known))
  return [
    ...unlisted.map(
      ({ file, name }) => `${file}: nothing uses ${name}; remove it, or name it in scripts/lint/uncalled.ts`,
    ),
    ...needless.map((name) => `${name} is used by now, or gone: take it off the list in scripts/lint/uncalled.ts`),
  ]
}

/**
 * Whether some code takes that name from that file, perhaps through others that pass it on. What is loaded as a whole goes
 * through many hands, so of that it is enough if somebody mentions the name.
 */
function createTakenTest(graph: ImportGraph, sources: ReadonlyMap<string, string>) {
  // The graph turned round: for each file, who takes which names from it. Only files in `sources`
  // are asked, which keeps out the imports of tests.
  const visits = new Map<string, { by: string; taken: Taken }[]>()
  for (const by of sources.keys()) {
    for (const { file, taken } of graph.get(by)!) {
      visits.set(file, [...(visits.get(file) ?? []), ...taken.map((each) => ({ by, taken: each }))])
    }
  }
  // Files on the road may hold the name just because they export it or pass it on, and this file
  // holds it once it is listed. Neither shows that somebody uses it.
  const isMentioned = (name: string, road: readonly string[]): boolean =>
    [...sources].some(([file, source]) => !road.includes(file) && file !== THIS_FILE && mentions(source, name) > 0)

  // Follows a name from file to file. If neighbours.ts has `export { renamed as other }`, the
  // search goes on for `other` taken from neighbours.ts; after `export *` it keeps the name. It
  // ends with yes where a file takes the name for itself, or where one of the `BEGINNINGS` passes
  // it on. `road` grows with each step, and callers from outside leave it out.
  return function isTaken(file: string, name: string, road: readonly string[] = []): boolean {
    const way = [...road, file]
    return (visits.get(file) ?? []).some(({ by, taken }) => {
      if (taken.name !== name && taken.name !== '*') return false
      if (taken.passedOnAs === undefined) return taken.name === name || isMentioned(name, way)
      return isIn(by, BEGINNINGS) || isTaken(by, taken.passedOnAs === '*' ? name : taken.passedOnAs, way)
    })
  }
}

function mentions(source: string, name: string): number {
  // Only whole names count: `update` isn't found in `updateAll` or `$update`. Splitting yields one
  // piece more than there are matches, so three pieces mean two mentions. Names may contain `$`,
  // which a pattern would misread unless escaped.
  return source.split(new RegExp(`(?<![\\w$])${RegExp.escape(name)}(?![\\w$])`)).length - 1
}

const THIS_FILE = 'scripts/lint/uncalled.ts'
/**
 * Sees declarations at the very start of a line, but no types, interfaces, defaults or lists in
 * braces. Of `export const a = 1, b = 2` it finds only a.
 */
const EXPORT = /^export (?:async )?(?:function\*?|const|let|class) ([\w$]+)/gm
/**
 * The entries without their descriptions. `checkUncalled` can have this as a default although it
 * stands further up, because defaults are worked out at the call.
 */
const UNCALLED_FILES = UNCALLED.flatMap(([, ...files]) => files)

const IN_TESTS = /^tests\/|\.(test|fixture|bench|test-d)\.ts$/

/**
 * With a slash at its end an entry covers everything below that folder; without one it must be the
 * whole path. `shell/kept` would therefore not cover shell/kept/a.ts.
 */
function isIn(file: string, entries: readonly string[]): boolean {
  return entries.some((entry) => (entry.endsWith('/') ? file.startsWith(entry) : file === entry))
}
