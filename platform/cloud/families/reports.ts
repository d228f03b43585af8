/*
 * Takes in telemetry batches and update reports, checks their shape and answers with an empty
 * success. The handlers never look at the request, so the schemas do all the work: Fastify turns
 * down a body that doesn't fit before a handler runs.
 */
import { Type, type TSchema } from '@fastify/type-provider-typebox'
import { OPEN, type CloudApp } from '../app.ts'
import { accepted } from '../reply.ts'

/** What the application reports about itself. It is read and dropped: nothing leaves this computer. */
export function serveReports(app: CloudApp): void {
  // "::" stands for one colon.
  app.post('/api/v1/client-analytics/events::batch', { schema: { body: TelemetryBatch } }, async () => accepted({}))
  app.post('/api/v1/desktop-updates/events', { ...OPEN, schema: { body: UpdateReport } }, async () => accepted({}))
}

const Text = Type.String()
const Properties = Type.Record(Text, Type.Unknown())

/**
 * A single bad event fails the whole batch. 'client.auth.login_failed' passes the name pattern,
 * 'client.auth' is one segment short.
 */
const TelemetryBatch = Type.Object({
  batch_id: Text,
  sdk: Type.Object({ name: Text, version: Text }),
  context: Properties,
  sent_at: Text,
  payload_bytes: Type.Number(),
  events: Type.Array(
    Type.Object({
      event_id: Text,
      event_name: Type.String({ pattern: '^client(\\.[a-z0-9_]+){2,}$' }),
      event_version: Type.Number(),
      occurred_at: Text,
      duration_ms: maybe(Type.Number()),
      success: maybe(Type.Boolean()),
      error_code: maybe(Text),
      sample_rate: Type.Number({ exclusiveMinimum: 0, maximum: 1 }),
      properties: Properties,
      privacy_level: Type.Union([Type.Literal('safe'), Type.Literal('sensitive_redacted')]),
    }),
    { maxItems: 50 },
  ),
})

/**
 * The pattern for `event_type` has no end mark: whatever starts with 'desktop.update.' passes.
 */
const UpdateReport = Type.Object({
  installation_id: Text,
  current_version: Text,
  target_version: maybe(Text),
  channel: Text,
  platform: Text,
  arch: Text,
  event_type: Type.String({ pattern: '^desktop\\.update\\.' }),
  error_code: maybe(Text),
  extra_data: Properties,
})

/**
 * The field may be missing or null; both count as no value.
 */
function maybe<Schema extends TSchema>(schema: Schema) {
  return Type.Optional(Type.Union([schema, Type.Null()]))
}
