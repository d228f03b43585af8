/*
 * Imitates browser tabs with a history list and a small state object per view instead of an
 * engine. Navigation asks `answers.visit` for the site, and its steps pass through `change`, which
 * updates the current entry and raises `changed`. The views share one `open` set: each adds itself
 * when created, whether by the shell or by a site, and leaves it through `end`.
 */
import { createNotices } from '@quillstead/window-host/services/notices'
import type {
  HostPage,
  HostViews,
  Rect,
  WebDownload,
  WebView,
  WebViewEvents,
  WebViewOptions,
  WebViewState,
} from '../../shell/host/desktop-host.ts'

export interface MemoryViews extends HostViews {
  /** The open tabs, oldest first. */
  all(): MemoryView[]
  /** The engine ends under its tabs. */
  endEngine(): void
}

export interface MemoryView extends WebView {
  options: WebViewOptions
  /** Where pages show it. */
  places: ReadonlyMap<HostPage, Rect>
  crash(): void
  /** The site opens another tab. */
  openWindow(url: string): MemoryView
  /** The site hands over a file. */
  download(file: WebDownload): void
  /** By itself, or with its engine. */
  end(isAlone: boolean): void
  /** The site changes something by itself. */
  change(state: Partial<WebViewState>): void
}

export interface MemoryViewAnswers {
  /** A website; a failure is one of the network, such as "net::ERR_NAME_NOT_RESOLVED". */
  visit(url: string): { title: string } | Promise<{ title: string }>
  devtools(method: string, params?: object): unknown
}

export function createMemoryViews(answers: MemoryViewAnswers): MemoryViews {
  const open = new Set<MemoryView>()

  function endEngine(): void {
    // Each `end` deletes its view from the set being walked; iteration of a Set still reaches the
    // remaining ones.
    for (const view of open) view.end(false)
  }

  return {
    available: () => true,
    async open(options) {
      return createMemoryView(options, answers, open)
    },
    async clear() {
      endEngine()
      return 0
    },
    all: () => [...open],
    endEngine,
  }
}

function createMemoryView(options: WebViewOptions, answers: MemoryViewAnswers, open: Set<MemoryView>): MemoryView {
  const notices = createNotices<WebViewEvents>()
  const places = new Map<HostPage, Rect>()
  let history = [{ url: 'about:blank', title: '' }]
  let place = 0
  let state: Omit<WebViewState, 'url' | 'title' | 'canGoBack' | 'canGoForward'> = {
    icon: '',
    loading: false,
    error: null,
    dialog: null,
  }

  function change(changes: Partial<WebViewState>): void {
    // What isn't given stays as it is: `change({ title: 'A' })` keeps the address, and `change({
    // url })` keeps the old title. A null `error` does count as given and clears the last one.
    const { url = history[place]!.url, title = history[place]!.title, ...others } = changes
    history[place] = { url, title }
    state = { ...state, ...others }
    notices.raise('changed')
  }

  function end(isAlone: boolean): void {
    // `delete` answers false the second time, so `closed` is raised once at most, and its
    // listeners no longer find the view in `all()`.
    if (open.delete(view)) notices.raise('closed', isAlone)
  }

  const view: MemoryView = {
    options,
    places,
    state: () => ({ ...state, ...history[place]!, canGoBack: place > 0, canGoForward: place < history.length - 1 }),
    async navigate(url) {
      const isFirst = history[place]!.url === 'about:blank'
      // Drops the entries ahead, and the blank start page too. From the blank page, visiting a
      // gives [a], then b gives [a, b]; going back and visiting c gives [a, c].
      history = [...history.slice(0, isFirst ? place : place + 1), { url, title: '' }]
      place = history.length - 1
      change({ loading: true, error: null })
      try {
        change({ ...(await answers.visit(url)), loading: false })
      } catch (error) {
        const { message } = error as Error
        // A failed visit becomes state and doesn't reject `navigate`: "net::ERR_NAME_NOT_RESOLVED"
        // gives the code "ERR_NAME_NOT_RESOLVED".
        change({ loading: false, error: { code: message.replace(/^net::/, ''), message } })
      }
    },
    async go(step) {
      // Clamped to the history: from the last of three entries, a step of -5 lands on the first.
      // The site isn't visited again.
      place = Math.min(Math.max(place + step, 0), history.length - 1)
      change({ error: null })
    },
    stop: async () => change({ loading: false }),
    close: async () => end(true),
    faults: async () => [],
    show: async (page, rect) => void places.set(page, rect),
    hide: async (page) => void places.delete(page),
    devtools: async <T>(method: string, params?: object) => answers.devtools(method, params) as T,
    frames: () => [],
    on: notices.on,
    // The view stays open after this; only `end` takes it out of the set.
    crash: () => notices.raise('crashed'),
    openWindow(url) {
      const opened = createMemoryView(options, answers, open)
      // The address is set before the notice, so listeners of `new-window` can read it from
      // `state()`. No visit is made.
      opened.change({ url })
      notices.raise('new-window', opened)
      return opened
    },
    download: (file) => notices.raise('download', file),
    end,
    change,
  }
  open.add(view)
  return view
}
