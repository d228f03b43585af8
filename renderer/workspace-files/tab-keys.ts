/** Listens on a tab list: arrows, Home and End press the tab to which they lead. */
export function pressTabByKey(event: KeyboardEvent): void {
  const { currentTarget, key, target } = event
  if (!(currentTarget instanceof HTMLElement)) return
  const tabs = [...currentTarget.querySelectorAll<HTMLElement>('[role="tab"]:enabled')]
  const index = tabs.findIndex((tab) => tab === target)
  if (index < 0) return
  const next: Partial<Record<string, HTMLElement>> = {
    Home: tabs[0],
    End: tabs.at(-1),
    ...(tabs.length > 1 && { ArrowLeft: tabs.at(index - 1), ArrowRight: tabs[(index + 1) % tabs.length] }),
  }
  const tab = next[key]
  if (!tab) return
  event.preventDefault()
  tab.focus()
  tab.click()
}
