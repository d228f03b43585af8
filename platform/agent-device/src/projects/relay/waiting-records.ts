/** Records that have arrived for a reader who takes one after the other. */
export interface WaitingRecords {
  /** False when so many wait already that nobody seems to read. */
  add(record: Uint8Array): boolean
  /** One reader at a time. Rejects once all is read and nothing more can come. */
  next(): Promise<Uint8Array>
  end(): void
}

const MAX_WAITING_BYTES = 8 * 1024 * 1024
/** What one takes up beside its bytes, so that nobody can leave any number of empty ones here. */
const RECORD_BYTES = 200

export function createWaitingRecords(maxBytes = MAX_WAITING_BYTES): WaitingRecords {
  const records: Uint8Array[] = []
  let waitingBytes = 0
  let hasEnded = false
  let reader: { resolve(record: Uint8Array): void; reject(error: Error): void } | null = null

  return {
    add(record) {
      if (hasEnded) return true
      if (reader) {
        reader.resolve(record)
        reader = null
        return true
      }
      waitingBytes += record.byteLength + RECORD_BYTES
      if (waitingBytes > maxBytes) return false
      records.push(record)
      return true
    },

    next() {
      const record = records.shift()
      if (record) {
        waitingBytes -= record.byteLength + RECORD_BYTES
        return Promise.resolve(record)
      }
      if (hasEnded) return Promise.reject(new Error('The lane is closed'))
      if (reader) return Promise.reject(new Error('Somebody reads this lane already'))
      return new Promise((resolve, reject) => (reader = { resolve, reject }))
    },

    end() {
      hasEnded = true
      reader?.reject(new Error('The lane is closed'))
      reader = null
    },
  }
}
