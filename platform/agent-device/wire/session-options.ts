/**
 * An HTTP/2 session that holds more than this many megabytes ends with all its calls. By default that are 10, and one
 * large reply is enough.
 */
export const SESSION_OPTIONS = { maxSessionMemory: 4096 }
