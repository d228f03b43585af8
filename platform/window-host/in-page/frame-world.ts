import { SITE_HOSTS } from '@quillstead/types/site-rules'
import { LOOSE_LINK } from './page-road.ts'

/**
 * Runs in the own world of every frame, before its scripts. These may replace built-ins to ask whenever they like, so
 * everything that decides about it was taken aside here.
 */
export function startFrameWorld(): void {
  if (window === window.top) return
  askOnlyWhenPressed()
  leaveWithoutQuestion()
  if (!location.hostname.endsWith(SITE_HOSTS)) return
  tellOfLooseLinks()
  showWhatIsMadeHere()
}

/** Questions stop the whole window. Some seconds after a press they end, so none come in a loop. */
function askOnlyWhenPressed(): void {
  const { apply } = Reflect
  const { userActivation } = navigator
  const readActive = Object.getOwnPropertyDescriptor(UserActivation.prototype, 'isActive')!.get!
  const isPressed = () => apply(readActive, userActivation, []) as boolean

  const { alert, confirm, prompt, print } = window
  window.alert = (...words) => (isPressed() ? apply(alert, window, words) : undefined)
  window.confirm = (...words) => isPressed() && apply(confirm, window, words)
  window.prompt = (...words) => (isPressed() ? apply(prompt, window, words) : null)
  window.print = () => (isPressed() ? apply(print, window, []) : undefined)

  // It prints, too.
  // oxlint-disable-next-line typescript/no-deprecated
  const { execCommand } = Document.prototype
  const { toLowerCase } = String.prototype
  // oxlint-disable-next-line typescript/no-deprecated
  Document.prototype.execCommand = function (command, ...details) {
    const name = `${command}`
    if (apply(toLowerCase, name, []) === 'print' && !isPressed()) return false
    return apply(execCommand, this, [name, ...details])
  }
}

/** Documents may save what they have when they go, but hold up nobody: they load again whenever their files change. */
function leaveWithoutQuestion(): void {
  const ignored = { value() {} }
  const silent = { get: () => '', set() {} }
  window.addEventListener(
    'beforeunload',
    (event) => void Object.defineProperties(event, { preventDefault: ignored, returnValue: silent }),
    { capture: true },
  )
}

/** Scripts save what they have made by pressing a link that stands nowhere, of which the window would hear nothing. */
function tellOfLooseLinks(): void {
  const links = HTMLAnchorElement.prototype
  const { click, dispatchEvent } = links
  const tell = ({ currentTarget, defaultPrevented }: Event) => {
    if (!defaultPrevented) window.dispatchEvent(new MouseEvent(LOOSE_LINK, { relatedTarget: currentTarget }))
  }
  const watch = (link: HTMLAnchorElement) => {
    if (!link.isConnected) link.addEventListener('click', tell, { once: true })
  }
  links.click = function () {
    watch(this)
    click.call(this)
  }
  links.dispatchEvent = function (event) {
    watch(this)
    return dispatchEvent.call(this, event)
  }
}

/** A site gets no windows, so it leads its own frame to what it has made. What can't be shown there is saved. */
function showWhatIsMadeHere(): void {
  const { open, location } = window
  const assign = location.assign.bind(location)
  window.open = (url, target, features) => {
    const isMade = /^(blob|data):/.test(`${url}`) && /^(_blank)?$/.test(target ?? '')
    if (!isMade) return open.call(window, url, target, features)
    assign(url!)
    return null
  }
}
