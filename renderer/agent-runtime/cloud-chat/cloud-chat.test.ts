/*
 * Checks how chat requests are written, how a streamed answer is read and repeated, and how the
 * archive is read, all against replies that `installApi` gives in place of the network.
 * `installAnswers` lines up replies for successive requests and returns the list of requests seen.
 * `talk` then listens to a whole answer under fake timers, so waiting between attempts takes no
 * real time but can be measured. Because those timers stay on after `talk`, the hook after each
 * test has to bring back the real clock.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { configureHttpAuth } from '../../shell/http/auth-config.ts'
import { API, installApi, reply, type SeenRequest, signIn } from '../../shell/http/http.fixture.ts'
import { chatApiService } from './chat-api-service.ts'
import { chatRepository } from './chat-repository.ts'
import { ChatRequestBuilder, type ChatStreamRequest } from './chat-request-builder.ts'

afterEach(() => {
  vi.useRealTimers()
  configureHttpAuth({ onAuthError: undefined })
})

const FILE = '0f0e0d0c-1111-4111-8111-111111111111'

test('writes a message as the form that the service takes', () => {
  // Spreading a form gives its name and value pairs in the order they were added, so the first
  // comparison checks the order too.
  const fieldsOf = (request: ChatStreamRequest) => [...ChatRequestBuilder.buildFormData(request)]
  // An empty agent falls back to a default, absent ids are sent as empty text, and a file without
  // an id leaves no `file_ids` field at all.
  expect(fieldsOf({ message: 'Hi', agent_id: '', files: [{ name: 'lost' }] })).toEqual([
    ['content', 'Hi'],
    ['conversation_id', ''],
    ['project_id', ''],
    ['agent_id', 'quillstead'],
    ['skip_user_message', 'false'],
  ])
  const parts = [{ type: 'text', text: 'Hi' }]
  const full = { message: parts, model: 'm', skip_user_message: true, files: [{ file_id: FILE }] }
  expect(Object.fromEntries(fieldsOf(full))).toMatchObject({
    content: JSON.stringify(parts),
    model: 'm',
    skip_user_message: 'true',
    file_ids: JSON.stringify([FILE]),
  })
})

/** Replies of these pieces, in turn; an error breaks the reply off. The last one answers all further requests. */
function installAnswers(...answers: (number | (string | Error)[])[]): SeenRequest[] {
  return installApi(() => {
    // The last answer is never taken out, so a single 503 answers however many attempts follow.
    const answer = answers.length > 1 ? answers.shift()! : answers[0]!
    if (typeof answer === 'number') return reply({ message: `Refused ${answer}` }, answer)
    // A copy, since the last answer may serve several requests and `shift` would leave nothing for
    // the second.
    const pieces = [...answer]
    const body = new ReadableStream<Uint8Array>({
      // Hands out one piece per pull. Erroring a stream discards what is still queued in it, so a
      // break must not come before the earlier piece has been read.
      pull(controller) {
        const piece = pieces.shift()
        if (piece === undefined) controller.close()
        else if (piece instanceof Error) controller.error(piece)
        else controller.enqueue(new TextEncoder().encode(piece))
      },
    })
    return new Response(body)
  })
}

/** What the agent has said, and how it ended. Time passes as it is needed. */
async function talk(request: Partial<ChatStreamRequest> = {}) {
  // Must come before the chat begins: its timers and `startedAt` have to use the same fake clock.
  vi.useFakeTimers()
  const types: string[] = []
  const startedAt = Date.now()
  // Not awaited here, because the answer may depend on timers that run only further down.
  const end = (async () => {
    for await (const { type } of chatApiService.chat({ message: 'Hi', ...request })) types.push(type)
  })()
  // Attached before time moves on, so a failure during the timers already has a handler and isn't
  // reported as an unhandled rejection.
  const failure = end.then(
    () => undefined,
    (error: unknown) => String((error as Error).message),
  )
  // Runs every timer that is left, so one still waiting after the answer has ended would also add
  // to `seconds`.
  await vi.runAllTimersAsync()
  return { types, failure: await failure, seconds: (Date.now() - startedAt) / 1000 }
}

const broken = new Error('network changed')

