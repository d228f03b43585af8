/*
 * Feeds compaction events through a whole projector and checks the data on the resulting stream
 * item. The first test compares an item built event by event with one built from a stored
 * projection, so both paths have to agree. The second calls the compaction projector directly to
 * end a run early.
 */
import type { ProjectedContextCompaction } from '@quillstead/types/projection'
import { expect, test } from 'vitest'
import { ContextCompactionProjector } from './context-compactions.ts'
import { aProjector } from './projector.fixture.ts'
import { Contents, Ledger, RUN_ID, timeAt } from './records.fixture.ts'

test('a compaction is followed to its end, and looks the same when it is read later', async () => {
  const ledger = new Ledger()
  const page = aProjector(new Contents())
  const event = (type: string, data?: object) =>
    page.apply(ledger.event(`context_compaction_${type}`, { invocation_id: { value: 'call' }, ...data }))
  const shown = () => page.projector.messages[0]?.streamItems?.[0]?.compressionData
  const outcome = 'CONTEXT_COMPACTION_OUTCOME_SUCCEEDED'

  // Nothing has been started yet, so this outcome finds no entry and is dropped. It still uses up
  // the first record, which is why the start below has sequence 2 and the end has time 4.
  expect(await event('resolved', { outcome })).toEqual({})
  await event('started', { loop_iteration: 2, model_route_ref: { route_key: 'fast' }, input_tokens_before: '900' })
  expect(shown()).toMatchObject({ status: 'streaming', outcome: 'running' })
  await event('failed', { error: { code: 'ERROR_CODE_CANCELLED', safe_message: 'Too slow' } })
  await event('resolved', {
    outcome,
    input_tokens_after: '90',
    summarized_record_count: '8',
    retained_record_count: '0',
  })
  // The text of the earlier failure event survives, because the resolving event brings no error of
  // its own.
  expect(shown()).toMatchObject({ status: 'completed', loop_iteration: 2, error: 'Too slow' })

  const stored: ProjectedContextCompaction = {
    invocation_id: 'call',
    run_id: RUN_ID,
    loop_iteration: 2,
    status: 'succeeded',
    model_route_ref: 'fast',
    input_tokens_before: '900',
    input_tokens_after: '90',
    summarized_record_count: '8',
    retained_record_count: '0',
    source_seq_from: '1',
    source_seq_to: '8',
    started_conversation_seq: '2',
    started_at: timeAt(2),
    finished_at: timeAt(4),
    error_code: 'cancelled',
  }
  const watched = page.projector.messages[0]?.streamItems
  const later = aProjector(new Contents()).projector
  new ContextCompactionProjector(later).install(stored)
  // A stored projection holds an error code but no message, so the code takes the place of "Too
  // slow". The rest has to match.
  expect(later.messages[0]?.streamItems).toEqual([
    { ...watched?.[0], compressionData: { ...shown(), error: 'cancelled' } },
  ])
})

test('an ended run leaves no compaction running', () => {
  const { projector } = aProjector(new Contents())
  const record = new Ledger().event('context_compaction_started')
  projector.contextCompactions.start(record, { invocation_id: 'call' })
  projector.contextCompactions.finishRun(RUN_ID, timeAt(9))
  expect(projector.messages[0]?.streamItems?.[0]?.compressionData).toMatchObject({
    status: 'interrupted',
    outcome: 'interrupted',
    end_time: timeAt(9),
  })
})
