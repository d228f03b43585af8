import type { translate } from '../text/translate.ts'
import {
  findInteractiveTargets,
  isExternalWebLink,
  localPathOf,
  parseExternalUrl,
  type InteractiveTarget,
} from './interactive-targets.ts'

export interface DecorationContext {
  /** Paths that don't begin at a root count only in a workspace. */
  workspaceRoot: string
  interactive: boolean
  externalUrlOpenMode: 'system' | 'custom'
  localPathOpenMode: 'system' | 'reveal' | 'custom'
  /** The text still grows, so that what ends a piece of it may be half of something. */
  streaming: boolean
  translate: typeof translate
}

/** Makes the links and paths of a rendered text open things. Running it again changes only what is new. */
export function decorateMarkdown(surface: HTMLElement, context: DecorationContext): void {
  decorateAnchors(surface, context)
  decorateInlineCode(surface, context)
  if (context.interactive) linkifyTextNodes(surface, context)
}

export function decorateAnchors(surface: HTMLElement, context: DecorationContext): void {
  for (const link of surface.querySelectorAll('a')) {
    const marked = link.dataset['localPath']
    // Its address is away while the pointer is on it.
    if (marked && !link.hasAttribute('href')) continue
    const href = link.getAttribute('href') ?? ''
    const named = href === '#' && marked ? marked : localPathOfHref(href, context)
    const path = context.interactive ? named : undefined
    if (path) {
      const marks = localPathMarks(path, context)
      setAttributes(link, { ...marks, 'data-external-url': null, href: '#', target: null, rel: null })
    } else {
      // A path that is no longer offered stays in the link, to be found again.
      const target = href === '#' && marked ? marked : href
      if (target !== href) link.setAttribute('href', target)
      setAttributes(link, NO_LOCAL_PATH)
      if (isExternalWebLink(target)) {
        const newWindow = context.externalUrlOpenMode === 'system'
        setAttributes(link, {
          'data-external-url': target,
          target: newWindow ? '_blank' : null,
          rel: newWindow ? 'noopener noreferrer' : null,
          title: webLinkTitle(context),
        })
      } else {
        setAttributes(link, { 'data-external-url': null, target: null, rel: null, title: null })
        if (/^\s*https?:/i.test(target)) link.removeAttribute('href')
      }
    }
    setAttributes(link, { 'data-link-label': labelOf(link, context) })
  }
}

export function decorateInlineCode(surface: HTMLElement, context: DecorationContext): void {
  for (const code of surface.querySelectorAll('code')) {
    const text = code.textContent.trim()
    if (!text || code.closest('pre, a')) continue
    const isUrl = isExternalWebLink(text)
    const path = !isUrl && context.interactive ? localPathOf(text, pathOptions(context)) : undefined
    const isActive = isUrl || path !== undefined
    setAttributes(code, {
      ...(path ? localPathMarks(path, context) : NO_LOCAL_PATH),
      'data-external-url': isUrl ? text : null,
      ...(isUrl ? { title: webLinkTitle(context) } : !path && { title: null }),
      role: isActive ? 'link' : null,
      tabindex: isActive ? '0' : null,
    })
    code.classList.toggle('interactive-inline-code', isActive)
    code.classList.toggle('interactive-inline-code-url', isUrl)
    code.classList.toggle('interactive-inline-code-path', path !== undefined)
  }
}

export function linkifyTextNodes(surface: HTMLElement, context: DecorationContext): void {
  const texts = document.createTreeWalker(surface, NodeFilter.SHOW_TEXT)
  const found: [Text, InteractiveTarget[]][] = []
  while (texts.nextNode()) {
    const node = texts.currentNode as Text
    if (!node.data.trim() || node.parentElement?.closest(WITHOUT_LINKS)) continue
    const targets = findInteractiveTargets(node.data, { allowRelativeLocalPaths: context.workspaceRoot !== '' })
    const whole = context.streaming ? targets.filter(({ end }) => !MAY_GO_ON.test(node.data.slice(end))) : targets
    if (whole.length > 0) found.push([node, whole])
  }
  for (const [node, targets] of found) linkifyTextNode(node, targets, context)
}

function linkifyTextNode(node: Text, targets: InteractiveTarget[], context: DecorationContext): void {
  const parts: (string | Node)[] = []
  let end = 0
  for (const target of targets) {
    parts.push(node.data.slice(end, target.start), createLink(target, context))
    end = target.end
  }
  parts.push(node.data.slice(end))
  node.replaceWith(...parts.filter((part) => part !== ''))
}

