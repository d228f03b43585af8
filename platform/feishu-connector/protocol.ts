import { type Static, type TSchema, Type } from '@sinclair/typebox'
import { Value } from '@sinclair/typebox/value'

// The device writes requests to the connector's standard input, and reads answers and events from its standard
// output. Each is a line of JSON.

/** Larger files of a message are refused. */
export const MAX_FILE_BYTES = 16 * 1024 * 1024

export type App = Static<typeof App>
const App = Type.Object({
  region: Type.Union([Type.Literal('feishu'), Type.Literal('lark')]),
  appId: Type.String(),
  secret: Type.String(),
})

export type Request = Static<typeof Request>
const Request = Type.Union([
  /** Asks for the bot's name, and so whether the secret is right. */
  Type.Object({ do: Type.Literal('check'), app: App }),
  /** Answered at once; how it goes is told by events. */
  Type.Object({ do: Type.Literal('connect'), account: Type.String(), app: App }),
  Type.Object({ do: Type.Literal('disconnect'), account: Type.String() }),
  /** Whoever sends again with the same key sends once. */
  Type.Object({
    do: Type.Literal('send'),
    account: Type.String(),
    thread: Type.String(),
    replyTo: Type.String(),
    markdown: Type.String(),
    key: Type.String(),
  }),
  /** Writes a message's file to the path `into`, where nothing may be yet. */
  Type.Object({
    do: Type.Literal('fetch'),
    account: Type.String(),
    message: Type.String(),
    file: Type.String(),
    into: Type.String(),
  }),
  /** Asks for a code that makes a bot when it's scanned. It ends the one before. */
  Type.Object({ do: Type.Literal('register') }),
  Type.Object({ do: Type.Literal('stop-registering') }),
  /** The message of this event is written down. Until then it comes again. */
  Type.Object({ do: Type.Literal('confirm'), event: Type.String() }),
])

/** What each request is answered, unless it's refused. */
const ANSWERS = {
  check: Type.Object({ name: Type.String() }),
  connect: Type.Object({}),
  disconnect: Type.Object({}),
  send: Type.Object({}),
  fetch: Type.Object({ mediaType: Type.String() }),
  register: Type.Object({ url: Type.String(), expiresAt: Type.Number() }),
  'stop-registering': Type.Object({}),
  confirm: Type.Object({}),
}
export type Answer<Do extends Request['do'] = Request['do']> = Static<(typeof ANSWERS)[Do]>

export type Refused = Static<typeof Refused>
const Refused = Type.Object({
  code: Type.Union([
    /** The service doesn't accept the app, or doesn't let it do this. */
    Type.Literal('refused'),
    Type.Literal('unreachable'),
    /** The account isn't connected, or what is asked for no longer exists. */
    Type.Literal('gone'),
    Type.Literal('malformed'),
  ]),
})

export type Event = Static<typeof Event>
const Event = Type.Union([
  Type.Object({
    event: Type.Literal('message'),
    /** To confirm it by. */
    id: Type.String(),
    account: Type.String(),
    message: Type.String(),
    inGroup: Type.Boolean(),
    sentAt: Type.Number(),
    /** The chat, or a topic in it. */
    thread: Type.String(),
    sender: Type.Object({ id: Type.String(), name: Type.String() }),
    text: Type.String(),
    files: Type.Array(Type.Object({ id: Type.String(), name: Type.String() })),
  }),
  Type.Object({
    event: Type.Literal('connection'),
    account: Type.String(),
    state: Type.Union([Type.Literal('connecting'), Type.Literal('connected'), Type.Literal('refused')]),
  }),
  Type.Object({ event: Type.Literal('registered'), app: App, name: Type.String() }),
  Type.Object({
    event: Type.Literal('registration-ended'),
    reason: Type.Union([Type.Literal('expired'), Type.Literal('denied')]),
  }),
])

const Numbered = Type.Object({ id: Type.Number() })
const NumberedRequest = Type.Intersect([Numbered, Request])
const Reply = Type.Union([Event, Numbered])

/** What the connector reads. Throws on any other line. */
export function parseRequest(line: string): { id: number } & Request {
  return checked(NumberedRequest, JSON.parse(line))
}

/** What the device reads: an event, or an answer, whose members `parseAnswer` reads. Throws on any other line. */
export function parseReply(line: string): Event | { id: number } {
  return checked(Reply, JSON.parse(line))
}

/** Reads an answer as that to a certain request. Throws if it's none. */
export function parseAnswer<Do extends Request['do']>(request: Do, reply: { id: number }): Answer<Do> | Refused {
  return Value.Check(Refused, reply) ? reply : checked(ANSWERS[request], reply)
}

function checked<Schema extends TSchema>(schema: Schema, value: unknown): Static<Schema> {
  Value.Assert(schema, value)
  return value
}
