/*
 * Switches one window between two accounts and checks that the second sees nothing of the first
 * one's conversation, neither on the start page nor by its address. The first account then comes
 * back and finds its messages again, including the one that failed.
 */
import type { ModelProviderRow } from '@quillstead/types/model-connections'
import { beforeAll, expect, it, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { signInByCode, signOut } from '../page/open-window.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { click, hears, openChat, rowsOf, say } from './chat-window.ts'

beforeAll(prepareBuild)

it('nobody sees what another account has said, or was about to say', async () => {
  const { user } = await openChat(await temporaryFolder())
  await say(user, 'Ann asks')
  await hears(user, 'Done.')
  const { providers } = await user.call<{ providers: ModelProviderRow[] }>('model_connection_list', {})
  const { connection_id: connectionId } = providers.find(({ name }) => name === 'Studio')!
  // Without this connection the next message can't be sent, which leaves a failed one in the
  // conversation.
  await user.call('model_connection_delete', { connectionId })
  await say(user, 'Ann tries')
  await user.sees('Send failed')
  await user.fill('Task request', 'Ann thinks')
  const address = await user.page.evaluate<string>('location.pathname')

  await signOut(user)
  await signInByCode(user, 'bea@mail.test')
  const seen = () => user.page.evaluate<string>('document.body.innerHTML')
  await user.sees('Appears after you send your first request')
  // What the first account wrote begins with `Ann `, so one search will do. The markup also has
  // text that isn't displayed.
  expect(await seen()).not.toContain('Ann ')
  await user.page.evaluate(`location.assign(${JSON.stringify(address)})`)
  await user.sees('Conversation failed to load')
  expect(await seen()).not.toContain('Ann ')

  await signOut(user, "Open bea's user profile")
  await signInByCode(user)
  await click(user, 'Ann asks')
  // The question, its answer and the failed message; the draft is no row.
  await vi.waitFor(async () => expect(await rowsOf(user)).toHaveLength(3))
  expect((await rowsOf(user)).at(-1)).toContain('Ann tries')
  await user.quit()
})
