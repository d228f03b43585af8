/*
 * Measures three waits from Enter to the answer's first letter: after a start, in a new task and
 * in a running conversation. The provider answers with a single character that changes with each
 * question, so ask can tell the new answer from earlier ones. The page takes both times itself,
 * which keeps the way between test and page out of the result. The first measurement starts an
 * application for each run, the other two share one, and all use the same folder and provider.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { createTestModelProvider } from '@quillstead/test-model-provider/server'
import type { Page } from 'playwright-core'
import type { Measure } from '../../scripts/bench/harness.ts'
import { ROOT } from '../../scripts/setup/own-node.mjs'

/** From Enter to the first letter of the answer, while the provider answers at once. */
export default async function (measure: Measure) {
  // What drives pages can't be bundled.
  const load = (file: string): Promise<unknown> => import(pathToFileURL(path.join(ROOT, 'tests/year', file)).href)
  const { startDriven } = (await load('driven-application.ts')) as typeof import('../year/driven-application.ts')
  const { begin } = (await load('beginning.ts')) as typeof import('../year/beginning.ts')
  const folder = await mkdtemp(path.join(tmpdir(), 'first-letter-'))
  const env = { DISPLAY: '' }
  let letter = ''
  // A function, so that each request reads the letter of the moment and not the one from when the
  // provider was made.
  const model = await createTestModelProvider({ format: 'openai', wantsKey: false, turns: () => [letter] })

  /** Answers the milliseconds until the letter is painted, which no other answer has. */
  async function ask(page: Page): Promise<number> {
    // Without a previous letter, counting starts at FIRST_LETTER: the first question gets 0x4e01,
    // the next 0x4e02.
    letter = String.fromCodePoint((letter.codePointAt(0) ?? FIRST_LETTER) + 1)
    const field = page.getByRole('textbox', { name: 'Task request' })
    await field.click()
    // As fast as people are who write fast.
    await field.pressSequentially('And what is next?', { delay: 60 })
    // Returns as soon as the page is listening. The promise comes wrapped in an object because a
    // bare one would be awaited here, before Enter is ever pressed.
    const painted = await page.evaluateHandle(waitForLetter, letter)
    await page.keyboard.press('Enter')
    const time = await painted.evaluate(({ promise }) => promise)
    // The button leaves when the answer has ended, so the next question doesn't meet a running
    // one.
    await page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' })
    return time
  }

  try {
    await begin(folder, [], env, model)
    await measure({
      name: 'From Enter to the first letter, first message after a start',
      rounds: 9,
      async run() {
        const application = await startDriven(folder, env)
        try {
          const page = await application.page()
          while (!(await page.evaluate<boolean>(IS_AGENT_READY))) await delay(50)
          // The await matters: without it, finally would quit the application while the question
          // is still under way.
          return await ask(page)
        } finally {
          await application.quit()
        }
      },
      limit: { median: 300 },
    })
    const application = await startDriven(folder, env)
    const page = await application.page()
    await measure({
      name: 'From Enter to the first letter, new task',
      async run() {
        await page.locator('a, button', { hasText: 'New task' }).first().click()
        // Typing before the address has changed could put the question into the previous
        // conversation.
        while ((await page.evaluate(() => location.pathname)) !== '/workbench/new') await delay(50)
        return ask(page)
      },
      limit: { median: 150 },
    })
    await measure({
      name: 'From Enter to the first letter, running conversation',
      run: () => ask(page),
      limit: { median: 110 },
    })
    await application.quit()
  } finally {
    await model.close()
    await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
  }
}

const FIRST_LETTER = 0x4e00
const IS_AGENT_READY = `__QUILLSTEAD_DESKTOP__.invoke('agent_runtime_device_status', {}).then(({ ready }) => ready)`

/** Runs in the page. */
function waitForLetter(letter: string): { promise: Promise<number> } {
  const { promise, resolve } = Promise.withResolvers<number>()
  const watch = ({ timeStamp }: KeyboardEvent) => {
    // An animation frame callback runs just before painting and the timer set in it fires
    // afterwards, so the time includes the painting. Event time stamps and performance.now() share
    // a clock: a key at 5000 and a letter at 5120 give 120.
    const changes = new MutationObserver(() => {
      if (!document.querySelector('main')?.textContent.includes(letter)) return
      changes.disconnect()
      requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - timeStamp)))
    })
    changes.observe(document.body, { subtree: true, childList: true, characterData: true })
  }
  // Hears one key only, ahead of the page's own handlers. It must therefore be set after the
  // question is typed, or the first typed letter would start the clock.
  addEventListener('keydown', watch, { once: true, capture: true })
  return { promise }
}
