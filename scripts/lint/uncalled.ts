import { readFileSync } from 'node:fs'
import path from 'node:path'
import type { ImportGraph } from './import-graph.ts'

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
  'platform/office-engine/index.ts',
  'platform/office-engine/build-modules.ts',
  'renderer/artifacts/playback/playback.worker.ts',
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
  ['a part of the start that runs by itself', 'resolveStartupPhaseOrder', 'runStartupPhases'],
  ['tools of the shell', 'ensureDirectoryPath', 'normalizeSlug', 'sqliteAll', 'sqliteGet', 'timedSync'],
]

/** Code that nothing calls and the list doesn't name, and what the list names without need. */
export function checkUncalled(graph: ImportGraph, listed = UNCALLED_FILES): string[] {
  const called = new Set<string>()
  const call = (file: string) => {
    if (called.has(file)) return
    called.add(file)
    for (const entry of graph.get(file) ?? []) call(entry.file)
  }
  const code = [...graph.keys()].filter((file) => !IN_TESTS.test(file))
  for (const file of code) if (isIn(file, BEGINNINGS) || FOUND_BY_NAME.test(file)) call(file)

  const uncalled = code.filter((file) => !called.has(file))
  const unlisted = uncalled.filter((file) => !isIn(file, listed))
  const needless = listed.filter((entry) => !uncalled.some((file) => isIn(file, [entry])))
  return [
    ...unlisted.map((file) => `${file}: nothing calls it; remove it, or name it in scripts/lint/uncalled.ts`),
    ...needless.map((entry) => `${entry} is called by now, or gone: take it off the list in scripts/lint/uncalled.ts`),
  ]
}

/** Exported functions and values whose names stand nowhere else, but for tests; and what the list names without need. */
export function checkUncalledExports(
  root: string,
  files: Iterable<string>,
  listed = UNCALLED_EXPORTS.flatMap(([, ...names]) => names),
): string[] {
  const mentions = new Map<string, number>()
  const exported = new Map<string, string>()
  for (const file of files) {
    if (IN_TESTS.test(file) || file === THIS_FILE) continue
    const source = readFileSync(path.join(root, file), 'utf8')
    for (const [name] of source.matchAll(/[\w$]+/g)) mentions.set(name, (mentions.get(name) ?? 0) + 1)
    if (isIn(file, BEGINNINGS) || isIn(file, UNCALLED_FILES)) continue
    for (const [, name] of source.matchAll(EXPORT)) exported.set(name!, file)
  }
  const uncalled = new Map([...exported].filter(([name]) => mentions.get(name) === 1))
  const unlisted = [...uncalled].filter(([name]) => !listed.includes(name))
  const needless = listed.filter((name) => !uncalled.has(name))
  return [
    ...unlisted.map(
      ([name, file]) => `${file}: nothing uses ${name}; remove it, or name it in scripts/lint/uncalled.ts`,
    ),
    ...needless.map((name) => `${name} is used by now, or gone: take it off the list in scripts/lint/uncalled.ts`),
  ]
}

const THIS_FILE = 'scripts/lint/uncalled.ts'
const EXPORT = /^export (?:async )?(?:function\*?|const|let|class) ([\w$]+)/gm
const UNCALLED_FILES = UNCALLED.flatMap(([, ...files]) => files)

const IN_TESTS = /^tests\/|\.(test|fixture|bench|test-d)\.ts$/

function isIn(file: string, entries: readonly string[]): boolean {
  return entries.some((entry) => (entry.endsWith('/') ? file.startsWith(entry) : file === entry))
}
