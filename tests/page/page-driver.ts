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
  /** `find` is the body of a function that answers an element, or something false. */
  const act = (what: string, find: string, action: string) =>
    vi.waitFor(async () => {
      const isDone = await page.evaluate<boolean>(`(() => {
        const element = (() => { ${find} })()
        if (!element || element.disabled) return false
        ${action}
        return true
      })()`)
      if (!isDone) throw new Error(`${what} is missing in: ${await page.evaluate<string>('document.body.innerText')}`)
    })

  return {
    sees: (text) => act(text, `return document.body.innerText.includes(${JSON.stringify(text)}) && document.body`, ''),
    fill: (label, text) =>
      act(
        label,
        `const name = ${JSON.stringify(label)}
        return [...document.querySelectorAll('input, textarea')].find(({ ariaLabel, labels }) =>
          [ariaLabel, ...[...labels].map((label) => label.textContent.trim())].includes(name))`,
        `element.focus()
        element.select()
        document.execCommand('insertText', false, ${JSON.stringify(text)})`,
      ),
    press: (name) =>
      act(
        name,
        `const name = ${JSON.stringify(name)}
        return [...document.querySelectorAll('button')]
          .findLast((button) => [button.ariaLabel, button.innerText.trim()].includes(name) && button.checkVisibility())`,
        'element.click()',
      ),
  }
}
