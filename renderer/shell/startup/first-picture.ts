import { loadRouteLocation, type Router } from 'vue-router'
import { readStoredSignIn } from '../session/stored-sign-in.ts'
import { restoreInterfaceLocale } from '../text/i18n.ts'

/** Fetches all that the first picture of the page consists of, so that nothing in it changes or jumps afterwards. */
export async function prepareFirstPicture(router: Router): Promise<void> {
  await Promise.all([loadTextsAndFont(), loadFirstScreen(router)])
}

async function loadTextsAndFont(): Promise<void> {
  await restoreInterfaceLocale()
  // The language has a say in the font. Without it the page shows another one.
  await document.fonts.load(getComputedStyle(document.body).font).catch(() => {})
}

async function loadFirstScreen(router: Router): Promise<void> {
  const wanted = router.options.history.location
  const path = !readStoredSignIn().accessToken ? '/auth' : wanted === '/' ? '/workbench/new' : wanted
  // The router meets a failure again, and has it shown in the page.
  await loadRouteLocation(router.resolve(path)).catch(() => {})
}
