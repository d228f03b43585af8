import type { HostDialogs } from '../shell/host/desktop-host.ts'
import type { Mail } from './cloud/accounts/mail-codes.ts'

/** Shows the codes that the cloud service would mail, for as long as they are of use. */
export interface CodeNotices {
  show(mail: Mail): void
  withdraw(to: string, purpose: Mail['purpose']): void
}

/** For whoever has no window to show a notice in. */
export type ShowNotice = (...notice: Parameters<HostDialogs['notice']>) => (() => void) | undefined

export function createCodeNotices(showNotice: ShowNotice): CodeNotices {
  const shown = new Map<string, () => void>()

  function withdraw(to: string, purpose: Mail['purpose']): void {
    shown.get(`${purpose} ${to}`)?.()
  }

  return {
    show({ to, purpose, subject, code, lifetimeMs }) {
      withdraw(to, purpose)
      // Nothing but the code, so that it can be copied.
      const takeAway = showNotice(null, { title: subject, text: code, isCode: true })
      const expiry = setTimeout(() => withdraw(to, purpose), lifetimeMs).unref()
      shown.set(`${purpose} ${to}`, () => {
        clearTimeout(expiry)
        shown.delete(`${purpose} ${to}`)
        takeAway?.()
      })
    },
    withdraw,
  }
}
