import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import { RuntimeLedgerProjector } from './ledger-projector.ts'
import { type Contents, CONVERSATION_ID, digestOf, SIGNAL } from './records.fixture.ts'

/** A projector that reads these contents, and a way to hand records to it. */
export function aProjector(contents: Contents) {
  const hash = (bytes: Uint8Array) => Promise.resolve(digestOf(bytes))
  const projector = new RuntimeLedgerProjector(CONVERSATION_ID, contents, { hash })
  return { projector, apply: (record: ProductLedgerRecord) => projector.apply(record, SIGNAL) }
}
