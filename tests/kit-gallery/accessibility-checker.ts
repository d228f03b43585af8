import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { textLooks } from './text-looks.ts'

/** Where the server of sample pages has the checker. As a file of theirs it is compiled once for each tab, not each page. */
export const CHECKER_ADDRESS = '/accessibility-checker.js'

/**
 * The checker pauses after each rule, so that people can go on using the page. Here the engine would only use the pauses
 * for drawing each theme.
 */
export const CHECKER = `(function (setTimeout) {
${readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')}
})((run, delay, ...given) => delay ? window.setTimeout(run, delay, ...given) : queueMicrotask(() => run(...given)))
window.textLooks = ${String(textLooks)}`
