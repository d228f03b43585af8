import { vi } from 'vitest'
import type { HostPage } from '../../shell/host/desktop-host.ts'

/** Does what a user does in a page, and waits for what a user would wait for. */
export interface PageDriver {
  /** Waits until the page shows this text. */
  sees(text: string): Promise<void>
  /** Enters a text under this label. */
  fill(label: string, text: string): Promise<void>
  /** Presses the button with this text or name. */
  press(name: string): Promise<void>
}

export function drive(page: HostPage): PageDriver {
  const until = (what: string, script: string) =>
    vi.waitFor(async () => {
      if (await page.evaluate<boolean>(script)) return
      throw new Error(`${what} is missing in: ${await page.evaluate<string>('document.body.innerText')}`)
    })

  /** What is fading away has done its work. `find` is the body of a function that answers an element, or nothing. */
  const act = (what: string, kind: string, find: string, action: string) =>
    until(
      what,
      `(() => {
        const found = [...document.querySelectorAll(':is(${kind}):not([class*="-leave-active"] *)')]
        const element = (() => { ${find} })()
        if (!element || element.disabled) return false
        ${action}
        return true
      })()`,
    )

  return {
    // The page itself looks again and again: between two questions a short message could come and go.
    sees: (text) =>
      until(
        text,
        `(async () => {
          const isSeen = () => document.body.innerText.includes(${JSON.stringify(text)})
          for (let looks = 0; looks < 20 && !isSeen(); looks++) await new Promise((resolve) => setTimeout(resolve, 50))
          return isSeen()
        })()`,
      ),
    fill: (label, text) =>
      act(
        label,
        'input, textarea',
        `const name = ${JSON.stringify(label)}
        return found.find(({ ariaLabel, labels }) =>
          [ariaLabel, ...[...labels].map((label) => label.textContent.trim())].includes(name))`,
        `element.focus()
        element.select()
        document.execCommand('insertText', false, ${JSON.stringify(text)})`,
      ),
    press: (name) =>
      act(
        name,
        'button',
        `const name = ${JSON.stringify(name)}
        return found.findLast((button) =>
          [button.ariaLabel, button.innerText.trim()].includes(name) && button.checkVisibility())`,
        // Which closes the menu beside which it is.
        `element.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
        element.click()`,
      ),
  }
}