/** Says beside a link where it leads, if its text doesn't, or names another place than that. */
function labelOf(link: HTMLAnchorElement, context: DecorationContext): string | null {
  if (link.matches('.local-path-link')) return linkLabel('localPath', context)
  if (link.matches('.external-url-link')) return linkLabel('externalUrl', context)
  const promised = parseExternalUrl(link.textContent)
  const target = parseExternalUrl(link.dataset['externalUrl'] ?? '')
  return promised && target && promised.host !== target.host ? target.host : null
}

function createLink({ kind, text, value }: InteractiveTarget, context: DecorationContext): HTMLAnchorElement {
  const link = document.createElement('a')
  // As in the other links, the text has an element of its own: the label behind it stays on its last line.
  link.append(Object.assign(document.createElement('span'), { textContent: text }))
  link.className = kind === 'localPath' ? 'local-path-link' : 'external-url-link'
  const newWindow = kind === 'externalUrl' && context.externalUrlOpenMode === 'system'
  setAttributes(link, {
    'data-link-label': linkLabel(kind, context),
    ...(kind === 'localPath'
      ? { ...localPathMarks(value, context), href: '#' }
      : { 'data-external-url': value, href: value, title: webLinkTitle(context) }),
    ...(newWindow && { target: '_blank', rel: 'noopener noreferrer' }),
  })
  return link
}

/** Behind a target at the end of a text that grows: the dot of "https://www." needn't be that of a sentence. */
const MAY_GO_ON = /^[.,;:!?')\]}]*$/

/** Formulas, drawings and controls have texts of their own. */
const WITHOUT_LINKS = 'a, code, pre, button, svg, math, .katex, figure'

const NO_LOCAL_PATH = { 'data-local-path': null, 'data-path-scope': null, 'data-workspace-root': null }

/** A link in markdown writes the spaces and letters of a path in the way of addresses. */
export function localPathOfHref(href: string, context: Pick<DecorationContext, 'workspaceRoot'>): string | undefined {
  if (!href || href.startsWith('#')) return undefined
  const file = href.replace(PLACE_IN_DOCUMENT, '')
  const path = decoded(file.trim()).replaceAll(' ', SPACE)
  const isFile = context.workspaceRoot !== '' && !/[?#]/.test(file) && RELATIVE_PATH.test(path)
  return (localPathOf(path, pathOptions(context)) ?? (isFile ? path : undefined))?.replaceAll(SPACE, ' ')
}

/** In running text a path ends at its first space. A link says where it ends. */
const SPACE = '\ue000'
/**
 * In running text, "server.log" and "and/or" may be something else. A link without a scheme leads to a file, unless it
 * begins with a host or is somebody's mail address.
 */
const RELATIVE_PATH = /^(?!www\.)(?:\.?[^\s./\\:<>|"*@]+\/[^\s\\:<>|"*@]*|[^\s/\\:<>|"*@]+)$/i
/** "plan.md#roof" is the file "plan.md", and "server.log:12" is "server.log". */
const PLACE_IN_DOCUMENT = /(?<=\.[a-z\d]{1,10})(?:#[^/]*|:\d+(?:[:-]\d+)?)$|#L\d+(?:-L?\d+)?$/i

function decoded(href: string): string {
  try {
    return decodeURIComponent(href)
  } catch {
    return href
  }
}

function pathOptions({ workspaceRoot }: Pick<DecorationContext, 'workspaceRoot'>) {
  const inWorkspace = workspaceRoot !== ''
  return { allowRelativeLocalPaths: inWorkspace, allowProjectRelativeLocalPaths: inWorkspace }
}

function localPathMarks(path: string, context: DecorationContext) {
  const isRelative = localPathOf(path) === undefined
  const reveals = context.localPathOpenMode === 'reveal'
  return {
    'data-local-path': path,
    'data-path-scope': isRelative ? 'relative' : null,
    'data-workspace-root': isRelative ? context.workspaceRoot || null : null,
    title: context.translate(`desktop.shared.markdown.${reveals ? 'openInFileManager' : 'openFile'}`),
  }
}

function webLinkTitle({ externalUrlOpenMode, translate }: DecorationContext): string {
  return externalUrlOpenMode === 'custom'
    ? translate('desktop.shared.markdown.openInBuiltInBrowser')
    : translate('desktop.shared.markdown.openInBrowser')
}

function linkLabel(kind: InteractiveTarget['kind'], { translate }: DecorationContext): string {
  return kind === 'localPath'
    ? translate('desktop.shared.markdown.folderLabel')
    : translate('desktop.shared.markdown.browserLabel')
}

/** Null takes an attribute away. */
function setAttributes(element: Element, attributes: Record<string, string | null>): void {
  for (const [name, value] of Object.entries(attributes)) {
    if (value === null) element.removeAttribute(name)
    else if (element.getAttribute(name) !== value) element.setAttribute(name, value)
  }
}
