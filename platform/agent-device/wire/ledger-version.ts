/** Of the device's tables. A ledger with a higher one was opened by a newer device, and no older one may touch it. */
export const LEDGER_VERSION = 17
