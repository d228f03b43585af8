/*
 * Takes one window through two accounts: the first looks at its connected model and signs out, bea
 * signs in and must find no trace of it, and then the first account returns to find its connection
 * still there. Absence is checked both in the page's markup and in the provider list that the
 * application answers. The steps build on one another, so their order matters.
 */
import { TEST_MODEL } from '@quillstead/test-model-provider/server'
import type { ModelProviderRow } from '@quillstead/types/model-connections'
import { beforeAll, expect, it } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { openChat, type Window } from '../conversation/chat-window.ts'
import { ACCOUNT, signInByCode, signOut } from '../page/open-window.ts'
import { temporaryFolder } from '../shell/running-application.ts'

beforeAll(prepareBuild)

const BEA = "Open bea's user profile"

async function connectionsOf({ call }: Window): Promise<string[]> {
  const { providers } = await call<{ providers: ModelProviderRow[] }>('model_connection_list', {})
  // A row with revision 0 is a provider without a connection. Bea may well be offered some of
  // those, and her list is empty all the same.
  return providers.filter(({ connection_revision }) => connection_revision > 0).map(({ name }) => name)
}

/** The page at this very moment. What is fading away belongs to whoever closed it, and a test is faster than that. */
function contentOf({ page }: Window): Promise<string> {
  // Works on a copy, so taking out the elements that are fading doesn't disturb the page itself.
  return page.evaluate(`(() => {
    const body = document.body.cloneNode(true)
    for (const leaving of body.querySelectorAll('[class*="-leave-active"]')) leaving.remove()
    return body.innerHTML
  })()`)
}

it('who signs in next sees nothing of the models that another account has connected', async () => {
  const { user } = await openChat(await temporaryFolder())
  await user.press(ACCOUNT)
  await user.press('Account settings')
  await user.press('Models & providers')
  await user.sees(`Studio · ${TEST_MODEL}`)
  await user.press('Back to app')
  await user.sees(TEST_MODEL)

  await signOut(user)
  await signInByCode(user, 'bea@mail.test')
  expect(await contentOf(user)).not.toContain(TEST_MODEL)
  await user.press(BEA)
  await user.press('Account settings')
  await user.press('Models & providers')
  // Waits for the count first: the checks for absence below would also pass on a section that
  // isn't drawn yet.
  await user.sees('0 configured, ')
  expect(await contentOf(user)).not.toContain('Studio')
  expect(await contentOf(user)).not.toContain(TEST_MODEL)
  expect(await connectionsOf(user)).toEqual([])
  await user.press('Back to app')

  // The profile button is named after whoever is signed in, so bea's has to be given here.
  await signOut(user, BEA)
  await signInByCode(user)
  await user.sees(TEST_MODEL)
  expect(await connectionsOf(user)).toEqual(['Studio'])
  await user.quit()
})
