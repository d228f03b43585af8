/*
 * Tries the import rules, the search for unused code and the check of texts. Except for the test
 * of the table, each test writes a small repository with `tree`, runs one check on it and compares
 * the faults, mostly cut short so that the advice at their end can be reworded. The test of the
 * table needs no files, since `refuseImport` takes just two paths. It depends on the rooms in
 * import-table.ts, so moving a room there can mean changing pairs here.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { readImportGraph } from './import-graph.ts'
import { refuseImport } from './import-rules.ts'
import { checkImports } from './imports.ts'
import { checkTexts } from './texts.ts'
import { checkUncalled, checkUncalledExports } from './uncalled.ts'

test('finds imports of every kind, and where they lead', () => {
  const root = tree({
    'packages/types/package.json': '{ "name": "@quillstead/types", "exports": { "./*": "./src/*.ts" } }',
    'packages/types/src/a.ts': '',
    'shell/bridge/page.ts': "import type { A } from '@quillstead/types/a'\nimport '@quillstead/types/gone'",
    'shell/host/a.ts': `
      import path from 'node:path'
      export type { B } from '../bridge/page.ts'
      import text from '../bridge/page.ts?script'
      const later = () => import('../bridge/page.ts')
      let page: import('../bridge/page.ts').Page`,
    'renderer/shell/kit/Button.vue': `
      <template><p v-if="a > b" /></template>
      <script lang="ts">export const a = 1</script>
      <script setup lang="ts" generic="T extends Record<string, number>">
      import { b } from '../frame/b.ts'
      </script>`,
    'renderer/shell/frame/b.ts': '',
  })
  const found = checkImports(root).map((fault) => fault.slice(0, fault.indexOf(': ')))
  expect(found.sort()).toEqual([
    'renderer/shell/kit/Button.vue:5 imports renderer/shell/frame/b.ts',
    'shell/bridge/page.ts:2 imports packages/types/src/gone.ts',
    ...[3, 4, 5, 6].map((line) => `shell/host/a.ts:${line} imports shell/bridge/page.ts`),
  ])
})

test('finds circles, but none through what is loaded later', () => {
  // An import of types counts, as b.ts reaches c.ts by nothing else. The longer way round, a -> b
  // -> c -> d -> a, isn't reported, because its last step is lazy. All four files share a room, so
  // the table adds no faults of its own.
  const root = tree({
    'shell/quit/a.ts': "import './b.ts'",
    'shell/quit/b.ts': "import type { C } from './c.ts'",
    'shell/quit/c.ts': "import './b.ts'; import './d.ts'",
    'shell/quit/d.ts': "const a = () => import('./a.ts')",
  })
  expect(checkImports(root)).toEqual([
    'Files that import one another: shell/quit/b.ts -> shell/quit/c.ts -> shell/quit/b.ts',
  ])
})

test('lets imports go down the table and refuses all others', () => {
  // Pairs are importer first, then what it imports. goals/pursuit/ may use loop/ although goals/
  // comes before it, because the longest entry counts. The last pair shows that a test may go
  // against the order of rooms.
  const allowed: [string, string][] = [
    ['shell/main.ts', 'platform/window-host/window-host.ts'],
    ['shell/start-up/neighbours.ts', 'shell/workspaces/catalog.ts'],
    ['shell/commands/workspaces.ts', 'shell/workspaces/catalog.ts'],
    ['shell/workspaces/catalog.ts', 'shell/state/database.ts'],
    ['shell/bridge/scope.ts', 'shell/windows/window-manager.ts'],
    ['platform/native-device-host/errors.ts', 'shell/host/desktop-host.ts'],
    ['shell/bridge/scope.test.ts', 'platform/memory-host/memory-host.ts'],
    ['renderer/shell/http/fetch.ts', 'renderer/shell/state/store.ts'],
    ['renderer/shell/text/translate.ts', 'renderer/locales/locales.ts'],
    ['renderer/shell/frame/neighbours.ts', 'renderer/features/settings/index.ts'],
    ['renderer/features/settings/page.ts', 'renderer/features/market/index.ts'],
    ['renderer/features/market/list.ts', 'renderer/features/market/service/read.ts'],
    ['renderer/features/market/list.ts', 'renderer/artifacts/model/paths.ts'],
    ['platform/native-device-client/vault.ts', 'platform/agent-device/wire/vault-messages.ts'],
    ['renderer/workspace-files/tree.ts', 'renderer/artifacts/model/paths.ts'],
    ['renderer/conversation/workbench/route/Region.vue', 'renderer/conversation/workbench/media/images.ts'],
    ['renderer/artifacts/files/open.ts', 'renderer/artifacts/reading/notes.ts'],
    ['renderer/conversation/workbench/route/Region.vue', 'renderer/conversation/workbench/neighbours.ts'],
    ['platform/agent-device/src/loop/agent-loop.ts', 'platform/agent-device/src/goals/goal-store.ts'],
    ['platform/agent-device/src/goals/pursuit/pursuit.ts', 'platform/agent-device/src/loop/evaluation.ts'],
    ['platform/agent-device/src/tools/web/download.ts', 'platform/agent-device/src/tools/toolbox.ts'],
    ['platform/agent-device/src/loop/agent-loop.test.ts', 'platform/agent-device/src/product.ts'],
  ]
  // Several pairs differ from an allowed one in a single point: settings may enter the market by
  // index.ts but not by list.ts, and scope.test.ts may use the memory host but scope.ts may not.
  // Folders without a place in the table are refused, so a new one needs an entry first. Tests
  // have limits too: main.test.ts of the page can't reach platform/.
  const refused: [string, string][] = [
    ['shell/start-up/start-shell.ts', 'platform/window-host/window-host.ts'],
    ['shell/start-up/start-shell.ts', 'shell/workspaces/catalog.ts'],
    ['shell/workspaces/catalog.ts', 'shell/owners/app-updater.ts'],
    ['shell/workspaces/catalog.ts', 'shell/protocols/install-protocols.ts'],
    ['shell/registry/command-registry.ts', 'shell/commands/desktop.ts'],
    ['shell/bridge/scope.ts', 'platform/memory-host/memory-host.ts'],
    ['shell/bridge/scope.ts', 'renderer/shell/kit/themes.ts'],
    ['platform/native-device-host/errors.ts', 'shell/quit/app-lifecycle.ts'],
    ['platform/window-host/in-page/keys.ts', 'shell/host/desktop-host.ts'],
    ['packages/types/src/a.ts', 'shell/host/desktop-host.ts'],
    ['renderer/shell/startup/main.ts', 'shell/host/host-name.ts'],
    ['renderer/shell/startup/main.test.ts', 'platform/cloud/service.fixture.ts'],
    ['renderer/shell/kit/themes.ts', 'renderer/shell/text/translate.ts'],
    ['renderer/shell/http/fetch.ts', 'renderer/locales/locales.ts'],
    ['renderer/shell/frame/App.vue', 'renderer/shell/startup/router.ts'],
    ['renderer/shell/unheard-of/a.ts', 'renderer/shell/kit/themes.ts'],
    ['renderer/features/settings/page.ts', 'renderer/features/market/list.ts'],
    ['renderer/features/market/list.ts', 'renderer/features/shared-projects/index.ts'],
    ['renderer/conversation/domain/ids.ts', 'renderer/conversation/workbench/media/images.ts'],
    ['renderer/conversation/workbench/media/images.ts', 'renderer/conversation/workbench/neighbours.ts'],
    ['renderer/unheard-of/list.ts', 'renderer/artifacts/model/paths.ts'],
    ['renderer/features/market/list.ts', 'renderer/features/settings/index.ts'],
    ['renderer/features/unheard-of/list.ts', 'renderer/artifacts/model/paths.ts'],
    ['renderer/workspace-files/tree.ts', 'renderer/features/market/index.ts'],
    ['renderer/features/market/list.ts', 'renderer/shell/frame/App.vue'],
    ['renderer/conversation/workbench/media/images.ts', 'renderer/conversation/workbench/route/Region.vue'],
    ['renderer/artifacts/reading/notes.ts', 'renderer/artifacts/files/open.ts'],
    ['renderer/artifacts/preview/Preview.vue', 'packages/quilloffice/src/runtime.ts'],
    ['packages/quilloffice/src/runtime.ts', 'packages/types/src/a.ts'],
    ['platform/native-device-host/runtime.ts', 'platform/agent-device/src/failure.ts'],
    ['platform/agent-device/src/files/walk.ts', 'platform/agent-device/src/tools/toolbox.ts'],
    ['platform/agent-device/src/loop/agent-loop.ts', 'platform/agent-device/src/goals/pursuit/pursuit.ts'],
    ['platform/agent-device/src/documents/passage.ts', 'platform/agent-device/src/skills/skill-store.ts'],
    ['platform/agent-device/src/unheard-of/a.ts', 'platform/agent-device/src/failure.ts'],
    ['platform/agent-device/src/main.ts', 'platform/agent-device/src/unheard-of/a.ts'],
  ]
  // `refuseImport` gives null for what it allows. Comparing the leftover pairs with an empty list
  // makes a failure show exactly which pairs went wrong.
  expect(allowed.filter((pair) => refuseImport(...pair) !== null)).toEqual([])
  expect(refused.filter((pair) => refuseImport(...pair) === null)).toEqual([])
})

test('names code that nothing calls, and knows when something does', () => {
  // The search begins at main.ts and follows its lazy import as well. lost-too.ts has an importer,
  // but that is lost.ts, which only a test imports, so both are uncalled.
  const root = tree({
    'shell/main.ts': "import './a.ts'; const b = () => import('./b.ts')",
    'shell/a.ts': '',
    'shell/b.ts': '',
    'shell/lost.ts': "import './lost-too.ts'",
    'shell/lost-too.ts': '',
    'shell/lost.test.ts': "import './lost.ts'",
    'shell/kept/a.ts': '',
  })
  // shell/kept/ is listed rightly and excuses its file. shell/a.ts is called by main.ts, so its
  // entry is needless, and such faults come after those about code.
  const faults = checkUncalled(readImportGraph(root), ['shell/kept/', 'shell/a.ts'])
  expect(faults.map((fault) => fault.split(/:| is/, 1)[0])).toEqual([
    'shell/lost-too.ts',
    'shell/lost.ts',
    'shell/a.ts',
  ])
})

test('names what is exported for nobody, and knows when somebody uses it', () => {
  // One function to a line, because exports are only found at the start of a line.
  const exporting = (...names: string[]) => names.map((name) => `export function ${name}() {}`).join('\n')
  // update is imported by a test alone, and the one in b.ts is a different function. dropped gets
  // as far as neighbours.ts, where nobody takes it, while renamed is followed into the component
  // as other. whole.ts is loaded as a whole: the component mentions loaded, but nobody mentions
  // left.
  const root = tree({
    'shell/a.ts': exporting('update', 'Kept', 'listed', 'passedOn', 'renamed', 'dropped'),
    'shell/whole.ts': exporting('loaded', 'left'),
    'shell/a.test.ts': "import { update } from './a.ts'",
    // Names are the same in many places.
    'shell/b.ts': "import { listed } from './a.ts'; export const update = listed; update()",
    'shell/neighbours.ts': "export { passedOn, dropped, renamed as other } from './a.ts'",
    'shell/late.ts': "export const load = () => import('./whole.ts')",
    'renderer/Button.vue': `
      <script setup>
      import { other, passedOn } from '../shell/neighbours.ts'
      import { load } from '../shell/late.ts'
      void load().then(({ loaded }) => loaded())
      </script>`,
  })
  const faults = checkUncalledExports(root, readImportGraph(root), ['Kept', 'listed'])
  expect(faults.map((fault) => fault.split(/;| is/, 1)[0])).toEqual([
    'shell/a.ts: nothing uses update',
    'shell/a.ts: nothing uses dropped',
    'shell/whole.ts: nothing uses left',
    'listed',
  ])
})

test("keeps the translation library's own functions in their room", () => {
  const component = '<template>\n  <p>{{ $t("key") }}</p>\n</template>'
  const root = tree({
    'renderer/shell/text/i18n.ts': "import { useI18n } from 'vue-i18n'",
    'renderer/shell/kit/Label.vue': component,
    'renderer/features/market/list.ts': 'const { t } = useI18n()',
  })
  expect(checkTexts(root).map((fault) => fault.split(':', 2).join(':'))).toEqual([
    'renderer/features/market/list.ts:1 uses useI18n',
    'renderer/shell/kit/Label.vue:2 uses $t(',
  ])
})

function tree(files: Record<string, string>): string {
  const root = mkdtempSync(path.join(tmpdir(), 'imports-'))
  // Registered before anything is written, so the folder goes even if writing fails. Vitest
  // accepts this only while a test runs, so `tree` must be called inside one.
  onTestFinished(() => rmSync(root, { recursive: true }))
  for (const [file, source] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(root, file)), { recursive: true })
    writeFileSync(path.join(root, file), source)
  }
  return root
}
