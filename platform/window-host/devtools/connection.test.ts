import { PassThrough } from 'node:stream'
import { expect, test, vi } from 'vitest'
import { connectDevtools } from './connection.ts'

function connected() {
  const requests = new PassThrough()
  const replies = new PassThrough()
  const sent: { id: number; method: string; sessionId?: string }[] = []
  requests.on('data', (chunk) => {
    for (const text of String(chunk).split('\0').filter(Boolean)) sent.push(JSON.parse(text))
  })
  const reply = (message: object) => replies.write(`${JSON.stringify(message)}\0`)
  return { connection: connectDevtools({ requests, replies }), sent, replies, reply }
}

test('answers find their calls however the pipe cuts them', async () => {
  const { connection, sent, replies } = connected()
  const calls = [connection.engine.send('Browser.getVersion'), connection.session('page').send('Page.reload')]
  await vi.waitFor(() => expect(sent).toHaveLength(2))
  expect(sent[1]).toMatchObject({ method: 'Page.reload', sessionId: 'page' })

  const version = { id: sent[0]!.id, result: { product: '漢字' } }
  const refusal = { id: sent[1]!.id, sessionId: 'page', error: { code: -32000, message: 'No page' } }
  const bytes = Buffer.from(`${JSON.stringify(refusal)}\0${JSON.stringify(version)}\0`)
  const cut = bytes.indexOf('漢') + 1
  replies.write(bytes.subarray(0, cut))
  replies.write(bytes.subarray(cut))
  await expect(calls[0]).resolves.toEqual({ product: '漢字' })
  await expect(calls[1]).rejects.toMatchObject({ message: 'Page.reload: No page', code: -32000 })
})

test('a page that goes away takes its calls with it, the end of the engine all others', async () => {
  const { connection, reply, replies } = connected()
  const page = connection.session('page')
  const [pageCall, engineCall] = [page.send('Page.enable'), connection.engine.send('Browser.getVersion')]
  engineCall.catch(() => {})
  reply({ method: 'Target.detachedFromTarget', params: { sessionId: 'page' } })
  await expect(pageCall).rejects.toMatchObject({ code: 'CLOSED' })
  await page.closed
  await expect(page.send('Page.enable')).rejects.toMatchObject({ code: 'CLOSED' })

  replies.destroy()
  await expect(engineCall).rejects.toMatchObject({ code: 'CLOSED' })
  await expect(connection.session('later').send('Page.enable')).rejects.toMatchObject({ code: 'CLOSED' })
})
