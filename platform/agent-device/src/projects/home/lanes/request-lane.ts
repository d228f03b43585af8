import { HomeRefusal, type Lane, REFUSAL } from '../../contract.ts'
import { createWaitingRecords } from '../../relay/waiting-records.ts'

/** What happens at the home's end of a lane. */
export interface RequestLane extends Lane {
  /** Sends a record that nobody has asked for. */
  tell(record: Uint8Array): void
}

export interface RequestLaneOptions {
  /** Called with each record. Whoever may not be here any more loses the lane, and so does who sends no request. */
  answer(record: Uint8Array): Promise<Uint8Array>
  onClose?(): void
}

/** What pages have under way on all channels of a lane at most. */
const MAX_ANSWERING = 32

/** Answers come in the order in which they are ready. */
export function createRequestLane({ answer, onClose }: RequestLaneOptions): RequestLane {
  const answers = createWaitingRecords()
  let answering = 0
  let isClosed = false

  function close(): void {
    if (isClosed) return
    isClosed = true
    answers.end()
    onClose?.()
  }

  function tell(record: Uint8Array): void {
    if (!isClosed && !answers.add(record)) close()
  }

  return {
    tell,
    close,
    receive: answers.next,
    send(record) {
      if (isClosed) throw new HomeRefusal(REFUSAL.closed)
      if (answering >= MAX_ANSWERING) return false
      answering += 1
      answer(record)
        .then(tell, close)
        .finally(() => (answering -= 1))
      return true
    },
  }
}
