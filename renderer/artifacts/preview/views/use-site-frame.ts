import { readSiteNotice, SITE_BACK, SITE_CHANGED, type SiteFile } from '@quillstead/types/site-messages'
import { onBeforeUnmount, onMounted, shallowRef, type ShallowRef } from 'vue'

/**
 * Keeps a site alive in its frame. One whose script never ends doesn't hear that it has changed, and a new frame would
 * hang with it: the engine ends it once nobody shows it any more. So the frame is taken away for a while (`isAway`).
 */
export function useSiteFrame(
  frame: Readonly<ShallowRef<HTMLIFrameElement | null>>,
  mayHang: () => boolean,
  openFile: (path: string) => void,
  saveFile: (file: SiteFile) => void,
) {
  const isAway = shallowRef(false)
  /** The hosts from which the page was kept from loading anything. */
  const notLoaded = shallowRef<readonly string[]>([])
  /** What the site hasn't got, though the frame was led there. */
  const missingPage = shallowRef<string | null>(null)
  const place = shallowRef({ place: '', canGoBack: false })
  let refused = new Set<string>()
  let sign: ReturnType<typeof setTimeout> | undefined
  let pause: ReturnType<typeof setTimeout> | undefined
  /** Before that a document doesn't hear of changes, though it may have read files already. */
  let hasBegun = false
  let isOutdated = false

  function expectSign() {
    clearTimeout(sign)
    if (mayHang()) sign = setTimeout(restart, LONGEST_SILENCE_MS)
  }

  function reload() {
    if (isAway.value) return
    isOutdated = !hasBegun
    hasBegun = false
    frame.value?.contentWindow?.postMessage(SITE_CHANGED, '*')
    expectSign()
  }

  function restart() {
    isAway.value = true
    hasBegun = false
    isOutdated = false
    pause = setTimeout(() => (isAway.value = false), PAUSE_MS)
  }

  function hear({ source, data }: MessageEvent) {
    if (!source || source !== frame.value?.contentWindow) return
    const notice = readSiteNotice(data)
    if (notice === 'site-begins') {
      clearTimeout(sign)
      refused = new Set()
      missingPage.value = null
      hasBegun = true
      if (isOutdated) reload()
    } else if (notice && 'linkedFile' in notice) {
      // Scripts could say it at any time. What the user does in a frame counts here, too.
      if (!navigator.userActivation.isActive) return
      openFile(notice.linkedFile)
      forgetHoveredAddress()
    } else if (notice && 'madeFile' in notice) {
      // Nor does it count what the user does beside the frame.
      if (navigator.userActivation.isActive && document.activeElement === frame.value) saveFile(notice.madeFile)
    } else if (notice && 'missingPage' in notice) {
      missingPage.value = notice.missingPage
    } else if (notice && 'place' in notice) {
      place.value = notice
    } else if (notice) {
      refused.add(notice.notLoaded)
      // What the last document was refused stays in view until this one has loaded.
      notLoaded.value = [...new Set([...notLoaded.value, ...refused])]
    }
  }

  onMounted(() => {
    window.addEventListener('message', hear)
    expectSign()
  })
  onBeforeUnmount(() => {
    window.removeEventListener('message', hear)
    clearTimeout(sign)
    clearTimeout(pause)
  })

  return {
    isAway,
    notLoaded,
    missingPage,
    place,
    goBack: () => frame.value?.contentWindow?.postMessage(SITE_BACK, '*'),
    loaded: () => void (notLoaded.value = [...refused]),
    reload,
  }
}

/**
 * The pointer is on a link whose frame is about to go. The engine would go on writing its address over a corner of the
 * window, until the page itself has another link under the pointer or the focus.
 */
function forgetHoveredAddress(): void {
  const link = document.createElement('a')
  link.href = '#'
  link.style.position = 'fixed'
  document.body.append(link)
  link.focus({ preventScroll: true })
  requestAnimationFrame(() => link.remove())
}

const LONGEST_SILENCE_MS = 5000
/** The engine needs up to three seconds. */
const PAUSE_MS = 4000
