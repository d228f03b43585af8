import type { HostApp } from '../host/desktop-host.ts'
import { isExternalQuillsteadDeepLinkUrl } from '../windows/deep-links.ts'

export interface LaunchReceiver {
  openDeepLink(url: string): unknown
  /** Brings a window in front of the user, and opens one when there is none. */
  showWindow(): unknown
}

export interface HeldLaunches {
  /** Hands over what has waited, and from then on everything at once. */
  deliverTo(receiver: LaunchReceiver): void
}

/**
 * Takes the launches and links that reach this instance because it runs already, and the link that has started it. They
 * may come at any moment of the start and wait until somebody can show them.
 */
export function holdLaunches(app: Pick<HostApp, 'on'>, ownCommandLine: readonly string[]): HeldLaunches {
  let waiting: ((receiver: LaunchReceiver) => void)[] = []
  let receiver: LaunchReceiver | null = null

  function receive(launch: (receiver: LaunchReceiver) => void): void {
    if (receiver) launch(receiver)
    else waiting.push(launch)
  }

  app.on('second-instance', (commandLine) => {
    const link = commandLine.find(isExternalQuillsteadDeepLinkUrl)
    receive((receiver) => {
      if (link) receiver.openDeepLink(link)
      receiver.showWindow()
    })
  })
  app.on('open-url', (event, url) => {
    if (!isExternalQuillsteadDeepLinkUrl(url)) return
    event.preventDefault()
    receive((receiver) => receiver.openDeepLink(url))
  })

  const ownLink = ownCommandLine.find(isExternalQuillsteadDeepLinkUrl)
  if (ownLink) receive((receiver) => receiver.openDeepLink(ownLink))

  return {
    deliverTo(next) {
      receiver = next
      const launches = waiting
      waiting = []
      for (const launch of launches) launch(next)
    },
  }
}
