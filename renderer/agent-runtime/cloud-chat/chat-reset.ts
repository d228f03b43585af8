/** Part of the page's first script, which knows nothing of the chat: its store comes when somebody first opens it. */

let stopAnswer = () => {}

/** Called by the store with how it ends what it shows as being written. */
export function onAuthExpiry(stop: () => void): void {
  stopAnswer = stop
}

export function resetChatStateForAuthExpiry(): void {
  stopAnswer()
}
