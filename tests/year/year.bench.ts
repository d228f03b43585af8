import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import type { Measure, Measured } from '../../scripts/bench/harness.ts'
import { ROOT } from '../../scripts/setup/own-node.mjs'
import { openVirtualDisplay } from '../window-host/virtual-display.ts'
import { type ProcessUse, rests, useOf } from './process-use.ts'

const MINUTE_MS = 60_000

/** After a year of use the application is as calm and as small as on the first day. */
export default async function (measure: Measure) {
  if (process.platform !== 'linux') return console.log('A year of use is measured on Linux only.')
  // What drives pages can't be bundled.
  const load = (file: string): Promise<unknown> => import(pathToFileURL(path.join(ROOT, 'tests/year', file)).href)
  const { startDriven } = (await load('driven-application.ts')) as typeof import('./driven-application.ts')
  const { yearFolders } = (await load('folders.ts')) as typeof import('./folders.ts')
  using open = new DisposableStack()
  // One for each, since only one window of a display has the keyboard, and draws its caret.
  const displayOf = async () => (await openVirtualDisplay((close) => open.defer(close), '1440x960')) ?? ''
  const displays = { used: await displayOf(), fresh: await displayOf() }
  const folders = await yearFolders({ DISPLAY: displays.fresh })
  async function start(name: 'used' | 'fresh') {
    const application = await startDriven(folders[name], { DISPLAY: displays[name] })
    // Nothing happens when it has ended before.
    open.defer(() => void application.quit())
    return application
  }

  const minutes = { used: [] as ProcessUse[], fresh: [] as ProcessUse[] }
  const rounds = 3
  // Both at once, so that they meet the same machine. The first minute is for what a start leaves to do.
  const applications = { used: await start('used'), fresh: await start('fresh') }
  for (let minute = 0; minute <= rounds; minute++) {
    const of = () => Promise.all([useOf(applications.used.pid), useOf(applications.fresh.pid)])
    const before = await of()
    await delay(MINUTE_MS)
    const after = await of()
    for (const [place, name] of (['used', 'fresh'] as const).entries()) {
      minutes[name].push({ ...after[place]!, cpuMs: after[place]!.cpuMs - before[place]!.cpuMs })
    }
  }
  await applications.used.quit()
  await applications.fresh.quit()
  const told = (values: ProcessUse[], of: (use: ProcessUse) => number): Measured => {
    const left = values.map(of)
    return () => left.shift()!
  }
  await measure({
    name: 'All processes in an idle minute, after a year of use',
    rounds,
    run: told(minutes.used, ({ cpuMs }) => cpuMs),
    peer: { name: 'on the first day', run: told(minutes.fresh, ({ cpuMs }) => cpuMs) },
    limit: { ratio: 2 },
  })
  await measure({
    name: 'Memory of all processes, after a year of use',
    rounds,
    unit: 'MB',
    run: told(minutes.used, ({ megabytes }) => megabytes),
    peer: { name: 'on the first day', run: told(minutes.fresh, ({ megabytes }) => megabytes) },
    limit: { ratio: 1.4 },
  })

  /** Answers the milliseconds from the click to the page's figures. */
  async function visitGrowth(name: 'used' | 'fresh'): Promise<number> {
    const application = await start(name)
    try {
      const page = await application.page()
      const link = await page.getByRole('link', { name: 'Growth', exact: true }).elementHandle()
      await rests(application.pid)
      return await page.evaluate(openGrowth, link!)
    } finally {
      await application.quit()
    }
  }
  await measure({
    name: 'First visit of the growth page, after a year of use',
    rounds: 5,
    run: () => visitGrowth('used'),
    peer: { name: 'on the first day', run: () => visitGrowth('fresh') },
    limit: { ratio: 3 },
  })
}

/** Runs in the page. */
async function openGrowth(link: Node): Promise<number> {
  const start = performance.now()
  ;(link as HTMLElement).click()
  while (!document.querySelector('.growth-figures')) await new Promise(requestAnimationFrame)
  return performance.now() - start
}
