/**
 * Puts the logger's name before each message and passes it to the console method of its level,
 * unless that level is below the threshold: with the default of 2, debug (0) and info (1) are
 * dropped.
 */
export interface ConsoleLogger {
  debug(message: string, data?: unknown): void
  info(message: string, data?: unknown): void
  warn(message: string, data?: unknown): void
  error(message: string, error?: unknown, data?: unknown): void
}

/**
 * The position is the level, so the order matters.
 */
const METHODS = ['debug', 'info', 'warn', 'error'] as const

/** Writes one line a call to the console, from warnings upwards unless told otherwise. */
export function createConsoleLogger(name: string, level: 0 | 1 | 2 | 3 = 2): ConsoleLogger {
  const write = (at: 0 | 1 | 2 | 3, message: string, ...details: unknown[]) => {
    // Details that were not given would be printed as "undefined"; null is still written.
    if (at >= level) console[METHODS[at]](`[${name}] ${message}`, ...details.filter((detail) => detail !== undefined))
  }
  return {
    debug: (message, data) => write(0, message, data),
    info: (message, data) => write(1, message, data),
    warn: (message, data) => write(2, message, data),
    error: (message, error, data) => write(3, message, data, error),
  }
}
