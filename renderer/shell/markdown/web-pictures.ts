import { inject, type InjectionKey, provide, reactive } from 'vue'

/**
 * The sites that the user lets load pictures. Whoever asks a site for one tells it the whole address, and that may hold
 * anything that the agent, or the author of a text, has put there.
 */
export interface WebPictures {
  /** Whether nobody would hear of it, or only a site that is allowed. */
  mayLoad(source: string): boolean
  allowSiteOf(source: string): void
}

/** The site that a picture would be asked for, also a film or a sound. Null for what comes from this computer. */
export function siteOfPicture(source: string): string | null {
  // The engine reads it in the same way.
  const url = URL.parse(source, document.baseURI)
  return url && /^https?:$/.test(url.protocol) && url.origin !== location.origin ? url.host : null
}

const WEB_PICTURES: InjectionKey<WebPictures> = Symbol('web pictures')

/** Below the calling component each conversation has sites of its own, as long as the component stays. */
export function provideWebPictures(conversationId: () => string = () => ''): WebPictures {
  const pictures = createWebPictures(conversationId)
  provide(WEB_PICTURES, pictures)
  return pictures
}

/** Has all pictures below the calling component know the same sites, unless more than those do already. */
export function shareWebPictures(): WebPictures {
  const pictures = useWebPictures()
  provide(WEB_PICTURES, pictures)
  return pictures
}

/** Those of the conversation around the calling component, or else of its own. */
export function useWebPictures(): WebPictures {
  return inject(WEB_PICTURES, () => createWebPictures(() => ''), true)
}

function createWebPictures(conversationId: () => string): WebPictures {
  const allowed = reactive(new Set<string>())
  const nameOf = (site: string): string => `${conversationId()} ${site}`
  return {
    mayLoad(source) {
      const site = siteOfPicture(source)
      return site === null || allowed.has(nameOf(site))
    },
    allowSiteOf(source) {
      const site = siteOfPicture(source)
      if (site !== null) allowed.add(nameOf(site))
    },
  }
}