// Each row holds a title, the replies, the expected outcome and the number of requests. Three
// replies of 503 cost 6 seconds of waiting before the fourth request succeeds, while 400 isn't
// repeated. Records heard before a break stay heard: a break on all four attempts gives `a` four
// times. In the first row, `{"ty` and `pe":"c"}` arrive separately and make one record, and `late`
// is dropped because it follows `done`.
test.each<[string, Parameters<typeof installAnswers>, object, number]>([
  [
    'records in lines, whole or in pieces, until the last one',
    [['data: {"type":"a"}\r\n\ndata: \n{"type":"b"}\n{"ty', 'pe":"c"}\nno json\n{"type":"done"}\n{"type":"late"}\n']],
    { types: ['a', 'b', 'c', 'done'], failure: undefined },
    1,
  ],
  ['nothing of a line that has no end', [['{"type":"a"}\n{"type":"b"}']], { types: ['a'] }, 1],
  ['an answer after a service in trouble', [503, 503, 503, ['{"type":"a"}\n']], { types: ['a'], seconds: 6 }, 4],
  ['the reason of a service that stays in trouble', [503], { types: [], failure: 'Refused 503', seconds: 6 }, 4],
  ['a refusal at once', [400], { failure: 'Refused 400', seconds: 0 }, 1],
  [
    'an answer that breaks off from its beginning',
    [['{"type":"a"}\n', broken], ['{"type":"b"}\n']],
    { types: ['a', 'b'], seconds: 1 },
    2,
  ],
  ['an end of trying', [['{"type":"a"}\n', broken]], { types: ['a', 'a', 'a', 'a'], failure: 'network changed' }, 4],
])('hears %s', async (_, answers, expected, requests) => {
  const seen = installAnswers(...answers)
  expect(await talk()).toMatchObject(expected)
  expect(seen).toHaveLength(requests)
  expect(seen[0]!.url).toBe(`${API}/api/v1/chat/stream`)
})

test('gives up an answer that falls silent, and sends nothing again', async () => {
  // This body neither delivers nor closes, so only a time limit can end it: after 60 seconds, with
  // some message, and without a second request.
  const seen = installApi(() => new Response(new ReadableStream({ start() {} })))
  expect(await talk()).toMatchObject({ failure: expect.stringMatching(/./), seconds: 60 })
  expect(seen).toHaveLength(1)
})

test('whoever stops it isn’t sent again', async () => {
  const over = new AbortController()
  const seen = installApi(() => {
    // Aborts once the request is under way. The reply never settles, so the signal alone has to
    // end the talk.
    over.abort()
    return new Promise<Response>(() => {})
  })
  expect(await talk({ signal: over.signal })).toMatchObject({ types: [], seconds: 0 })
  expect(seen).toHaveLength(1)
})

test('renews an expired sign-in once', async () => {
  // Every request is refused with 401, the renewed one included. Exactly two requests therefore
  // show that renewal isn't tried again.
  const seen = installAnswers(401)
  signIn(async () => 'access-2')
  expect(await talk()).toMatchObject({ types: [], seconds: 0 })
  expect(seen.map(({ headers }) => headers.get('Authorization'))).toEqual(['Bearer access-1', 'Bearer access-2'])
})

test('reads the archive, and shows nothing where that fails', async () => {
  const conversation = { id: 'c', created_at: '2030-01-01T00:00:00Z', runtime_owner: 'rust_agent_v1' }
  // The keys include the query, so a request with other parameters misses the table and gets a
  // body with status 500.
  const answers: Record<string, object> = {
    '/conversation-archive?project_id=p': { status: 200, data: { conversations: [conversation] } },
    '/conversations/c/messages?page=2&page_size=10': {
      data: { messages: [{ id: 'm', role: 'user' }], total: 25, page: 2, page_size: 10 },
    },
    '/conversations/c/title?title=a+b': { status: 200 },
  }
  const seen = installApi(({ url }) => {
    const answer = answers[url.replace(`${API}/api/v1/chat`, '')]
    return answer ? reply(answer) : reply({ status: 500 })
  })
  // The date text becomes milliseconds, and missing fields are filled in, among them a title that
  // isn't empty.
  expect(await chatRepository.getConversations('p')).toMatchObject([
    { id: 'c', created_at: Date.UTC(2030, 0), mode: 'general', message_count: 0, title: expect.stringMatching(/./) },
  ])
  // 25 messages at 10 a page reach into a third page, so page 2 still has more after it.
  expect(await chatRepository.getMessages('c', 2)).toMatchObject({ messages: [{ id: 'm' }], hasMore: true })
  expect(await chatRepository.updateConversation('c', { title: 'a b' })).toBe(true)
  expect(seen.at(-1)!.init.method).toBe('PUT')

  // From here on the paths aren't in the table: each call gives the empty value of its kind
  // instead of throwing.
  expect(await chatRepository.getConversations('other')).toEqual([])
  expect(await chatRepository.getConversation('c')).toBeNull()
  expect(await chatRepository.deleteConversation('c')).toBe(false)
  expect(await chatRepository.getMessages('other')).toMatchObject({ messages: [], pageSize: 10, hasMore: false })
  // Cancelling is the exception to that: it rejects, so a caller can tell it from a conversation
  // that couldn't be read.
  const over = new AbortController()
  over.abort()
  await expect(chatRepository.getConversation('c', { signal: over.signal })).rejects.toMatchObject({
    name: 'AbortError',
  })
})

test('sends only files that the service has', () => {
  // Three files: one with a version 4 UUID, one whose version digit is 7, and one without an id.
  // Only the first is kept.
  const files = [FILE, FILE.replace('-4111-', '-7111-'), undefined].map((file_id) => ({ name: 'a', file_id }))
  expect(chatRepository.convertFilesToApiFormat(files)).toMatchObject([{ file_id: FILE, url: '' }])
})
