import type { HostDialogs } from '../shell/host/desktop-host.ts'
import type { Mail } from './cloud/accounts/mail-codes.ts'

/** Shows the codes that the cloud service would mail, for as long as they are of use. */
export interface CodeNotices {
  show(mail: Mail): void
  /** Whoever has used a code needs none of those any more that were asked for before, such as for a mistyped address. */
  withdraw(): void
}

/** For whoever has no window to show a notice in. */
export type ShowNotice = (...notice: Parameters<HostDialogs['notice']>) => (() => void) | undefined

export function createCodeNotices(showNotice: ShowNotice): CodeNotices {
  const shown = new Map<string, () => void>()

  return {
    show({ to, purpose, subject, code, lifetimeMs }) {
      const key = `${purpose} ${to}`
      shown.get(key)?.()
      // Nothing but the code, so that it can be copied.
      const takeAway = showNotice(null, { title: subject, text: code, isCode: true })
      const end = () => {
        clearTimeout(expiry)
        shown.delete(key)
        takeAway?.()
      }
      const expiry = setTimeout(end, lifetimeMs).unref()
      shown.set(key, end)
    },

    withdraw() {
      for (const end of shown.values()) end()
    },
  }
}
