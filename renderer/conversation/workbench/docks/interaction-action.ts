/** What the answer control is told about a question, and hands over as its answer. */

export interface TextInputConfig {
  placeholder?: string
  max_length?: number
  min_length?: number
  multiline?: boolean
  rows?: number
  default_value?: string
  required?: boolean
}

export interface AdditionalInputConfig {
  enabled: boolean
  label?: string
  placeholder?: string
  max_length?: number
  multiline?: boolean
  rows?: number
}

export interface InteractionResponsePayload {
  status: 'submitted'
  selected_options: readonly string[]
  user_input?: string
}
