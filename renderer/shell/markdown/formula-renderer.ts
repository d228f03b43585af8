import { shallowRef } from 'vue'
import { getLogger } from '../diagnostics/logger.ts'

/** The formula as markup, or nothing until the code for it has come. Whoever computes with it follows that. */
export function formulaMarkup(formula: string, displayMode: boolean): string | undefined {
  loadRenderer()
  return renderer.value?.renderToString(formula, {
    displayMode,
    throwOnError: false,
    errorColor: 'currentcolor',
    // A formula may neither link nor load, nor cover the page.
    trust: false,
    maxSize: 20,
  })
}

const renderer = shallowRef<typeof import('katex').default>()
let isLoading = false

function loadRenderer() {
  if (isLoading || renderer.value) return
  isLoading = true
  Promise.all([import('katex'), import('katex/dist/katex.min.css')])
    .then(([module]) => (renderer.value = module.default))
    .catch((error: unknown) => getLogger('markdown').warn('The code that draws formulas could not be loaded', error))
    .finally(() => (isLoading = false))
}
