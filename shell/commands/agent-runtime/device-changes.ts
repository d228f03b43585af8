/** Starts, stops and reloads of the device: any window may ask for them, at any time. */
export interface DeviceChanges {
  /** Begins when every earlier change has ended. `isOvertaken` tells whether the device was stopped since the call. */
  inOrder<Value>(change: (isOvertaken: () => boolean) => Promise<Value>): Promise<Value>
  /** Stops the device at once. */
  overtaking<Value>(stop: () => Promise<Value>): Promise<Value>
  /**
   * Counts what was changed of that which a device process is told, while none was at work. Some of it a running one takes
   * up; the rest needs a new process.
   */
  readonly bootstrap: { told: number; needingProcess: number }
}

export function createDeviceChanges(): DeviceChanges {
  let earlier: Promise<unknown> = Promise.resolve()
  let stops = 0
  return {
    inOrder(change) {
      const stopsBefore = stops
      const changed = earlier.then(() => change(() => stops !== stopsBefore))
      earlier = changed.catch(() => {})
      return changed
    },
    overtaking(stop) {
      stops += 1
      const stopped = stop()
      earlier = Promise.allSettled([earlier, stopped])
      return stopped
    },
    bootstrap: { told: 0, needingProcess: 0 },
  }
}
