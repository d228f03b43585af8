import type { HLJSApi } from 'highlight.js'
import { shallowRef } from 'vue'
import { getLogger } from '../diagnostics/logger.ts'

/** Colouring more would hold up the page. */
const MAX_CHARACTERS = 20_000

/**
 * The code as markup with its words marked by their role, or nothing while that isn't possible: for a language that
 * nobody knows, for very long code, and until the highlighter has come. Whoever computes with it follows that.
 */
export function highlightCode(code: string, language: string): string | undefined {
  if (code.length > MAX_CHARACTERS || language === 'text') return undefined
  loadHighlighter()
  const { value } = highlighter
  return value?.getLanguage(language) ? value.highlight(code, { language, ignoreIllegals: true }).value : undefined
}

const highlighter = shallowRef<HLJSApi>()
let isLoading = false

function loadHighlighter() {
  if (isLoading || highlighter.value) return
  isLoading = true
  import('highlight.js/lib/common')
    .then((module) => (highlighter.value = module.default))
    .catch((error: unknown) => getLogger('markdown').warn('The highlighter of code could not be loaded', error))
    .finally(() => (isLoading = false))
}
