import { redactLogText, sanitizeLogValue } from './log-values.ts'

export { sanitizeLogValue, serializeError } from './log-values.ts'

export const LOG_LEVELS = { debug: 0, info: 1, warn: 2, error: 3, fatal: 4 } as const
export type LogLevel = (typeof LOG_LEVELS)[keyof typeof LOG_LEVELS]

export interface LogEntry {
  /** Milliseconds since the epoch. */
  timestamp: number
  level: LogLevel
  logger: string
  message: string
  /** Below a depth of six it is as it was logged: whoever keeps or sends entries cuts there. */
  data?: unknown
  error?: unknown
  traceId?: string
}

export interface LogTransport {
  log(entry: LogEntry): void
  flush?(): Promise<void>
}

/** The logger of that name. Loggers live as long as the page. */
export function getLogger(name: string): Logger {
  return loggerRegistry.getLogger(name)
}

export { getLogger as createLogger }

interface LoggerOptions {
  level?: LogLevel
  /** Shared with whoever else holds the list. */
  transports?: LogTransport[]
}

/** Never throws to its caller. */
export class Logger {
  readonly name: string
  readonly transports: LogTransport[]
  level: LogLevel
  traceId: string | undefined

  constructor(name: string, { level = LOG_LEVELS.info, transports = [new ConsoleTransport()] }: LoggerOptions = {}) {
    this.name = name
    this.level = level
    this.transports = transports
  }

  debug(message: string, data?: unknown): void {
    this.log(LOG_LEVELS.debug, message, data)
  }

  info(message: string, data?: unknown): void {
    this.log(LOG_LEVELS.info, message, data)
  }

  warn(message: string, data?: unknown): void {
    this.log(LOG_LEVELS.warn, message, data)
  }

  error(message: string, error?: unknown, data?: unknown): void {
    this.log(LOG_LEVELS.error, message, data, error)
  }

  fatal(message: string, error?: unknown, data?: unknown): void {
    this.log(LOG_LEVELS.fatal, message, data, error)
  }

  log(level: LogLevel, message: string, data?: unknown, error?: unknown): void {
    if (level < this.level) return
    const entry: LogEntry = {
      timestamp: Date.now(),
      level,
      logger: redactLogText(this.name),
      message: redactLogText(message),
      ...(data !== undefined && { data: sanitizeLogValue(data) }),
      ...(error !== undefined && { error: sanitizeLogValue(error) }),
      ...(this.traceId !== undefined && { traceId: this.traceId }),
    }
    for (const transport of this.transports) {
      try {
        transport.log(entry)
      } catch (failure) {
        console.error('Transport error:', failure)
      }
    }
  }

  setLevel(level: LogLevel): void {
    this.level = level
  }

  addTransport(transport: LogTransport): void {
    if (!this.transports.includes(transport)) this.transports.push(transport)
  }

  setTraceId(id: string): this {
    this.traceId = id
    return this
  }

  child(name: string): Logger {
    return new Logger(`${this.name}.${name}`, { level: this.level, transports: this.transports })
  }

  async flush(): Promise<void> {
    await Promise.all(this.transports.map(async (transport) => transport.flush?.()))
  }
}

interface LoggerRegistryOptions extends LoggerOptions {
  /** Names whose loggers begin with errors only. */
  muted?: readonly string[]
}

/** The loggers of a page by their names. All share one list of transports. */
export class LoggerRegistry {
  readonly #loggers = new Map<string, Logger>()
  readonly #transports: LogTransport[]
  readonly #muted: ReadonlySet<string>
  #level: LogLevel

  constructor({ level, transports, muted }: LoggerRegistryOptions = {}) {
    this.#level = level ?? LOG_LEVELS.info
    this.#transports = transports ?? [new ConsoleTransport()]
    this.#muted = new Set(muted)
  }

  isMuted(name: string): boolean {
    return this.#muted.has(name)
  }

  getLogger(name: string): Logger {
    const known = this.#loggers.get(name)
    if (known) return known
    const level = this.isMuted(name) ? LOG_LEVELS.error : this.#level
    const logger = new Logger(name, { level, transports: this.#transports })
    this.#loggers.set(name, logger)
    return logger
  }

  setLevel(level: LogLevel): void {
    this.#level = level
    for (const logger of this.#loggers.values()) logger.setLevel(level)
  }

  addTransport(transport: LogTransport): void {
    if (!this.#transports.includes(transport)) this.#transports.push(transport)
  }

  async flushAll(): Promise<void> {
    await Promise.all(this.#transports.map(async (transport) => transport.flush?.()))
  }
}

export class ConsoleTransport implements LogTransport {
  log({ timestamp, level, logger, message, data, error, traceId }: LogEntry): void {
    const { name, color, method } = CONSOLE_LEVELS[level]
    console[method](
      `%c[${new Date(timestamp).toISOString()}] [${name}] [${logger}]`,
      `font-weight: bold; color: ${color}`,
      message,
      ...(data === undefined ? [] : ['\nData:', data]),
      ...(error === undefined ? [] : ['\nError:', error]),
      ...(traceId === undefined ? [] : [`\nTrace ID: ${traceId}`]),
    )
  }
}

const CONSOLE_LEVELS = {
  [LOG_LEVELS.debug]: { name: 'DEBUG', color: 'gray', method: 'debug' },
  [LOG_LEVELS.info]: { name: 'INFO', color: 'steelblue', method: 'info' },
  [LOG_LEVELS.warn]: { name: 'WARN', color: 'darkorange', method: 'warn' },
  [LOG_LEVELS.error]: { name: 'ERROR', color: 'crimson', method: 'error' },
  [LOG_LEVELS.fatal]: { name: 'FATAL', color: 'darkred', method: 'error' },
} as const

const loggerRegistry = new LoggerRegistry()
