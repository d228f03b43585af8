import type { Ref } from 'vue'
import { getLogger } from '../diagnostics/logger.ts'
import { clientFeedback } from '../feedback/client-feedback.ts'
import { translate } from '../text/translate.ts'
import { localPathOfHref } from './decoration.ts'
import { isExternalWebLink, localPathOf } from './interactive-targets.ts'
import type {
  LocalPathScope,
  MarkdownImageEntry,
  MarkdownRendererProps,
  OpenLocalPathRequest,
} from './surface-types.ts'

type ActivationProps = Pick<
  MarkdownRendererProps,
  'interactive' | 'externalUrlOpenMode' | 'localPathOpenMode' | 'platformActions'
>

interface ActivationListeners {
  openExternalUrl(url: string): void
  openLocalPath(request: OpenLocalPathRequest): void
  imageClick(image: MarkdownImageEntry): void
}

/** Opens what the user presses, by the application or by the caller. No link ever leads the page away. */
export function useTargetActivation(
  surface: Readonly<Ref<HTMLElement | null>>,
  props: ActivationProps,
  latchedRoot: Readonly<Ref<string>>,
  listeners: ActivationListeners,
) {
  function press(event: MouseEvent) {
    if (event.type === 'auxclick' && event.button !== 1) return
    if (!(event.target instanceof Element)) return
    const image = event.target.closest('img')
    if (image) reportImage(image)
    activate(event.target, event)
  }

  /** Links answer the key by themselves. */
  function pressKey(event: KeyboardEvent) {
    if (event.target instanceof Element && event.target.matches('code')) activate(event.target, event)
  }

  function activate(pressed: Element, event: Event) {
    const element = pressed.closest<HTMLElement>('a, code[data-local-path], code[data-external-url]')
    if (!element || !surface.value?.contains(element)) return
    const target = readTarget(element)
    const open = findAction(target)
    // Only a part of the same text may be gone to, and not in a window of its own.
    if (open || event.type === 'auxclick' || !target.webLink.startsWith('#')) event.preventDefault()
    if (open) void tryToOpen(open, target)
  }

  function findAction(target: PressedTarget): (() => Promise<void> | void) | undefined {
    const { href, webLink, marked, scope, isRelative } = target
    if (props.interactive && marked) return () => openPath(marked, scope, isRelative)
    const path = props.interactive && localPathOfHref(href, { workspaceRoot: latchedRoot.value })
    if (path) return () => openPath(path, scope, localPathOf(path) === undefined)
    return isExternalWebLink(webLink) ? () => openWebLink(webLink) : undefined
  }

  function openPath(path: string, scope: LocalPathScope | undefined, isRelative: boolean): Promise<void> | void {
    if (isRelative && !scope) throw new Error(translate('desktop.shared.markdown.missingWorkspaceContext'))
    const { platformActions: actions, localPathOpenMode: mode } = props
    if (mode === 'custom' || !actions) return listeners.openLocalPath({ path, ...scope })
    if (mode === 'reveal') return actions.revealLocalFileInManager(path, scope)
    return actions.openLocalPathInSystem(path, scope)
  }

  function openWebLink(url: string): Promise<void> | void {
    const { platformActions: actions, externalUrlOpenMode: mode } = props
    return mode === 'custom' || !actions ? listeners.openExternalUrl(url) : actions.openExternalUrl(url)
  }

  async function tryToOpen(open: () => Promise<void> | void, { marked, href, webLink }: PressedTarget) {
    try {
      await open()
    } catch (error) {
      getLogger(SOURCE).error('[QuillsteadMarkdownSurface] failed to open interactive target', error, {
        localPath: marked,
        href,
        webLink,
        workspaceRoot: latchedRoot.value,
      })
      const failure = error instanceof Error && error.message ? error : translate('desktop.shared.markdown.openFailed')
      clientFeedback.error(failure, { source: SOURCE })
    }
  }

  function reportImage(image: HTMLImageElement) {
    // By the name that the text gives it: what it was loaded from may hold for a while only.
    const src = (image.dataset['source'] || image.getAttribute('src') || image.currentSrc).trim()
    const { alt, title } = image
    if (src) listeners.imageClick({ src, ...(alt && { alt }), ...(title && { title }) })
  }

  return { press, pressKey }
}

const SOURCE = 'QuillsteadMarkdownSurface'

interface PressedTarget {
  href: string
  webLink: string
  /** The path that the decoration has put on the element. */
  marked: string
  isRelative: boolean
  scope: LocalPathScope | undefined
}

function readTarget(element: HTMLElement): PressedTarget {
  const { localPath = '', externalUrl = '', pathScope, workspaceRoot } = element.dataset
  const isLink = element.matches('a')
  const href = (isLink && element.getAttribute('href')) || ''
  const isRelative = pathScope === 'relative'
  return {
    href,
    webLink: isLink ? href : externalUrl,
    marked: !href || href === '#' ? localPath : '',
    isRelative,
    scope: isRelative && workspaceRoot ? { workspaceRoot } : undefined,
  }
}
