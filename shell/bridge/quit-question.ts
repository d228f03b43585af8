import { setImmediate as nextTurn } from 'node:timers/promises'
import type { HostMessages, HostPage } from '../host/desktop-host.ts'
import { withDeadline } from '../quit/deadline.ts'
import { ALL_SENT_CHANNEL, SHELL_INTERACTIVE_CHANNEL } from './channels.ts'

/** A page that hangs must not keep the application from ending. */
const MAX_WAIT_MS = 5000

export interface QuitQuestionDependencies {
  messages: HostMessages
  /** Of the application's own windows. */
  pages(): readonly HostPage[]
}

/**
 * Answers how to wait, before the application ends, until everything has reached its owner that pages have sent: a large
 * text is on its way for a while.
 */
export function createQuitQuestion({ messages, pages }: QuitQuestionDependencies): () => Promise<void> {
  // All others have nothing to save yet, and some would never answer.
  const usable = new WeakSet<HostPage>()
  messages.on(SHELL_INTERACTIVE_CHANNEL, ({ sender }) => {
    usable.add(sender)
    const stopWatching = sender.on('document', () => {
      usable.delete(sender)
      stopWatching()
    })
  })

  async function hasSentAll(page: HostPage): Promise<void> {
    const { promise: answered, resolve } = Promise.withResolvers<void>()
    const stopListening = messages.on(ALL_SENT_CHANNEL, ({ sender }) => {
      if (sender === page) resolve()
    })
    // A document that has just ended hears no question, and has sent all.
    const stopWatching = [page.on('destroyed', resolve), page.on('document', resolve)]
    page.send(ALL_SENT_CHANNEL, null)
    await withDeadline(answered, MAX_WAIT_MS)
    stopListening()
    for (const stop of stopWatching) stop()
  }

  return async () => {
    await Promise.all(
      pages()
        .filter((page) => usable.has(page))
        .map(hasSentAll),
    )
    // The last command is still being handed to its owner.
    await nextTurn()
  }
}
