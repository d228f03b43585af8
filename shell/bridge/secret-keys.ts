/** Keys whose values are never logged and never handed to a page in a failure. */
export const SENSITIVE_KEY_PATTERN =
  /authorization|bearer|cookie|credential|password|secret|token|apikey|api_key|api-key|refresh/i
